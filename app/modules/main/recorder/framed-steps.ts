// Writes the steps whose target a person has framed on the screen.
import type { Area, StepKind, WindowHandle, WindowRect } from '../../../common/recorded-script';
import type { FrameResult, RecordedWaitAct, Recording, StepRecord, WaitChain, WindowLock } from './records';
import * as customMode from './rpa-custom-mode';
import { _normRectLTRB, type AnyRect, addStep, recordingOf, type Written } from './session';
import { _debugLog, _emit, _isTray, ANCHOR_H, ANCHOR_W, S } from './state';

/** As steps name a window. */
export interface WindowIdentity {
  windowTitle: string;
  windowHwnd: WindowHandle | null;
  windowRect: AnyRect | null;
}

interface RegionStep extends WindowIdentity {
  action: StepKind;
  absX: number;
  absY: number;
  /** Without a picture the frame only says how much is to be read. */
  anchorBase64: string | null;
  anchorW: number;
  anchorH: number;
  delayBefore?: number;
  ms?: number;
  /** What is to be read, counted from the picture's corner. */
  regionOffX?: number;
  regionOffY?: number;
  regionW?: number;
  regionH?: number;
}

/** The chosen window, and what it lacks from the one below the frame. */
export const identityOf = (lock: WindowLock | null | undefined, frame: FrameResult): WindowIdentity => ({
  windowTitle: lock?.title || frame.windowTitle || '',
  windowHwnd: lock?.hwnd || frame.windowHwnd || null,
  windowRect: lock?.rect ?? frame.windowRect ?? null,
});

const DEFAULT_TRIES = 20;

const finite = (value: number) => (Number.isFinite(value) ? value : null);

/** What a framed picture says about itself: it was taken pixel by pixel, and its middle is meant. */
const anchorOf = (anchorBase64: string | null, anchorW: number, anchorH: number) => ({
  anchorBase64,
  anchorW,
  anchorH,
  anchorOffX: Math.round(anchorW / 2),
  anchorOffY: Math.round(anchorH / 2),
  anchorPhysW: anchorW,
  anchorPhysH: anchorH,
});

function showPicture({ index, step: { anchorBase64, windowTitle } }: Written): void {
  _emit('step-anchor', { index, anchorBase64, windowTitle });
}

export function _insertRegionStep(options: RegionStep): Written | { success: false; error: string } {
  const recording = recordingOf();
  if (!recording) return { success: false, error: '当前无录制/预览会话' };
  const { action, absX, absY, windowTitle, windowHwnd, anchorBase64 } = options;
  const tray = _isTray(absX, absY);
  const windowRect = _normRectLTRB(options.windowRect);
  const origin = tray ? null : windowRect;
  const customAnchor = anchorBase64 !== null;
  const step: Omit<StepRecord, 'order'> = {
    action,
    tray,
    windowTitle,
    element: null,
    absX,
    absY,
    relX: origin && finite(absX - origin.left),
    relY: origin && finite(absY - origin.top),
    delayBefore: options.delayBefore ?? 0,
    text: '',
    combo: '',
    ms: options.ms ?? 0,
    ...anchorOf(anchorBase64, options.anchorW || ANCHOR_W, options.anchorH || ANCHOR_H),
    windowRect,
    windowHwnd,
    customAnchor,
    regionOffX: options.regionOffX,
    regionOffY: options.regionOffY,
    regionW: options.regionW,
    regionH: options.regionH,
  };
  const written = addStep(recording, step, { customAnchor });
  showPicture(written);
  const size = `${step.anchorW}x${step.anchorH}`;
  _debugLog(
    `框选步骤 #${written.index} ${action} tray=${tray} 点=${absX},${absY} 锚图=${size} 窗=${windowTitle}`,
  );
  return written;
}

type AnsweredChain = WaitChain & { region: Area; target: FrameResult; waitAct: RecordedWaitAct };

const isAnswered = (chain: WaitChain | null): chain is AnsweredChain =>
  Boolean(chain?.region && chain.target && chain.waitAct);

/** The place of a click between two looks, counted from the window's corner as well. */
function actWithin(act: RecordedWaitAct, { left, top }: WindowRect): RecordedWaitAct {
  const [x, y] = act.type === 'anchor' ? [act.anchorCX, act.anchorCY] : [act.absX, act.absY];
  return x === undefined || y === undefined
    ? act
    : { ...act, relX: Math.round(x - left), relY: Math.round(y - top) };
}

function describeWait(chain: AnsweredChain) {
  const { win, region, target, appearAct } = chain;
  const { windowTitle, windowHwnd, windowRect: place } = identityOf(win, target);
  const windowRect = _normRectLTRB(place);
  const { centerX: absX, centerY: absY, anchorBase64, anchorW, anchorH } = target;
  const waitAct = windowRect ? actWithin(chain.waitAct, windowRect) : chain.waitAct;
  return {
    action: 'wait_element' as const,
    tray: false,
    windowTitle,
    windowHwnd,
    windowRect,
    element: null,
    absX,
    absY,
    relX: windowRect && absX - windowRect.left,
    relY: windowRect && absY - windowRect.top,
    delayBefore: 0,
    text: '',
    combo: '',
    ms: 0,
    ...anchorOf(anchorBase64, anchorW, anchorH),
    customAnchor: true,
    waitRegion: windowRect && {
      x: Math.max(0, Math.round(region.x - windowRect.left)),
      y: Math.max(0, Math.round(region.y - windowRect.top)),
      width: Math.round(region.w),
      height: Math.round(region.h),
    },
    waitAct,
    appearAct: appearAct ?? 'click',
    ...(appearAct === 'notify_llm' && {
      notifyPrompt: chain.notifyPrompt,
      notifyAttach: chain.notifyAttach ?? 'none',
      notifyStop: chain.notifyStop !== false,
    }),
    ...(waitAct.type === 'scroll' && {
      scrollFindStep: waitAct.amount,
      scrollFindMax: waitAct.times ?? DEFAULT_TRIES,
    }),
  };
}

/** Ends the questions about an awaited element with its step; without all answers, with none. */
export function _writeWaitElementStep(): void {
  const chain = S._pendingWait;
  const recording = recordingOf();
  S._pendingWait = null;
  if (recording && isAnswered(chain)) writeWait(recording, chain);
  _emit('custom-tip', { html: '' });
  customMode.enter();
}

function writeWait(recording: Recording, chain: AnsweredChain): void {
  const step = describeWait(chain);
  const { appearAct, notifyPrompt, notifyAttach, notifyStop, scrollFindStep, scrollFindMax } = step;
  const { type, action, dir, amount } = step.waitAct;
  const written = addStep(recording, step, {
    customAnchor: true,
    waitAct: { type, action, dir, amount },
    appearAct,
    notifyPrompt,
    notifyAttach,
    notifyStop,
    scrollFindStep,
    scrollFindMax,
  });
  showPicture(written);
  const act = [type, action, amount].filter(part => part !== undefined).join(' ');
  const size = step.waitRegion ? `${step.waitRegion.width}x${step.waitRegion.height}` : 'null';
  _debugLog(`等待元素 #${written.index} ${act} 出现→${appearAct} 区域=${size} 窗=${step.windowTitle}`);
}
