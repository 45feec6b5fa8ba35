// Follows mouse and keyboard through the input hook's lines. Clicks and typing are never recorded by themselves: these
// lines only drive the guide, the menu and the picker, in which a person confirms each step.
import { push } from '../../../channels';
import type { MenuKey } from '../../../channels/recorder';
import { isLive } from '../../../common/live-window';
import { lineReader } from '../files/line-reader';
import { type HelperProcess, spawnHook } from '../gui/native-host';
import type { Point } from '../gui/system-calls';
import { isTyping } from './ctrl-menu';
import { letGo, stop } from './pending';
import { _onMove } from './point-probe';
import { closePopups } from './popups';
import { _cancelRegionPickBack, cancelRegionPick } from './region-picks';
import * as customMode from './rpa-custom-mode';
import * as regionPicker from './rpa-region-picker';
import { _debugLog, _emit, IGNORE_FIRST_MS, S } from './state';

const ESCAPE = 27;

/** By their virtual-key codes. */
const MENU_KEYS = new Map<number, MenuKey>([
  [37, 'ArrowLeft'],
  [38, 'ArrowUp'],
  [39, 'ArrowRight'],
  [40, 'ArrowDown'],
  [13, 'Enter'],
  [ESCAPE, 'Escape'],
]);

/** The helper looks in the folder for the file that says that a menu is open. */
export function startHook(flagDir: string): HelperProcess {
  const helper = spawnHook(flagDir);
  const isCurrent = () => S._session?.ps === helper;
  const onLine = (line: string) => {
    if (isCurrent()) _onHookLine(line.trim());
  };
  helper.stdout.on('data', lineReader(onLine));
  helper.stderr.resume();
  const onEnd = () => {
    if (isCurrent()) goDeaf();
  };
  helper.on('exit', onEnd);
  helper.on('error', onEnd);
  return helper;
}

/** Without the hook no key would ever close what covers the screen. */
function goDeaf(): void {
  _debugLog('键鼠监听程序意外退出');
  letGo();
  closePopups();
  _emit('custom-tip', { html: '键鼠监听已中断，按键不再起作用：请<b>结束录制</b>后重新开始' });
}

const LINES: Record<string, (fields: string[]) => void> = {
  HOOK_READY() {
    if (S._session) S._session.ready = true;
  },
  MOVE([place]) {
    const point = pointIn(place);
    if (point) _onMove(point.x, point.y);
  },
  MOUSE([button = '', place]) {
    const point = pointIn(place);
    if (point) _onMouse(button, point.x, point.y);
  },
  KEY: ([code = '']) => onKey(Number.parseInt(code, 10)),
  CTRL([change, x, y]) {
    if (change === 'up') {
      if (S._ctrlNaked && S._notifyCfgOpen) pushToMenu('Ctrl');
      _onCtrlLock(false);
    } else if (change === 'down') _onCtrlLock(true, pointIn(`${x},${y}`));
  },
  SHIFT([change]) {
    if (change === 'up' && S._shiftNaked) _shiftBack();
    S._shiftNaked = change === 'down';
  },
};

function pointIn(place = ''): Point | null {
  const [, x, y] = /^(-?\d+),(-?\d+)$/.exec(place) ?? [];
  return x && y ? { x: Number(x), y: Number(y) } : null;
}

export function _onHookLine(line: string): void {
  const [kind = '', ...fields] = line.split('|');
  // Shift together with anything but a movement is no step back, and such a Ctrl confirms no text.
  if (kind !== 'MOVE' && kind !== 'SHIFT') S._shiftNaked = false;
  if (kind !== 'MOVE' && kind !== 'CTRL') S._ctrlNaked = false;
  if (Object.hasOwn(LINES, kind)) LINES[kind]!(fields);
  if (kind === 'CTRL') S._ctrlNaked = fields[0] === 'down';
}

function pushToMenu(key: MenuKey): void {
  if (isLive(S._ctrlMenuWin)) push(S._ctrlMenuWin.webContents, 'rpa-ctrl-menu-key', key);
}

/** Only the guide has a use for clicks. The one that started the recording is none of them. */
export function _onMouse(button: string, px: number, py: number): void {
  const isFirst = S._session && Date.now() - S._session.startTime < IGNORE_FIRST_MS;
  if (S._session && !isFirst && customMode.isActive()) customMode.onClick(button, px, py);
}

function onKey(code: number): void {
  if (isTyping()) return;
  const key = MENU_KEYS.get(code);
  if (key && S._menuOpen && isLive(S._ctrlMenuWin)) pushToMenu(key);
  else if (code === ESCAPE) onEscape();
}

/** One press never does more than one thing. In a popup it belongs to the popup. */
function onEscape(): void {
  if (S._inputWinOpen || isLive(S._keycapWin)) return;
  if (customMode.isActive()) customMode.onEsc();
  else if (regionPicker.isPicking()) cancelRegionPick();
  else void stop();
}

export function _onCtrlLock(down: boolean, point: Point | null = null) {
  const isRepeated = down && S._ctrlDown;
  // Whoever lets it go during a pick has let it go for what comes after, too.
  if (!down) S._ctrlDown = false;
  // In a popup it belongs to the text or to the keys that are being pressed.
  if (!S._session || isLive(S._keycapWin)) return;
  if (regionPicker.isPicking()) return regionPicker.sendCtrl(down);
  if (!down || isRepeated || S._inputWinOpen) return;
  S._ctrlDown = true;
  if (!customMode.isActive()) {
    // Pressed with the menu's own keys, it must not take the menu away.
    if (!S._menuOpen) customMode.enter(point?.x, point?.y);
  } else if (S._scrollCfgOpen) pushToMenu('Ctrl');
  else if (point) customMode.onCtrlConfirm(point.x, point.y);
}

/** Shift pressed and let go alone: one step back, wherever one is. */
export function _shiftBack(): void {
  if (S._inputWinOpen || isLive(S._keycapWin) || isTyping()) return;
  if (customMode.isActive()) customMode.backStep();
  else if (!S._pendingWait && regionPicker.isPicking()) _cancelRegionPickBack();
}
