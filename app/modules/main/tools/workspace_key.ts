// The tool that presses keys: one or several together, or one that stays down until it is released.
import type { Rectangle } from 'electron';
import { centreOf, displayAt } from '../gui/display-picture';
import { inputLibrary, keyNamed, tapKeys } from '../gui/input-library';
import { type SeenWindow, windowInFront } from '../gui/measure-window';
import { receiptOf, withPixelVerify } from '../gui/pixel-diff';
import { checkKeyboard } from '../gui/window-check';
import { prepareWindow, WINDOW_PARAMETERS, windowFields, withWindowNote } from '../gui/window-prepare';
import { defineTool } from './tool-sdk';

/** Of a whole window, a word is hardly more. */
const LEAST_CHANGE = 0.0001;

export default defineTool({
  name: 'workspace_key',
  description: 'Press key combinations or hold/release a key (e.g. ["control","v"]).',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      ...WINDOW_PARAMETERS,
      keys: {
        type: 'array',
        items: { type: 'string' },
        description:
          'Key combination array. Modifier first, key last, e.g. ["control","v"] for paste, ["alt","f4"] for close. Single key: ["enter"]. Alias: ctrl=control, win/cmd=command, esc=escape.',
      },
      text: {
        type: 'string',
        description:
          'Convenience single-key alias, e.g. "enter". Equivalent to keys:["enter"]. Provided for AI-friendliness when only one key is needed.',
      },
      action: {
        type: 'string',
        description:
          'Optional. "tap" (default, press and release) / "down" (press and HOLD, single key only) / "up" (release a held key, single key only). Use down+up to hold a modifier across multiple operations (e.g. Shift+click multi-select, Ctrl+click).',
      },
    },
    required: ['keys'],
  },
  async run(params, ctx) {
    const { action } = params;
    // A key that is held must come up, whatever is in front, and even if its window has closed.
    if (action === 'up') {
      await prepareWindow(params).catch(() => {});
      return toggle(keysIn(params), action);
    }
    const preparation = await prepareWindow(params);
    const keys = keysIn(params);
    const { window } = preparation;
    if (action === 'down') {
      await checkKeyboard(window);
      return withWindowNote(preparation, toggle(keys, action));
    }

    const before = await windowInFront();
    const verification = await withPixelVerify({
      ctx,
      region: before ? placeOfEffect(keys, before) : undefined,
      lowFloor: LEAST_CHANGE,
      async action() {
        await checkKeyboard(window);
        tapKeys(keys);
      },
    });
    const after = await windowInFront();
    const result = { success: true, combo: keys.join('+'), ...windowFields(preparation) };
    const receipt = receiptOf(verification, '按键');
    const isSwitched = before && after && after.hwnd !== before.hwnd;
    const findings = isSwitched
      ? switchedTo(after)
      : receipt.effect_verified === false && { hint: UNCHANGED };
    return { ...result, ...withWindowNote(preparation, { ...receipt, ...findings }) };
  },
});

const UNCHANGED =
  '【无变化】按键已发出，最前面的窗口画面几乎没有变化。**这不代表失败**：复制、移动光标、保存等按键本来就很少改变画面。**不要直接重复按**（可能执行两次）；如果这个键本该带来明显变化（弹窗、换行、切换），先截一小块看焦点在不在该在的地方。';

/** A dialog may come up beside the window, and what was there before may have closed. */
const switchedTo = ({ hwnd, title, className }: SeenWindow) => ({
  effect_verified: true,
  effect_method: 'foreground-check',
  hint: `【已确认】按键生效了 —— 最前面的窗口换成了「${title || className}」（hwnd:"${hwnd}"）。它如果在提问，先处理它。`,
});

/** Keys change the window in front; what the Windows key opens lies anywhere on that window's display. */
function placeOfEffect(keys: string[], { rect }: SeenWindow): Rectangle {
  return keys.includes('command') ? displayAt(centreOf(rect)).place : rect;
}

/** Models also send a single key as `text`, `key` or `name`. */
function keysIn({ keys, text, key, name }: Record<string, unknown>): string[] {
  const given = Array.isArray(keys) && keys.length > 0 ? keys : [text, key, name].filter(Boolean).slice(0, 1);
  if (given.length === 0) {
    throw new Error('缺少 keys 参数（数组，如 ["control","v"]；单键可传 text:"enter"）');
  }
  return given.map(keyNamed);
}

function toggle(keys: string[], action: 'down' | 'up') {
  if (keys.length > 1) throw new Error('按住/松开(action=down/up)只支持单键，多键组合请用默认 tap');
  const key = keys[0]!;
  inputLibrary().keyToggle(key, action);
  return {
    success: true,
    key,
    action,
    effect_verified: null,
    effect_method: 'none',
    hint: '按住/松开动作不改画面，无需验证。',
  };
}
