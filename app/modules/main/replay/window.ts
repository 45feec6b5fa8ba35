// Finds the windows and controls of a script again, wherever they are now. The running helper is asked first, and what
// it can't tell is asked once more without it. Nothing here fails.
import { screen } from 'electron';
import { attempt } from '../../../common/attempt';
import type { WindowHandle, WindowRect } from '../../../common/recorded-script';
import { sleep } from '../../../common/sleep';
import { runAsFile } from '../gui/powershell';
import { askReplayOnce } from '../gui/replay-once';
import * as host from '../gui/rpa_replay_host';
import { directly, type Handle, onOneLine, type SystemCalls } from '../gui/system-calls';
import { wakeWindow } from '../gui/window-wake';
import { _replayDebugLog, isNumber } from './shared';

/** By what a window is found. The handle is the surer one: titles change, and several windows may share one. */
type Sign = 'hwnd' | 'title';

/** Windows puts minimised windows far outside the screen. */
const MINIMIZED = -10_000;
/** What is wider than a display by more than this spans several, and is no window that a script was made with. */
const MOST_WIDTHS = 1.5;
/** Until then a window that comes to the front may still move. */
const RAISE_MS = 200;
const SCRIPT_MS = 5000;

const ASK_HELPER = { hwnd: host.findWindowByHwnd, title: host.findWindow };

/** Where the window is now. It comes to the front on the way, out of the task bar, too. */
export async function findWindow(
  title?: string | null,
  hwnd?: WindowHandle | null,
): Promise<WindowRect | null> {
  for (const [sign, value] of [
    ['hwnd', String(hwnd ?? '')],
    ['title', String(title ?? '')],
  ] as const) {
    if (!value.trim()) continue;
    const rect =
      (await _wakeIfMinimized(await ASK_HELPER[sign](value), sign, value)) ??
      (await _wakeIfMinimized(await askWindows(sign, value), sign, value));
    if (rect) return rect;
  }
  return null;
}

const FIND: Record<Sign, (system: SystemCalls, value: string) => Handle | undefined> = {
  hwnd: (_system, hwnd) => BigInt(hwnd),
  title: (system, title) =>
    system
      .topLevelWindows()
      .find(window => system.isVisible(window) && system.titleOf(window) === onOneLine(title)),
};

async function askWindows(sign: Sign, value: string): Promise<WindowRect | null> {
  if (sign === 'hwnd' && !(/^-?\d+$/.test(value) && Number(value) !== 0)) return null;
  const found = directly(system => {
    const window = FIND[sign](system, value);
    if (window === undefined || !system.isWindow(window)) return null;
    system.bringForward(window);
    return { window };
  });
  if (found === undefined) return askByScript(sign, value);
  if (found === null) return null;
  await sleep(RAISE_MS);
  const place = directly(system => system.placeOf(found.window));
  return place
    ? { left: place.x, top: place.y, right: place.x + place.width, bottom: place.y + place.height }
    : null;
}

/** The whole program waits for it, so it is the last way. */
function askByScript(sign: Sign, value: string): WindowRect | null {
  const data = { VQR_SIGN: sign, VQR_VALUE: value };
  const output = runAsFile('find-window', 'vqr-ps-', { timeoutMs: SCRIPT_MS, data }).trim();
  const sides = (output.split('\n').at(-1) ?? '').split(',').map(Number);
  if (sides.length < 4 || !sides.every(isNumber)) return null;
  const [left, top, right, bottom] = sides as [number, number, number, number];
  return { left, top, right, bottom };
}

export async function _wakeIfMinimized(
  rect: WindowRect | null,
  sign: Sign,
  value: string,
): Promise<WindowRect | null> {
  if (!rect) return null;
  if (!isMinimized(rect)) return _validWindowRect(rect);
  _replayDebugLog(`窗口疑似最小化(-32000系)，尝试叫醒: ${JSON.stringify(rect)}`);
  if (!wakeWindow({ [sign]: value })) {
    const [hwnd, title] = sign === 'hwnd' ? [value, ''] : ['', value];
    _replayDebugLog(`叫醒窗口失败: hwnd=${hwnd} title=${title}`);
    _replayDebugLog('叫醒失败(窗口可能已销毁/程序已关)，退回兜底链');
    return null;
  }
  const woken = await askWindows(sign, value);
  // One that doesn't wake has no place where anything could be clicked.
  return woken && !isMinimized(woken) ? _validWindowRect(woken) : null;
}

const isMinimized = ({ left, top }: WindowRect) => left < MINIMIZED || top < MINIMIZED;

export function _validWindowRect(rect: WindowRect | null): WindowRect | null {
  if (!rect) return null;
  const width = rect.right - rect.left;
  if (!(width > 0 && rect.bottom > rect.top)) return null;
  const widest = Math.max(0, ...attempt(displayWidths, []));
  if (widest === 0 || width <= widest * MOST_WIDTHS) return rect;
  _replayDebugLog(`窗口跨屏巨无霸(宽${width}>单屏${widest}*1.5)，判无效: ${JSON.stringify(rect)}`);
  return null;
}

const displayWidths = () =>
  screen.getAllDisplays().map(({ size, scaleFactor }) => size.width * (scaleFactor || 1));

export const canBeFound = host.canBeFound;

/** The control's centre. Controls of the given processes are passed over. */
export async function findElementByUIA(
  element: host.ElementQuery | null | undefined,
  excludePids: readonly number[],
) {
  if (!host.canBeFound(element)) {
    _replayDebugLog(`元素定位跳过：name 与 automationId 皆空 element=${JSON.stringify(element)}`);
    return null;
  }
  const place = await host.findElement(element, excludePids);
  if (place) return place;
  const line = host.findElementLine(element, excludePids);
  if (line === null) return null;
  const reply = await askReplayOnce(line);
  const found = host.placeIn(reply);
  if (!found)
    _replayDebugLog(`legacy 元素定位失败: ${reply} element=${element.name || element.automationId}`);
  return found;
}
