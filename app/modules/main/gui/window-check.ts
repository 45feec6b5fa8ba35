// Whether keys and mouse reach the window that is meant. It is asked right before they are used: Windows may refuse to
// bring a window to the front, and another one can come up at any time.
import { _getCursorPos } from './cursor';
import type { Observed } from './element-cache';
import {
  measureForeground,
  type SeenWindow,
  windowInFront,
  windowsUnder,
  windowUnder,
} from './measure-window';
import { overlapOf, type Rectangle } from './rectangle';
import { displayPlaces, mapForPhysPoint } from './screen-map';
import type { Point } from './system-calls';
import { type ModelWindow, toModelWindow, topLevelWindow, type WindowRecord } from './window-target';

/** Menus and lists have no title, or that of their program. */
const MENU = /menu|popup/i;
export const DIALOG_CLASS = '#32770';
export const DESKTOP_CLASS = 'WorkerW';
export const TASK_BAR = /^Shell_\w*TrayWnd$/;

/** What has no title either, but is no menu: a message box, the desktop, the task bar. */
const isNoMenu = (className: string) =>
  className === DIALOG_CLASS || className === DESKTOP_CLASS || TASK_BAR.test(className);

export const isMenu = ({ title, className }: Pick<SeenWindow, 'title' | 'className'>) =>
  MENU.test(className) || (!title && !isNoMenu(className));

type WindowId = Pick<ModelWindow, 'hwnd' | 'pid'>;

/** The window itself, or one of the menus and lists that its program shows above it. */
const isPartOf = ({ hwnd, pid }: WindowId, seen: SeenWindow): boolean =>
  seen.hwnd === hwnd || (isMenu(seen) && (seen.pid === pid || seen.owners.includes(hwnd)));

/** True also for a dialog of its own. */
const getsKeys = (window: WindowId, front: SeenWindow) =>
  isPartOf(window, front) || front.owners.includes(window.hwnd);

/** What is in front, when keys that are meant for the window go there: itself, or a dialog of its own. */
export async function frontOf(window: ModelWindow): Promise<SeenWindow | undefined> {
  const front = await measureForeground();
  return getsKeys(window, front) ? front : undefined;
}

export const isInFront = async (window: ModelWindow) => (await frontOf(window)) !== undefined;

/**
 * Fails unless keys go to the window or to a dialog of its own, and answers which of them gets them. Where no window is
 * meant, any will do.
 */
export const checkKeyboard = async (window: ModelWindow | null) => window && checkFront(window, getsKeys);

/** Fails unless keys go to the window itself. */
export const checkInput = (window: ModelWindow) => checkFront(window, isPartOf);

async function checkFront(window: ModelWindow, isReached: typeof isPartOf): Promise<SeenWindow> {
  const front = await measureForeground();
  if (!isReached(window, front)) {
    throw await outOfReach(window, `现在前台是${nameOf(front)}，不是「${window.title}」`, front);
  }
  refuseBlocked(front);
  return front;
}

export async function liesAt(window: ModelWindow, { x, y }: Point): Promise<boolean> {
  const seen = await windowUnder(x, y);
  return seen !== null && isPartOf(window, seen);
}

/** Which of the observed windows is meant at the point: what lies there, if it was there then, too. */
export async function meantAt({ windows, open }: Observed, { x, y }: Point): Promise<ModelWindow | null> {
  const seen = windows.length > 0 ? await windowUnder(x, y) : null;
  const isOwnDialog = windows.some(({ hwnd }) => seen?.owners.includes(hwnd)) && open.includes(seen!.hwnd);
  if (isOwnDialog) return toModelWindow(seen);
  return windows.find(window => seen && isPartOf(window, seen)) ?? windows[0] ?? null;
}

/** Whether what lies at the point has the keyboard already, so that a click there brings nothing up. */
export async function isUpAt({ x, y }: Point): Promise<boolean> {
  const [seen, front] = await Promise.all([windowUnder(x, y), windowInFront()]);
  return seen !== null && front !== null && isPartOf(front, seen);
}

/** Fails for a place off the screens, where the pointer would stop at their edge. */
export function checkOnScreen(x: number, y: number): void {
  const displays = displayPlaces();
  if (displays.length === 0 || displays.some(display => isInside(display, x, y))) return;
  const places = displays.map(display => `(${display.x},${display.y}) ${display.width}×${display.height}`);
  throw failure(
    `${pointName(x, y)} 不在任何屏幕上，所以什么都没有做。现有屏幕：${places.join('、')}。重新取坐标，再重试。`,
  );
}

/** Fails unless the window lies at the point. Where no window is meant, any will do. */
export async function checkPoint(window: ModelWindow | null, x: number, y: number): Promise<void> {
  checkOnScreen(x, y);
  if (!window) return;
  const seen = await windowUnder(x, y);
  if (seen && isPartOf(window, seen)) return refuseBlocked(seen);
  const place = pointName(x, y);
  const now = topLevelWindow(window.hwnd);
  if (!seen || !now || !isInside(now.rect, x, y)) {
    throw failure(`${place} 处没有「${window.title}」，所以什么都没有做。${whereabouts(now)}，再重试。`);
  }
  throw await outOfReach(window, `${place} 处是${nameOf(seen)}，不是「${window.title}」`, seen);
}

/** The wheel turns what lies under the pointer, wherever that was sent: it may not have moved, or moved on. */
export async function checkWheel(window: ModelWindow | null): Promise<void> {
  if (!window) return;
  const { x, y } = _getCursorPos();
  await checkPoint(window, x, y);
}

/** Whether the window got all of a scroll: another one may have come up meanwhile, or somebody moved the mouse. */
export async function checkScrolled(window: ModelWindow | null): Promise<void> {
  if (!window || (await liesAt(window, _getCursorPos()))) return;
  throw new Error(
    `滚动中断：指针下面已经不是「${window.title}」，后面的滚动可能落在了别的窗口上。先看两边各滚到了哪里，再继续。`,
  );
}

/** Whether the window still had the keyboard after a paste, which may take a second to get there. */
export async function checkPasted(window: ModelWindow | null): Promise<void> {
  if (!window || (await isInFront(window))) return;
  throw new Error(
    `粘贴时最前面的窗口换了，文字可能没有进「${window.title}」。先看它实际在哪里，再补上缺的部分。`,
  );
}

const pointName = (x: number, y: number) => `(${Math.round(x)},${Math.round(y)})`;

const isInside = (rect: Rectangle, x: number, y: number) =>
  overlapOf(rect, { x, y, width: 1, height: 1 }) !== undefined;

/** It may have gone since it was measured. */
function whereabouts(window?: WindowRecord): string {
  if (!window) return '它已经关闭：用 window_mgmt({action:"list"}) 找到新的窗口';
  const { hwnd, isMinimized, rect } = window;
  if (isMinimized) return `它已最小化：先用 window_mgmt({action:"focus", hwnd:"${hwnd}"}) 还原它`;
  return `它现在位于 (${rect.x},${rect.y})，大小 ${rect.width}×${rect.height}：重新取坐标`;
}

function refuseBlocked({ hwnd, title, blocker }: SeenWindow): void {
  if (blocker === '0') return;
  const reason =
    blocker === hwnd
      ? '它的程序在等另一个窗口，所以什么都没有做。用 window_mgmt({action:"list"}) 找到那个窗口，先处理它。'
      : `它自己的对话框在等回答，所以什么都没有做。先处理那个对话框（传 hwnd:"${blocker}"）。`;
  throw failure(`「${title}」现在不接受操作：${reason}`);
}

const nameOf = ({ title, className }: SeenWindow) =>
  title || className ? `「${title || className}」` : '桌面';

async function outOfReach(window: ModelWindow, reason: string, other: SeenWindow): Promise<Error> {
  return failure(`${reason}，所以什么都没有做。${await wayOut(window, other)}，再重试。`);
}

const OUT_OF_REACH = 'WINDOW_OUT_OF_REACH';

export const failure = (message: string) => Object.assign(new Error(message), { code: OUT_OF_REACH });

/** Whether nothing was done because of the window. */
export const isOutOfReach = (error: unknown) => (error as { code?: unknown } | null)?.code === OUT_OF_REACH;

/** Windows never refuses a click on what can be seen of a window. What covers the one in front stays on top of all. */
export async function wayOut(window: ModelWindow, other: SeenWindow): Promise<string> {
  if (other.owners.includes(window.hwnd)) {
    return `那是它自己的对话框：先处理它（传 hwnd:"${other.hwnd}"）`;
  }
  const spot = (await isInFront(window)) ? undefined : await visibleSpot(window);
  if (spot) {
    return `先点一下它露出来的地方，把它带到前面：workspace_click({hwnd:"${window.hwnd}", x:${spot.x}, y:${spot.y}})`;
  }
  return `先用 window_mgmt({action:"minimize", hwnd:"${other.hwnd}"}) 让它让开`;
}

const ROWS = [0, 0.5, 0.25, 0.75, 1];
const COLUMNS = [0.5, 0.3, 0.7, 0.1, 0.9, 0, 1];
/** Half a title bar, where a click does nothing else, on a display that isn't scaled. */
const MARGIN = 14;

/** What people see of a window: its borders are invisible, and hang over the edges of the display when it is maximised. */
export function withoutBorders({ x, y, width, height }: Rectangle): Rectangle {
  const scale = mapForPhysPoint(x + width / 2, y + height / 2)?.d.scaleFactor || 1;
  const border = (length: number) => Math.round(Math.min(MARGIN * scale, length / 4));
  const [side, top] = [border(width), border(height)];
  return { x: x + side, y: y + top, width: width - 2 * side, height: height - 2 * top };
}

/** Places all over the window, as far as it lies on a display. */
function spotsOf({ rect }: ModelWindow): Point[] {
  const { x, y, width, height } = withoutBorders(rect);
  const along = (start: number, length: number, share: number) => Math.round(start + length * share);
  return ROWS.flatMap(row =>
    COLUMNS.map(column => ({ x: along(x, width, column), y: along(y, height, row) })),
  ).filter(spot => mapForPhysPoint(spot.x, spot.y));
}

export async function visibleSpot(window: ModelWindow): Promise<Point | undefined> {
  const spots = spotsOf(window);
  const seen = await windowsUnder(spots);
  return spots.find((_, index) => seen[index]?.hwnd === window.hwnd);
}

/** Says which other window hides a part of this one, and what helps. Its own dialogs are what people see of it, too. */
export async function coverOf(window: ModelWindow): Promise<string | undefined> {
  const seen = await windowsUnder(spotsOf(window));
  const other = seen.find(each => each && !getsKeys(window, each));
  if (!other) return undefined;
  const remedy = (await isInFront(window))
    ? `window_mgmt({action:"minimize", hwnd:"${other.hwnd}"}) 让它让开`
    : `window_mgmt({action:"focus", hwnd:"${window.hwnd}"}) 把窗口带到前面`;
  return `**它前面有${nameOf(other)}，图里挡住的部分不是这个窗口的内容**。先 ${remedy}，再截一次。`;
}
