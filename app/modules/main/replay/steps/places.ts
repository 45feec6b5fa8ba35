// Where a step's point lies now, and how its anchor is searched for while the window is scrolled.
import type { Region, WindowRect } from '../../../../common/recorded-script';
import { humanizedScroll, physicalClick } from '../../gui/rpa_click';
import { checkWheel } from '../../gui/window-check';
import { _getLastAnchorDiag, type AnchorMatch, type Point } from '../anchor';
import type { Anchor, Run, Step } from '../records';
import { _replayDebugLog, isNumber, isPositive, short } from '../shared';
import type { FoundWindow } from '../window';

/** For anchors that don't say how large they are. */
const ANCHOR_SIZE = { width: 60, height: 30 };

const SCROLL_MOST = 50;
const SCROLL_USUAL = 5;
/** The window under the pointer gets the wheel, once it has noticed the pointer. */
const HOVER_MS = 120;
/** Until then a page has settled and loaded more. */
const SCROLLED_MS = 500;

/** Everything that it takes to look for something in a part of a window. */
export interface Watched {
  window: FoundWindow;
  png: string;
  region: Region;
}

export const wholeWindow = ({ left, top, right, bottom }: WindowRect): Region => ({
  x: 0,
  y: 0,
  width: Math.max(1, right - left),
  height: Math.max(1, bottom - top),
});

/** How large the anchor is on the screen. */
export const sizeOf = ({ width, height, physW, physH }: Omit<Anchor, 'base64'>) => ({
  width: isPositive(physW) ? physW : width || ANCHOR_SIZE.width,
  height: isPositive(physH) ? physH : height || ANCHOR_SIZE.height,
});

/** The step's point, counted from the corner of its anchor. */
export function pointInAnchor(anchor: Anchor): Point {
  const { width, height } = sizeOf(anchor);
  const { offsetX, offsetY } = anchor;
  return {
    x: offsetX == null ? width / 2 : (offsetX * width) / (anchor.width || ANCHOR_SIZE.width),
    y: offsetY == null ? height / 2 : (offsetY * height) / (anchor.height || ANCHOR_SIZE.height),
  };
}

/** Where the anchor's corner was when its point was here. */
export const cornerFor = (x: unknown, y: unknown, offset: Point): Point | null =>
  isNumber(x) && isNumber(y) ? { x: x - offset.x, y: y - offset.y } : null;

/** The step's point at the same place of the window, wherever that is now. */
export function pointInWindow(step: Step, window: WindowRect | null) {
  if (!window) return null;
  const { relX, relY, windowRect, absX, absY } = step;
  const { left, top } = window;
  if (isNumber(relX) && isNumber(relY)) return { x: left + relX, y: top + relY, road: 'relative' } as const;
  if (![windowRect?.left, windowRect?.top, absX, absY].every(isNumber)) return null;
  const x = left + absX! - windowRect!.left;
  const y = top + absY! - windowRect!.top;
  return { x, y, road: 'relative_from_rect' } as const;
}

/** Puts the pointer into the window's middle and waits until the window gets the wheel. */
export async function pointAtWindow(
  { left, top, right, bottom, window }: FoundWindow,
  run: Run,
): Promise<void> {
  const [x, y] = [Math.round((left + right) / 2), Math.round((top + bottom) / 2)];
  await physicalClick(x, y, 'move');
  await run.pause(HOVER_MS);
  await checkWheel(window);
}

export const upTo50 = (value: unknown, usual: number) =>
  isPositive(value) ? Math.min(value, SCROLL_MOST) : usual;

/**
 * Scrolls the window down, pass after pass, until a look at it finds something. What is found after a cancel doesn't
 * count.
 */
export async function searchDownwards<Found>(
  step: Step,
  window: FoundWindow,
  run: Run,
  look: (pass: number) => Promise<Found | null>,
): Promise<{ found: Found | null; passes: number }> {
  const most = upTo50(step.scrollFindMax, SCROLL_USUAL);
  const amtMin = isPositive(step.scrollAmtMin)
    ? step.scrollAmtMin
    : upTo50(step.scrollFindStep, SCROLL_USUAL);
  const amtMax = isPositive(step.scrollAmtMax) ? step.scrollAmtMax : amtMin;
  let passes = 0;
  while (passes < most && !run.isCancelled()) {
    await pointAtWindow(window, run);
    await humanizedScroll(-1, { times: 1, amtMin, amtMax, fast: true, ctx: run });
    passes++;
    await run.pause(SCROLLED_MS);
    const found = run.isCancelled() ? null : await look(passes);
    if (found && !run.isCancelled()) return { found, passes };
  }
  return { found: null, passes };
}

/** What the diary says of a look for an anchor. */
export function logMatch(where: string, match: AnchorMatch | null, thr: number): void {
  if (match) {
    const verdict = match.score >= thr ? 'HIT' : 'MISS(below_thr)';
    _replayDebugLog(`[DBG-ANCHOR] step=${where} score=${short(match.score)} thr=${thr} ${verdict}`);
    return;
  }
  const { reason = 'unknown', aW, aH, sW, sH, msg } = _getLastAnchorDiag() ?? {};
  const sizes = aW === undefined ? '' : ` anchor=${aW}x${aH} search=${sW}x${sH}`;
  _replayDebugLog(`[DBG-ANCHOR] step=${where} no_match reason=${reason}${sizes}${msg ? ` msg=${msg}` : ''}`);
}
