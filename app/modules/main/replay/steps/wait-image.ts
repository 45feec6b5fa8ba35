// The step that waits until a picture shows up. It never fails: what follows may do without the picture.
import type { Region } from '../../../../common/recorded-script';
import { _anchorScaleOf, _getAnchorBase64, anchorMatch, trayAnchorMatch } from '../anchor';
import type { Step, StepKindHandler } from '../records';
import { _replayDebugLog, isPositive, short } from '../shared';
import { findWindow } from '../window';

const USUAL_MS = 10_000;
const LOOK_AGAIN_MS = 500;
const THRESHOLD = 0.8;

export const waitImage: StepKindHandler = async (step, run) => {
  const limit = isPositive(step.ms) ? step.ms : USUAL_MS;
  const deadline = performance.now() + limit;
  const threshold = step.anchor?.threshold ?? THRESHOLD;
  const region = step.anchor?.searchRegion;
  const png = region ? await _getAnchorBase64(step) : null;
  while (region && png && performance.now() < deadline && !run.isCancelled()) {
    const match = await lookFor(png, region, step);
    if (match && match.score >= threshold) {
      _replayDebugLog(`STEP ${run.step} wait_image 命中 score=${short(match.score, 2)}`);
      return { result: { status: 'ok', method: 'wait_image' } };
    }
    await run.pause(LOOK_AGAIN_MS);
  }
  _replayDebugLog(`STEP ${run.step} wait_image 超时 ${limit}ms 未等到${png ? '' : '(无锚点图/搜索区)'}`);
  const reason = png ? `等了 ${limit / 1000} 秒` : '没有可以对照的图片';
  return { result: { status: 'ok', method: 'wait_image_timeout', reason } };
};

/** The window may open, close or move meanwhile. */
async function lookFor(png: string, region: Region, step: Step) {
  const scale = _anchorScaleOf(step);
  if (step.tray) return trayAnchorMatch(png, region, scale);
  const window = await findWindow(step);
  return window && anchorMatch(window, png, region, scale);
}
