// The tool that lists the controls of windows and numbers them, so that a click can name one by its number.
import { isRecord } from '../../../common/is-record';
import { type ControlRequest, listControls } from '../gui/control-lister';
import { rectangleOf, store, TTL_MS } from '../gui/element-cache';
import { list } from '../gui/uia-watch';
import { resolveTargetWindow, toModelWindow } from '../gui/window-target';
import { defineTool } from './tool-sdk';

const DEFAULT_COUNT = 150;

/**
 * Other tools call the run directly. One that wants no numbers for the model, or no longer waits for the answer, says
 * so by the `isCancelled` of the context that it hands in.
 */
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
    const hwnd = (params.hwnd || '').trim();
    const request: ControlRequest = {
      hwnd,
      windowTitle: hwnd ? '' : params.windowTitle || '',
      controlType: params.controlType || '',
      maxCount: params.maxCount || DEFAULT_COUNT,
      includeFull: params.includeFull !== false,
    };
    const resident = await askSentinel(request);
    const { controls, ...rest } = resident ?? (await listControls(request, ctx?.registerChild));
    if (!controls) return { controls: [], count: 0, totalCount: 0, window: null, ...rest };

    const numbered = controls.map(describe);
    const window = toModelWindow(resolveTargetWindow({ hwnd, windowTitle: request.windowTitle }).window);
    const observed = hwnd || request.windowTitle ? window : null;
    const clickable = ctx?.isCancelled?.() ? 0 : store(numbered, request.windowTitle, observed);
    return {
      controls: numbered,
      count: numbered.length,
      totalCount: numbered.length,
      ...rest,
      window,
      clickable,
      click_hint: clickable ? clickHint(clickable, resident !== undefined) : '',
    };
  },
});

const clickHint = (count: number, isResident: boolean) =>
  `这 ${count} 个元素已编号（id 从 1 开始）。点第 N 个用 workspace_click({element_id: N})${isResident ? `，不用抄坐标；编号有效期 ${TTL_MS / 1000} 秒` : ''}。`;

/** The process that lists controls without a new start. An empty answer is worth a second look. */
async function askSentinel(request: ControlRequest) {
  const answer = await list(request);
  const { controls, diag } = answer ?? {};
  if (Array.isArray(controls) && controls.length > 0) {
    return { controls, ...(diag ? { diagnosis: String(diag) } : {}) };
  }
  const reason = answer ? '哨兵返回 0 个控件，改走一次性枚举再确认' : '哨兵 3000ms 未返回，改走一次性枚举';
  console.log(`[rpa_uia] ${reason}（约 400ms）`);
  return undefined;
}

/** Numbers a control by its place in the list, and marks a text box. */
function describe(control: unknown, index: number): unknown {
  if (!isRecord(control)) return control;
  const rect = isRecord(control['rect']) ? control['rect'] : rectangleOf(control);
  const hasCentre = Number.isFinite(control['cx']) && Number.isFinite(control['cy']);
  const hasSize = rect && Number(rect['width']) > 0 && Number(rect['height']) > 0;
  return {
    ...control,
    ...inputBox(control),
    element_id: index + 1,
    ...(rect && { rect }),
    ...(!hasCentre && !hasSize && { clickable: false }),
  };
}

const INPUT_TYPE = /Edit|Document/;
const INPUT_CLASS = /^(Edit|RichEdit|TEdit|TextBox|Memo|TextArea)/;

/** Old text boxes tell their content as their name. */
function inputBox({ controlType, className, value, name }: Record<string, unknown>) {
  if (!INPUT_TYPE.test(String(controlType)) && !INPUT_CLASS.test(String(className))) return {};
  if (typeof value === 'string' && value) return { isInputBox: true, valueSource: 'value' };
  if (!name) return { isInputBox: true, valueSource: 'none' };
  return {
    isInputBox: true,
    valueSource: 'name',
    inputNote:
      '这是输入框，内容读在 name 字段（老式 Win32 Edit 控件特性；value 为空不代表没内容）。**不要据此判断"任务已完成"** —— 只有你自己调过 workspace_type 并拿到 effect_verified:true 才算。',
  };
}
