// What a frame on the screen is for, and what becomes of it once it is drawn.
import type { SuccessReply } from '../../../channels/replies';
import { forceHamburger } from './ctrl-menu';
import { _insertRegionStep, identityOf, type WindowIdentity } from './framed-steps';
import { _hideOverlay, showLocked } from './highlight';
import type { FrameResult, WindowLock } from './records';
import * as customMode from './rpa-custom-mode';
import * as regionPicker from './rpa-region-picker';
import { _emit, S } from './state';
import { takeWaitFrame } from './wait-chain';

type Reading = 'ocr' | 'image';

/** A pick that was given up must not say what the next one is for. Answers whether the guide began it. */
export function forgetPick(): boolean {
  const isFromGuide = S._pendingFromCustom;
  S._pendingOcrRegion = S._pendingImageRegion = S._pendingFromCustom = false;
  S._pendingOcrWin = S._pendingAnchorWin = S._pendingAnchorForOcr = null;
  return isFromGuide;
}

export function beginAdhocRegion(): SuccessReply {
  if (!S._session) return { success: false, error: '框选锚点需要录制中' };
  _beginRegionPick();
  return { success: true };
}

/** Without a preset the frame becomes an anchor, and a menu asks what to do with it. */
export function _beginRegionPick(
  presetOcrWin: WindowLock | null = null,
  presetOcr = false,
  presetImage = false,
  delaySec = 0,
): void {
  if (!S._session) return;
  S._pendingOcrRegion = presetOcr;
  S._pendingImageRegion = presetImage;
  S._pendingOcrWin = presetOcr || presetImage ? presetOcrWin : null;
  S._pendingAnchorForOcr = null;
  _hideOverlay();
  regionPicker.begin({ delaySec });
}

/** The second frame: the first only says where it lies. */
export function _beginOcrRegionPick(action: Reading, result: FrameResult, win: WindowLock | null): void {
  if (!S._session) return;
  S._pendingAnchorForOcr = { action, result, win };
  _emit('custom-tip', {
    html: '<b>第 2 框</b>：框选<b>真正要识别的区域</b>（锚点图只负责定位，识别的是这次框的内容）',
  });
  _hideOverlay();
  regionPicker.begin();
}

export function _onRegionDone(frame: FrameResult | null): void {
  if (!S._session || !frame || takeWaitFrame(frame)) return;
  const { _pendingAnchorForOcr: first, _pendingOcrWin: preset } = S;
  if (first) {
    S._pendingAnchorForOcr = null;
    writeReading(first.action, first.result, frame, first.win);
    goOn(first.win);
  } else if (S._pendingOcrRegion || S._pendingImageRegion) {
    const action = S._pendingOcrRegion ? 'ocr' : 'image';
    S._pendingOcrRegion = S._pendingImageRegion = false;
    S._pendingOcrWin = null;
    // What is read changes, so its picture would find nothing again.
    _insertRegionStep({ ...stepOf(frame, identityOf(preset, frame)), action, anchorBase64: null });
    goOn(null);
  } else askWhatToDo(frame);
}

const stepOf = (
  { centerX, centerY, anchorBase64, anchorW, anchorH }: FrameResult,
  window: WindowIdentity,
) => ({
  absX: centerX,
  absY: centerY,
  anchorBase64,
  anchorW,
  anchorH,
  ...window,
});

function writeReading(
  action: Reading,
  anchor: FrameResult,
  frame: FrameResult,
  win: WindowLock | null,
): void {
  const { x, y, w, h } = frame.physRect;
  _insertRegionStep({
    ...stepOf(anchor, identityOf(win, anchor)),
    action,
    regionOffX: Math.round(x - anchor.physRect.x),
    regionOffY: Math.round(y - anchor.physRect.y),
    regionW: Math.round(w),
    regionH: Math.round(h),
  });
}

function askWhatToDo(frame: FrameResult): void {
  const lock = S._pendingAnchorWin;
  S._pendingAnchorWin = null;
  const window = identityOf(lock, frame);
  S._pendingAnchorAct = {
    result: frame,
    pw: lock,
    finish(action, extra) {
      _insertRegionStep({ ...stepOf(frame, window), action, ...extra });
      goOn(lock);
    },
  };
  forceHamburger(frame.centerX, frame.centerY, 'anchoract');
}

/** After a step or without one: the guide goes on where it began the pick. */
export function goOn(lock: WindowLock | null): void {
  const isFromGuide = S._pendingFromCustom;
  S._pendingFromCustom = false;
  if (isFromGuide) customMode.enter();
  else showLocked(lock);
}

/**
 * Escape, or a right click on the photo. The panel's advice goes with the pick: it says that Escape cancels, which would
 * end the recording now. The wait chain keeps its questions.
 */
export function cancelRegionPick(): void {
  if (!regionPicker.isPicking()) return;
  regionPicker.cancel();
  if (S._pendingWait) return;
  forgetPick();
  _emit('custom-tip', { html: '' });
}

/** A bare Shift during a pick. */
export function _cancelRegionPickBack(): void {
  regionPicker.cancel();
  if (forgetPick()) customMode.enter();
}
