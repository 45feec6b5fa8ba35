// The tool that types into the focused input and then reads what it holds, so that the model needs no picture of it.
import { endIfCancelled } from '../../../common/heartbeat';
import { isRecord } from '../../../common/is-record';
import { sleep } from '../../../common/sleep';
import {
  buildHint,
  normalised,
  type Readback,
  readbackAndCompare,
  withPlainBreaks,
} from '../gui/clipboard-readback';
import { describeControls } from '../gui/described-controls';
import { tapKeys } from '../gui/input-library';
import { windowInFront } from '../gui/measure-window';
import { isTerminal } from '../gui/terminal-window';
import { checkKeyboard } from '../gui/window-check';
import { prepareWindow, WINDOW_PARAMETERS, windowFields, withWindowNote } from '../gui/window-prepare';
import { injectTextHumanized } from '../gui/workspace_text_inject';
import { defineTool } from './tool-sdk';

/** The keys of the read-back have other names here than those of the key tool. */
const _MOD_ALIAS = new Map([
  ['ctrl', 'control'],
  ['cmd', 'command'],
  ['win', 'command'],
  ['meta', 'command'],
  ['opt', 'alt'],
  ['esc', 'escape'],
]);

const LISTING_MS = 3000;

export default defineTool({
  name: 'workspace_type',
  description: 'Type text into the focused window via real keystrokes (Chinese-safe, no clipboard).',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      ...WINDOW_PARAMETERS,
      text: {
        type: 'string',
        description: '要输入的文本（中文安全；拟人化真键盘逐字输入，避免被识别为机器人）',
      },
    },
    required: ['text'],
  },
  async run({ text, ...target }, ctx) {
    const preparation = await prepareWindow(target);
    const { window } = preparation;
    // The window itself or a dialog of its own. Without a named one, whatever is in front now is meant until the end.
    const front = (await checkKeyboard(window)) ?? (await windowInFront());
    const wanted = window && front?.owners.includes(window.hwnd) ? window.hwnd : front?.hwnd;
    const readBoxes = async () => (text && front ? contentsOf(front.hwnd) : undefined);
    const before = await readBoxes();
    await injectTextHumanized(text, { ctx, hwnd: wanted });

    const inBox = judge(text, before, await readBoxes());
    // The user may be typing again: what the read-back selects, the next key would replace.
    endIfCancelled(ctx);
    const result = inBox ?? (await readByCopying(text, wanted));
    const copied = result.ok ? 'clipboard-readback' : 'none';
    return {
      success: true,
      typed: text,
      humanized: true,
      ...windowFields(preparation),
      ...withWindowNote(preparation, {
        effect_verified: result.matched,
        hint: inBox?.ok ? FOUND_IN_BOX : buildHint(result, text),
      }),
      effect_method: inBox?.ok ? 'uia-readback' : copied,
      readback: result.readback,
      clipboard_restored: false,
      effect_skipped: result.skipped,
      note: '文字已成功输入到焦点输入框，你本步的工作已完成（发送由后续步骤负责，与你无关）',
    };
  },
});

const FOUND_IN_BOX = '【已回读确认(UI元素)】输入框内容包含目标文本，本步已完成，**不要再截图验证**。';

/** What the window's text boxes hold, which leaves the clipboard alone; nothing without an answer in time. */
async function contentsOf(hwnd: string): Promise<string[] | undefined> {
  const request = { hwnd, maxCount: 60, includeFull: true };
  const listing = describeControls(request).catch(() => undefined);
  const { controls } = (await Promise.race([listing, sleep(LISTING_MS)])) ?? {};
  return controls
    ?.filter(isRecord)
    .filter(({ isInputBox }) => isInputBox)
    .map(({ value, name }) => String(value || name || ''));
}

/** What the boxes prove: only one that has changed tells of the typing, and none of it where they can't be compared. */
function judge(text: string, before?: string[], after?: string[]): Readback | undefined {
  if (!before || !after) return undefined;
  const typed = withPlainBreaks(text);
  const [old, now] = [before, after].map(contents => contents.map(withPlainBreaks)) as [string[], string[]];
  const count = (contents: string[], wanted: string) => contents.filter(content => content === wanted).length;
  const changed = now.findIndex(
    content => content.includes(typed) && count(now, content) > count(old, content),
  );
  if (changed >= 0) return { ok: true, readback: after[changed]!, matched: true, skipped: '' };
  // A copy of such a box would prove no more.
  const isThere = (contents: string[]) => contents.some(content => normalised(content) === normalised(text));
  const isOld = isThere(old) && isThere(now);
  return isOld ? { ok: false, readback: null, matched: null, skipped: 'same-text-before' } : undefined;
}

/** Copies what the input holds, unless the keys for that would do harm where they arrive. */
async function readByCopying(text: string, wanted?: string): Promise<Readback> {
  const skip = (skipped: string): Readback => ({ ok: false, readback: null, matched: null, skipped });
  const isLost = async () => {
    const front = await windowInFront();
    return Boolean(wanted) && wanted !== front?.hwnd && !front?.owners.includes(wanted!);
  };
  if (await isLost()) return skip('window-lost');
  const front = await windowInFront();
  if (front && isTerminal(front)) return skip('terminal');
  let isSelected = false;
  // Another window may come up between two keys.
  const injectKeys = async (keys: string[]) => {
    if (await isLost()) return;
    isSelected = true;
    _injectKeys(keys);
  };
  const result = await readbackAndCompare(text, { injectKeys });
  if (await isLost()) return skip('window-lost');
  // What is typed next would replace a text that stays selected.
  if (isSelected) _injectKeys('right');
  return result;
}

/** Answers whether the keys were sent. */
export function _injectKeys(keys: string | string[]): boolean {
  try {
    const names = [keys].flat().map(key => String(key ?? '').toLowerCase());
    tapKeys(names.map(name => _MOD_ALIAS.get(name) ?? name));
    return true;
  } catch {
    return false;
  }
}
