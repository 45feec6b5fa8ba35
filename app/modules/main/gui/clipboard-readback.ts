// Finds out what the focused input holds by copying it: the clipboard then keeps the copy, or the marker that it was
// given before.
import { messageOf } from '../../../common/error-text';
import { sleep } from '../../../common/sleep';
import { ClipboardBusy, readClipboard, writeClipboard } from './free-clipboard';

export interface Readback {
  /** True when something was copied and compared. */
  ok: boolean;
  readback: string | null;
  /** Null without a comparison. */
  matched: boolean | null;
  /** Why there was none. */
  skipped: string;
}

/** Still on the clipboard after the copy, it tells that nothing was copied. */
export const SENTINEL = `__VQR_RB_SENTINEL_${process.pid}_${Date.now()}__`;
const STEP_DELAY = 120;
const SHOWN_LENGTH = 40;

/** Programs end lines in their own way, and some add an empty one. */
export const withPlainBreaks = (text: string) => text.replace(/\r\n?/g, '\n');
export const normalised = (text: string) => withPlainBreaks(text).trimEnd();

/** Never fails. The input's whole content is selected afterwards. */
export async function readbackAndCompare(
  expected: string | null,
  { injectKeys }: { injectKeys?: (keys: string[]) => unknown } = {},
): Promise<Readback> {
  const none: Readback = { ok: false, readback: null, matched: null, skipped: '' };
  if (typeof injectKeys !== 'function') return { ...none, skipped: 'no-injectKeys' };
  try {
    if ((await writeClipboard(SENTINEL)) !== SENTINEL) throw new ClipboardBusy();
    await sleep(STEP_DELAY);
    for (const key of ['a', 'c']) {
      await injectKeys(['control', key]);
      await sleep(STEP_DELAY);
    }
    const readback = await readClipboard();
    if (readback === SENTINEL) return { ...none, skipped: 'ctrl-c-no-effect' };
    return { ok: true, readback, matched: normalised(readback) === normalised(expected ?? ''), skipped: '' };
  } catch (error) {
    const exception = `exception:${messageOf(error, 'unknown').slice(0, 50)}`;
    return { ...none, skipped: error instanceof ClipboardBusy ? 'clipboard-busy' : exception };
  }
}

const SKIPPED_HINTS = new Map([
  [
    'terminal',
    '【未回读】最前面是控制台/终端：那里的 Ctrl+C 会中断刚输入的内容，所以没有回读。**这不代表打字失败**，要核对就截一小块看。',
  ],
  [
    'window-lost',
    '【未回读】文字输完后，目标窗口已不在最前面，所以没有再发送按键去回读。需要的话先点一下目标窗口，再截一小块核对。',
  ],
  [
    'same-text-before',
    '【无法确认】打字前窗口里就有一个输入框是这段文字，现在也没有变化，读回来证明不了什么。截一小块核对，**别直接重复打一遍**。',
  ],
  [
    'clipboard-busy',
    '【无法回读】剪贴板被其他程序占用（远程控制/输入法/剪贴板管理器常见）。**这不代表打字失败** —— 若目标程序界面有明显变化，就认为输入成功继续下一步；不放心可截一小块核对。',
  ],
  [
    'ctrl-c-no-effect',
    '【无法回读】Ctrl+A/Ctrl+C 没生效（焦点可能不在输入框，或该程序不支持复制）。建议先点一下输入框再试，确认无误后再截图。',
  ],
]);

/** What the model learns of it. A box may have held another text before, to which the typed one was added. */
export function buildHint(result?: Readback | null, typed = ''): string {
  if (!result) return '无法确认输入结果，需要的话可截图局部核对。';
  const { matched, readback, skipped } = result;
  if (matched) return '【已回读确认】输入框内容与目标一致，本步已完成，**不要再截图验证**。';
  if (matched === false) {
    const held = readback ?? '';
    const isAdded = typed !== '' && normalised(held).includes(normalised(typed));
    const reason = isAdded
      ? '，但其中有目标文本：多半是接着原有内容输入的，那就已经成功。'
      : '。可能是密码框/占位符混入/末尾换行被吞。先看要不要重新点一下输入框再打，';
    return `【回读不一致】输入框读到「${held.slice(0, SHOWN_LENGTH)}」，与目标不同${reason}**别直接重复打一遍**（会变成两份）。`;
  }
  return SKIPPED_HINTS.get(skipped) ?? `【无法回读】${skipped || '未知原因'}。如需确认，可截图一小块核对。`;
}
