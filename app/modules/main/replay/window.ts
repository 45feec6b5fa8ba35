// Finds the windows and controls of a script again, wherever they are now. Nothing here fails.
import { screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { UNTITLED, type WindowRect } from '../../../common/recorded-script';
import { placeOf } from '../gui/measure-window';
import { askReplayOnce } from '../gui/replay-once';
import * as host from '../gui/rpa_replay_host';
import { onOneLine } from '../gui/system-calls';
import {
  listWindows,
  type ModelWindow,
  toModelWindow,
  topLevelWindow,
  type WindowRecord,
} from '../gui/window-target';
import { wakeWindow } from '../gui/window-wake';
import type { Step } from './records';
import { _replayDebugLog } from './shared';

/** Where a window lies now, and which one it is. */
export interface FoundWindow extends WindowRect {
  window: ModelWindow;
}

/** What is wider than a display by more than this spans several, and is no window that a script was made with. */
const MOST_WIDTHS = 1.5;

/** Of the window that the step was recorded in; empty for menus, too. */
export const titleOf = ({ windowTitle, element }: Step): string => {
  const title = onOneLine(String(windowTitle || element?.windowTitle || '')).trim();
  return title === UNTITLED ? '' : title;
};

const handleOf = ({ windowHwnd }: Step): string => (Number(windowHwnd) ? String(windowHwnd) : '');

/** False for a step that was recorded without a window. */
export const hasWindow = (step: Step): boolean => titleOf(step) !== '' || handleOf(step) !== '';

/** The step's window, also where it has no sensible place. */
export const identify = (step: Step): ModelWindow | null =>
  hasWindow(step) ? toModelWindow(choose(listWindows(), step)) : null;

/** Where the step's window is now. It is shown and offered the foreground on the way. */
export async function findWindow(step: Step): Promise<FoundWindow | null> {
  if (!hasWindow(step)) return null;
  const visible = listWindows();
  const found = choose(visible, step);
  if (!found) return null;
  const isShown = visible.includes(found) && !found.isMinimized;
  const edges = (isShown && (await host.findWindowByHwnd(found.hwnd))) || wakeAndMeasure(found);
  const place = _validWindowRect(edges);
  if (!place) return null;
  const { left: x, top: y, right, bottom } = place;
  const rect = { x, y, width: right - x, height: bottom - y };
  return { ...place, window: toModelWindow({ ...found, rect }) };
}

/** The count of unread messages changes. */
const bare = (title: string) => title.trim().replace(/\s*[(（]\d+\+?[)）]$/, '');

/**
 * The window of the recorded handle is the surest one, also when it is hidden. But Windows gives the handles of closed
 * windows to others: where its title is another one and a window with the recorded title is there, that is meant.
 */
function choose(visible: WindowRecord[], step: Step): WindowRecord | undefined {
  const [title, hwnd] = [titleOf(step), handleOf(step)];
  const own = visible.find(window => window.hwnd === hwnd);
  // What was recorded without a title was a menu, and is gone.
  if (!title) return own?.title && step.windowTitle != null ? undefined : own;
  const isAlike = (window?: WindowRecord) => window && bare(window.title) === bare(title);
  if (isAlike(own)) return own;
  // Most hidden windows are nothing that anybody has ever seen.
  const hidden = own || !hwnd ? undefined : topLevelWindow(hwnd);
  if (isAlike(hidden)) return hidden;
  const titled = visible.filter(window => window.title.trim() === title);
  const { left, top } = step.windowRect ?? {};
  const inPlace = titled.find(({ rect }) => rect.x === left && rect.y === top);
  return inPlace ?? titled[0] ?? own ?? visible.find(isAlike);
}

function wakeAndMeasure({ hwnd, title, rect }: WindowRecord): WindowRect | null {
  _replayDebugLog(`窗口最小化或已隐藏，尝试叫醒: ${title} ${JSON.stringify(rect)}`);
  const woken = wakeWindow({ hwnd }) && listWindows().find(window => window.hwnd === hwnd);
  // One that doesn't wake has no place where anything could be clicked.
  if (woken && !woken.isMinimized) return placeOf(woken.rect);
  _replayDebugLog('叫醒失败(窗口可能已销毁/程序已关)，退回兜底链');
  return null;
}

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
