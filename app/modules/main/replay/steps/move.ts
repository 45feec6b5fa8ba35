// The step that puts the pointer on something and lets it rest there. Unlike a click it goes to the recorded place when
// the anchor isn't found: a pointer alone does no harm.
import type { WindowRect } from '../../../../common/recorded-script';
import { physicalClick } from '../../gui/rpa_click';
import { _anchorScaleOf, _getAnchorBase64, _setLastAnchorDiag, anchorMatch, type Point } from '../anchor';
import { checkPlace } from '../reach';
import type { Run, Step, StepKindHandler } from '../records';
import { _replayDebugLog, short } from '../shared';
import { canBeFound, findElementByUIA, findWindow } from '../window';
import { cornerFor, pointInAnchor, pointInWindow, wholeWindow } from './places';

const THRESHOLD = 0.85;
const REST_MS = 300;

export const move: StepKindHandler = async (step, run) => {
  const { element, absX, absY } = step;
  const window = await findWindow(step);
  const { x, y } = (window && (await findAnchor(step, window, run))) ??
    pointInWindow(step, window) ??
    (canBeFound(element) ? await findElementByUIA(element, run.excludePids) : null) ?? { x: absX, y: absY };
  await checkPlace(step, window, { x, y });
  await physicalClick(x, y, 'move');
  await run.pause(step.delayBefore ?? REST_MS);
  return { result: { status: 'ok', absX: x, absY: y, method: 'move' } };
};

async function findAnchor(step: Step, window: WindowRect, run: Run): Promise<Point | null> {
  const { anchor } = step;
  const png = anchor?.searchRegion ? await _getAnchorBase64(step) : null;
  if (!anchor?.searchRegion || !png) return null;
  _setLastAnchorDiag(null);
  const threshold = anchor.threshold || THRESHOLD;
  const scale = _anchorScaleOf(step);
  const offset = pointInAnchor(anchor);
  const near = cornerFor(step.relX, step.relY, offset);
  let match = await anchorMatch(window, png, anchor.searchRegion, scale, near);
  if (!match || match.score < threshold) {
    match = await anchorMatch(window, png, wholeWindow(window), scale, near);
  }
  const isHit = match !== null && match.score >= threshold;
  _replayDebugLog(
    `[DBG-ANCHOR] step=${run.step}(move) score=${match ? short(match.score) : null} thr=${threshold} ${isHit ? 'HIT' : 'MISS→相对坐标兜底'}`,
  );
  if (!match || !isHit) return null;
  return { x: window.left + match.x + offset.x, y: window.top + match.y + offset.y };
}
