// The tool that lists the controls of windows and numbers them, so that a click can name one by its number.
import { describeControls } from '../gui/described-controls';
import { observedBy, store, TTL_MS } from '../gui/element-cache';
import { resolveTargetWindow, toModelWindow } from '../gui/window-target';
import { conversationOf } from '../permissions/read-before-write';
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'rpa_uia',
  description:
    'Enumerate desktop UI controls; returns each with name, type, className and physical center x,y.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      hwnd: {
        type: 'string',
        description:
          'Only this window, by its handle from window_mgmt list. Wins over windowTitle, which may match several.',
      },
      windowTitle: {
        type: 'string',
        description:
          'Only windows whose title contains this text, such as "Chrome" or "Edge". Omit for all windows. ALWAYS pass it when you know the target window: much smaller list.',
      },
      controlType: {
        type: 'string',
        description:
          'Only controls of this type: "Button", "Edit", "Hyperlink", "ComboBox", "ListItem", "CheckBox", "Text" ...',
      },
      maxCount: { type: 'number', description: 'Max controls to return (default 150)' },
      includeFull: {
        type: 'boolean',
        description: 'Also return automationId, value, pid and the rectangle x, y, w, h (default true)',
      },
    },
  },
  output: {
    schema: {
      controls: { type: 'array', required: true },
      count: { type: 'integer', required: true },
      totalCount: { type: 'integer', required: true },
    },
  },
  async run(params, ctx) {
    const seenIn = observedBy(params);
    const { controls, isResident, ...rest } = await describeControls(params, ctx?.registerChild);
    if (!controls) return { controls: [], count: 0, totalCount: 0, window: null, ...rest };

    const window = toModelWindow(resolveTargetWindow(params).window);
    // The model never learns numbers that come after a cancel.
    const clickable = ctx?.isCancelled?.()
      ? 0
      : store(controls, params.windowTitle, seenIn, conversationOf(ctx));
    return {
      controls,
      count: controls.length,
      totalCount: controls.length,
      ...rest,
      window,
      clickable,
      click_hint: clickable ? clickHint(clickable, isResident) : '',
    };
  },
});

const clickHint = (count: number, isResident: boolean) =>
  `这 ${count} 个元素已编号（id 从 1 开始）。点第 N 个用 workspace_click({element_id: N})${isResident ? `，不用抄坐标；编号有效期 ${TTL_MS / 1000} 秒` : ''}。`;
