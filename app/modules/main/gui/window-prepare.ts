// Brings the window that a tool's parameters name to the front before the tool acts, and words for the model what came
// of it. It stops only what is meant for a closed window: the rest is for the checks right before keys and mouse are
// used.
import { messageOf } from '../../../common/error-text';
import { sleep } from '../../../common/sleep';
import type { SeenWindow } from './measure-window';
import { failure, frontOf } from './window-check';
import { type ModelWindow, resolveTargetWindow, toModelWindow, type WindowRecord } from './window-target';
import { wakeWindow } from './window-wake';

export interface Preparation {
  window: ModelWindow | null;
  /** Whether the window is in front now; null when none was named. */
  activated: boolean | null;
  error: string;
  /** To be appended to the tool's own hint. */
  hintSuffix: string;
}

/** The parameters of every tool that acts on a window. */
export const WINDOW_PARAMETERS = {
  hwnd: {
    type: 'string',
    description:
      'Window handle to activate BEFORE acting (from window_mgmt list). More reliable than windowTitle.',
  },
  windowTitle: {
    type: 'string',
    description:
      'Window title substring to activate before acting. Use hwnd if the title changes (e.g. notepad adds * when unsaved).',
  },
} as const;

/** Until then a window that comes out of the task bar still moves. */
export const ACTIVATE_SETTLE_MS = 300;

export async function prepareWindow(
  params: { hwnd?: unknown; windowTitle?: unknown },
  opts: { settleMs?: number } = {},
): Promise<Preparation> {
  const { hwnd, windowTitle } = params;
  const preparation: Preparation = { window: null, activated: null, error: '', hintSuffix: '' };
  if (!hwnd && !windowTitle) return preparation;
  const target = resolveTargetWindow({ hwnd, windowTitle }, { requireExplicit: true });
  if (target.error === 'HWND_NOT_FOUND') throw failure(closed(hwnd));
  try {
    if (!target.ok)
      return { ...preparation, activated: false, error: target.error, hintSuffix: notFound(target.error) };
    preparation.window = toModelWindow(target.window);
    wakeWindow({ hwnd: target.window.hwnd });
    const settleMs = typeof opts.settleMs === 'number' ? opts.settleMs : ACTIVATE_SETTLE_MS;
    if (settleMs > 0) await sleep(settleMs);
    // It may have come out of the task bar, or from another display.
    preparation.window = placeNow(target.window);
    const front = await frontOf(preparation.window);
    preparation.activated = front !== undefined;
    preparation.hintSuffix =
      placeOf(preparation.window) + choiceNote(target.choice) + dialogNote(preparation.window, front);
    return preparation;
  } catch (error) {
    const hintSuffix = ` 窗口准备失败：${messageOf(error, '未知').slice(0, 60)}`;
    return { ...preparation, activated: false, error: 'PREPARE_FAILED', hintSuffix };
  }
}

/** What a tool's result says of the window that was named and found. */
export const windowFields = ({ window, activated }: Preparation) =>
  window ? { window, activate_ok: activated } : {};

const SOMEWHERE = '操作在某个窗口里生效了，但不知道是不是要的那个。';

/** Titles change, so one that no window has stops nothing. But then nobody knows what was reached. */
export const withWindowNote = <Receipt extends { effect_verified: boolean | null; hint: string }>(
  { window, hintSuffix, error }: Preparation,
  receipt: Receipt,
) =>
  error && !window
    ? {
        ...receipt,
        effect_verified: null,
        hint: `${hintSuffix.trim()} ${receipt.effect_verified ? SOMEWHERE : receipt.hint}`,
      }
    : { ...receipt, hint: receipt.hint + hintSuffix };

/** The same after a click in the window, which brings up what it hits. */
export const reachedFields = ({ window }: Preparation) => (window ? { window, activate_ok: true } : {});

function placeNow(window: WindowRecord): ModelWindow {
  const now = resolveTargetWindow({ hwnd: window.hwnd });
  return toModelWindow(now.window ?? window);
}

const closed = (hwnd: unknown) =>
  `句柄 ${hwnd} 不在可见窗口里（可能已关闭），所以什么都没有做。用 window_mgmt({action:"list"}) 找到新的窗口，改传它的 hwnd。`;

const choiceNote = (choice: string) =>
  choice && `${choice}要的是另一个，就用 window_mgmt list 查它的 hwnd，改传 hwnd。`;

const dialogNote = ({ hwnd }: ModelWindow, front?: SeenWindow) =>
  front?.title && front.hwnd !== hwnd
    ? ` **它的对话框「${front.title}」（hwnd:"${front.hwnd}"）在最前面，按键和文字都进了那里。**`
    : '';

const notFound = (error: string) =>
  ` **目标窗口没找到（${error}），本次操作可能打到了别的窗口上。**先用 window_mgmt list 确认真实窗口。`;

const placeOf = ({ title, rect: { x, y, width, height } }: ModelWindow) =>
  ` 目标窗口「${title}」位置 (${x},${y})，大小 ${width}×${height}。`;
