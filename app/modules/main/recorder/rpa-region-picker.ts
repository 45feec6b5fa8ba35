// Lets a person frame a part of the primary display while holding Ctrl. The screen is photographed before the picker's
// window covers it: what would close as soon as that window has the focus is still in the photo.
import { type BrowserWindow, screen } from 'electron';
import { push } from '../../../channels';
import type { FrozenScreen } from '../../../channels/recorder';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isLive } from '../../../common/live-window';
import type { Area, Region } from '../../../common/recorded-script';
import { windowUnder } from '../gui/measure-window';
import type { logicalToPhysRect } from '../gui/screen-map';
import { closeWindow, openPage, SHEER } from './pages';
import type { FrameResult } from './records';
import * as countdown from './rpa-countdown';
import { capture, cropFrozen, freezeScreen, warm } from './rpa-region-freeze';

interface PickerDeps {
  logicalToPhysRect: typeof logicalToPhysRect;
  onDone(result: FrameResult): void;
  debugLog(line: string): void;
}

const MIN_SIZE = 8;
const FREEZE_MS = 150;
/** The taskbar takes the uppermost place back now and then. */
const RAISE_MS = 300;

let deps: PickerDeps;
let picking = false;
/** What a pick has begun may end after it was cancelled: every pick and every cancel gets the next number. */
let latest = 0;
let window: BrowserWindow | null = null;
let photo: FrozenScreen | null = null;
let countdownTimer: NodeJS.Timeout | undefined;
let raiseTimer: NodeJS.Timeout | undefined;

export function init(dependencies: PickerDeps): void {
  deps = dependencies;
}

const log = (line: string) => deps.debugLog(`[REGION] ${line}`);

export const isPicking = () => picking;

export function begin({
  delaySec,
}: {
  delaySec?: number;
} = {}): { success: true } | { success: false; error: string } {
  if (picking) return { success: false, error: '已在框选' };
  picking = true;
  photo = null;
  warm();
  const pick = ++latest;
  const delay = Number(delaySec);
  if (!(Number.isFinite(delay) && delay > 0)) {
    void _freezeThenOpen(pick);
    return { success: true };
  }
  countdown.open(delay);
  countdownTimer = setTimeout(() => {
    countdown.close();
    log(`延时框选: ${delay}s 倒计时完 → 拍屏`);
    void _freezeThenOpen(pick);
  }, delay * 1000);
  return { success: true };
}

async function _freezeThenOpen(pick: number): Promise<void> {
  const taken = await freezeScreen(deps.logicalToPhysRect, FREEZE_MS);
  if (pick !== latest) return;
  photo = taken;
  log(taken ? `定格: ok ${taken.capW}x${taken.capH}` : '定格: 失败→老路');
  _openPickerWindow();
}

function _openPickerWindow(): void {
  try {
    const { bounds } = screen.getPrimaryDisplay();
    const opened = openPage('region-picker', { ...SHEER, ...bounds, fullscreen: true });
    window = opened;
    const toTop = () =>
      attempt(() => {
        opened.setAlwaysOnTop(true, 'screen-saver');
        opened.moveTop();
      });
    opened.once('ready-to-show', () => {
      opened.show();
      opened.focus();
      toTop();
      raiseTimer = setInterval(toTop, RAISE_MS);
      if (photo) push(opened.webContents, 'rpa-region-freeze', photo);
    });
    opened.once('closed', () => {
      if (window === opened) cancel();
    });
  } catch (error) {
    log(`框选窗创建失败: ${messageOf(error)}`);
    cancel();
  }
}

/** Every way out of a pick leads through here, at any time. */
export function cancel(): { success: true } {
  latest++;
  clearTimeout(countdownTimer);
  clearInterval(raiseTimer);
  countdown.close();
  const closing = window;
  window = null;
  picking = false;
  photo = null;
  closeWindow(closing);
  return { success: true };
}

/** The page can't see the keyboard while another window has it. */
export function sendCtrl(down: boolean): void {
  if (isLive(window)) push(window.webContents, 'rpa-region-ctrl', down);
}

/** Takes the frame that the page reports, in pixels of its window. */
export const handlePicked = (frame: Area | undefined): Promise<void> =>
  finish(frame).catch(error => log(`框选处理失败: ${messageOf(error)}`));

async function finish(frame: Area | undefined): Promise<void> {
  // One that comes twice, as after a second key press, must not end what the first has begun.
  if (!picking) return;
  if (!isLive(window) || !frame) {
    cancel();
    return;
  }
  const frozen = photo;
  const bounds = window.getBounds();
  log(
    `[DBG-PICK] CSS框=${frame.x},${frame.y} ${frame.w}x${frame.h} 窗原点DIP=${bounds.x},${bounds.y} 窗尺寸=${bounds.width}x${bounds.height}`,
  );
  const crop = frozen && cropOf(frozen, frame, bounds);
  const physRect = crop
    ? { x: frozen.capX + crop.x, y: frozen.capY + crop.y, w: crop.width, h: crop.height }
    : deps.logicalToPhysRect(bounds.x + frame.x, bounds.y + frame.y, frame.w, frame.h);
  // Before any picture is taken: its veil must not be in it.
  cancel();
  const pick = latest;
  if (!physRect || !(physRect.w >= MIN_SIZE && physRect.h >= MIN_SIZE)) {
    log(`框选矩形无效(物理): ${JSON.stringify(physRect)}`);
    return;
  }

  const { x, y, w, h } = physRect;
  const anchorBase64 = (crop && (await cropFrozen(frozen.base64, crop))) || (await capture(x, y, w, h));
  if (!anchorBase64) {
    log(`框选区域截图失败: ${JSON.stringify(physRect)}`);
    return;
  }
  const [centerX, centerY] = [x + Math.round(w / 2), y + Math.round(h / 2)];
  const under = await windowUnder(centerX, centerY);
  const found = under ? `${under.title} hwnd=${under.hwnd}` : 'null';
  log(`框选完成: phys=${JSON.stringify(physRect)} win=${found}`);
  // Whoever has gone back or given up meanwhile is asked something else now.
  if (pick !== latest) return;
  deps.onDone({
    physRect,
    centerX,
    centerY,
    anchorBase64,
    anchorW: w,
    anchorH: h,
    windowTitle: under?.title ?? '',
    windowHwnd: under?.hwnd ?? null,
    windowRect: under?.rect ?? null,
  });
}

/** The photo fills the window. */
function cropOf(
  { capW, capH }: FrozenScreen,
  frame: Area,
  window: { width: number; height: number },
): Region {
  const [sx, sy] = [capW / window.width, capH / window.height];
  const x = Math.max(0, Math.round(frame.x * sx));
  const y = Math.max(0, Math.round(frame.y * sy));
  return {
    x,
    y,
    width: Math.min(Math.round(frame.w * sx), capW - x),
    height: Math.min(Math.round(frame.h * sy), capH - y),
  };
}
