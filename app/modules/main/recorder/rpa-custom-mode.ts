// The guide through which every step is recorded: Ctrl locks a window, Ctrl confirms a place in it, and a menu asks what
// to do there. Whatever it needs of the recorder is handed to it once.
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { type Area, type UiaElement, UNTITLED, type WindowHandle } from '../../../common/recorded-script';
import { placeOf } from '../gui/measure-window';
import type { Point } from '../gui/system-calls';
import type { WindowLock } from './records';

type Phase = 'off' | 'win' | 'point' | 'pick' | 'menu' | 'waitchain';

interface CustomModeDeps {
  /** The element in the red frame, unless it was seen too long ago. */
  getHoverElement(): UiaElement | null;
  queryElementAt(x: number, y: number): Promise<UiaElement | null>;
  measureWindowAt(x: number, y: number): Promise<WindowLock | null>;
  /** Where the window of this handle lies now. */
  placeOfWindow(hwnd: string): WindowLock['rect'] | null;
  isFullScreenRect(rect: Area): boolean;
  lockWindowHighlight(rect: Area, title: string): void;
  unlockWindowHighlight(): void;
  isInPanel(x: number, y: number): boolean;
  tip(html: string): void;
  openPickMenu(x: number, y: number): void;
  closeActionMenu(): void;
  waitChainClick(x: number, y: number): void;
  waitChainCtrl(x: number, y: number): void;
  waitChainBack(): void;
  abortWaitChain(): void;
  debugLog(line: string): void;
}

type Reply = { success: true } | { success: false; error: string };

const TIPS = {
  window: '<b>自定义步 1/3</b>：移动鼠标到要操作的窗口，<b>按 Ctrl</b> 锁定 · Esc 取消',
  windowAgain: '<b>自定义步 1/3</b>：移动鼠标到要操作的窗口（红框会跟着走），<b>按 Ctrl</b> 锁定 · Esc 取消',
  onPanel: '光标在录制面板上，移开面板再按 Ctrl 锁定窗口 · Esc 取消',
  noWindow: '没认出这个窗口，移动鼠标到要操作的窗口，<b>按 Ctrl</b> 锁定 · Esc 取消',
  choice:
    '<b>自定义步 3/3</b>：选定位方式——<b>相对坐标</b>（窗口整体漂移）或 <b>锚点图</b>（框选目标元素，父窗口内元素漂移）。<br>用 Ctrl+方向键 移动高亮，Ctrl+Enter 确认 · 空敲 Shift 返回上一步 · Esc 取消',
};

const placeTip = (title: string) =>
  `<b>自定义步 2/3</b>：绿框已锁定「${title}」<br>移动鼠标到要操作的位置，<b>按 Ctrl</b> 确认 · Esc 重选窗口`;

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
const escaped = (text: string) => text.replace(/[&<>]/g, character => ENTITIES[character]!);

let deps: CustomModeDeps | undefined;
let phase: Phase = 'off';
let lock: WindowLock | null = null;
let point: Point | null = null;
/** A window is being looked for. */
let busy = false;

export function init(dependencies: CustomModeDeps): void {
  deps = dependencies;
}

/** The recorder's part may fail; the phase stays right all the same. */
const tell = (action: (recorder: CustomModeDeps) => unknown): void =>
  attempt(() => void (deps && action(deps)));

const log = (line: string) => tell(recorder => recorder.debugLog(`[CUSTOMMODE] ${line}`));
const isInPanel = (x: number, y: number) => attempt(() => deps?.isInPanel(x, y), false) === true;

export const isActive = () => phase !== 'off';
export const isPickingWindow = () => phase === 'win';
export const getSelection = () => ({ win: lock, x: point?.x ?? 0, y: point?.y ?? 0 });

function reset(next: Phase): void {
  phase = next;
  lock = point = null;
  busy = false;
  tell(recorder => recorder.unlockWindowHighlight());
  tell(recorder => recorder.closeActionMenu());
}

/** Waits for a window, from whatever phase; with a place, that of Ctrl, it looks for the window there at once. */
export function enter(x?: number | null, y?: number | null): Reply {
  if (!deps) return { success: false, error: '未初始化' };
  if (x == null || y == null) {
    reset('win');
    tell(recorder => recorder.tip(TIPS.window));
    return { success: true };
  }
  if (isActive()) return { success: false, error: '已在自定义模式' };
  phase = 'win';
  if (isInPanel(x, y)) tell(recorder => recorder.tip(TIPS.onPanel));
  else void _lockWindow(x, y);
  return { success: true };
}

export function exit(): Reply {
  reset('off');
  tell(recorder => recorder.tip(''));
  return { success: true };
}

/** Clicks belong to the applications, but for the place that the wait chain asks for. */
export function onClick(button: string, x: number, y: number): void {
  if (phase === 'waitchain' && button !== 'right') tell(recorder => recorder.waitChainClick(x, y));
}

export function onCtrlConfirm(x: number, y: number): void {
  if (phase === 'waitchain') tell(recorder => recorder.waitChainCtrl(x, y));
  else if ((phase === 'win' || phase === 'point') && !isInPanel(x, y)) {
    if (phase === 'win') void _lockWindow(x, y);
    else _confirmPoint(x, y);
  }
}

export function onEsc(): void {
  if (phase === 'point') _backToWin();
  else if (phase === 'waitchain') tell(recorder => recorder.abortWaitChain());
  else if (isActive()) exit();
}

/** What a bare Shift does. */
export function backStep(): void {
  if (phase === 'point') _backToWin();
  else if (phase === 'waitchain') tell(recorder => recorder.waitChainBack());
  else if (phase === 'pick' || phase === 'menu') {
    tell(recorder => recorder.closeActionMenu());
    backToPoint();
  }
}

export function markMenuPhase(): void {
  phase = 'menu';
}

export function startWaitChain(): void {
  if (deps && isActive()) phase = 'waitchain';
}

function _backToWin(): void {
  phase = 'win';
  lock = point = null;
  tell(recorder => recorder.unlockWindowHighlight());
  tell(recorder => recorder.tip(TIPS.windowAgain));
}

export function backToPoint(): void {
  phase = 'point';
  showPlaceTip();
}

const showPlaceTip = () => tell(recorder => recorder.tip(placeTip(escaped(lock?.title || '该窗口'))));

function _confirmPoint(x: number, y: number): void {
  point = { x, y };
  // It may have been moved since it was chosen, to show this very place.
  const rect = lock && attempt(() => deps?.placeOfWindow(lock!.hwnd), null);
  if (lock && rect) lock = { ...lock, rect };
  phase = 'pick';
  tell(recorder => recorder.tip(TIPS.choice));
  try {
    deps?.openPickMenu(x, y);
  } catch (error) {
    log(`二级菜单弹出失败: ${messageOf(error)}`);
  }
}

async function _lockWindow(x: number, y: number): Promise<void> {
  if (busy || !deps) return;
  busy = true;
  const found = await findWindow(deps, x, y);
  busy = false;
  if (phase !== 'win') return;
  if (!found) {
    const hasHover = attempt(() => Boolean(deps?.getHoverElement()), false);
    log(`三层兜底全落空: 悬停缓存=${hasHover} 坐标=(${x},${y})`);
    tell(recorder => recorder.tip(TIPS.noWindow));
    return;
  }
  lock = found;
  phase = 'point';
  tell(recorder => recorder.lockWindowHighlight(found.rect, found.title || UNTITLED));
  showPlaceTip();
}

/** The cheapest source first: what the red frame shows costs nothing, the others start a process. */
async function findWindow(recorder: CustomModeDeps, x: number, y: number): Promise<WindowLock | null> {
  const isShell = ({ title, rect }: WindowLock) =>
    (!title || title === UNTITLED) && recorder.isFullScreenRect(rect);
  const windowOf = (element: UiaElement | null) => {
    const window = element?.rect ? _mkWin(element) : null;
    return window && !isShell(window) ? window : null;
  };
  return (
    (await orNothing('悬停缓存读取失败', () => windowOf(recorder.getHoverElement()))) ??
    (await orNothing('UIA 窗口查询失败', async () => windowOf(await recorder.queryElementAt(x, y)))) ??
    (await orNothing('窗口测量失败', async () => {
      const window = await recorder.measureWindowAt(x, y);
      if (!window || !isShell(window)) return window;
      log(`回退测量认到无标题全屏大壳子，拒收: ${JSON.stringify(window.rect)}`);
      return null;
    }))
  );
}

async function orNothing<Found>(failure: string, find: () => Found | Promise<Found>): Promise<Found | null> {
  try {
    return await find();
  } catch (error) {
    log(`${failure}: ${messageOf(error)}`);
    return null;
  }
}

/** The window that an element lies in: title, handle and place all of the same one. */
function _mkWin(element: UiaElement): WindowLock | null {
  const { windowHwnd, hwnd, windowTitle, name, windowRect, rect } = element;
  const source = windowRect ?? rect;
  if (!source) return null;
  const [x, y, width, height] = [source.x, source.y, source.w, source.h].map(side =>
    Math.round(side || 0),
  ) as [number, number, number, number];
  if (!(width > 0 && height > 0)) return null;
  const handle: WindowHandle = windowHwnd || hwnd || '';
  return {
    hwnd: String(handle),
    // A menu has no title, and the name of its entry is none.
    title: windowTitle || (!windowHwnd && name) || UNTITLED,
    rect: placeOf({ x, y, width, height }),
  };
}
