// The step that waits until something shows up in a part of a window and then does something with it. Between two looks
// it may scroll or click. When nothing shows up the replay ends: what follows would act on a screen that isn't ready.
import { physicalClick } from '../../gui/rpa_click';
import { takeDesktop } from '../../gui/turns';
import {
  _anchorScaleOf,
  _getAnchorBase64,
  _settleAnchorStable,
  type AnchorMatch,
  anchorMatch,
  type Point,
} from '../anchor';
import { checkPlace } from '../reach';
import type { Outcome, Run, Step, StepKindHandler } from '../records';
import { _replayDebugLog, isNumber, short } from '../shared';
import { findWindow } from '../window';
import { CLICK_REFUSED } from './click';
import { armWatch, notify } from './notify';
import { pointInAnchor, upTo50, type Watched } from './places';
import { actMeanwhile } from './wait-act';

const THRESHOLD = 0.8;
const USUAL_TRIES = 20;
const USUAL_GAP_MS = 1000;
/** Of one batch of a watch: the page gives a tool call half a minute. */
const BATCH_MS = 25_000;

interface Hit {
  match: AnchorMatch;
  /** Which look it was, from 1. */
  look: number;
}

export const waitElement: StepKindHandler = async (step, run) => {
  const isWatch = step.appearAct === 'notify_llm';
  const isBatch = isWatch && run.script.__watchPoll === true;
  if (isWatch && !isBatch) return armWatch(step, run);

  const watched = await prepare(step);
  if (typeof watched === 'string') return isBatch ? brokenWatch(watched, run) : missed(watched, run);

  // A watch goes on for hours, and all others would wait.
  if (isBatch) run.endTurn();
  const most = upTo50(step.scrollFindMax, USUAL_TRIES);
  const { hit, looks } = await watch(step, watched, most, isBatch, run);
  if (!hit) return isBatch ? stillWatching(looks, run) : missed(`试了${most}次仍没出现`, run);

  const { window } = watched;
  const offset = pointInAnchor(step.anchor!);
  const point = { x: window.left + hit.match.x + offset.x, y: window.top + hit.match.y + offset.y };
  const seen = `(第${hit.look}次 score=${short(hit.match.score, 2)})`;
  return isBatch ? notify(step, watched, point, seen, run) : act(step, watched, point, seen, run);
};

type Missing = keyof typeof BROKEN_WATCH;

/** What ends a watch, by what is missing. */
const BROKEN_WATCH = {
  父窗口找不到: '父窗口找不到（窗口被关了？）',
  目标元素图缺失: '目标元素图缺失',
  等待区域缺失: '等待区域缺失',
};

async function prepare(step: Step): Promise<Watched | Missing> {
  const window = await findWindow(step);
  if (!window) return '父窗口找不到';
  const png = await _getAnchorBase64(step);
  if (!png) return '目标元素图缺失';
  const region = step.anchor?.searchRegion;
  return region ? { window, png, region } : '等待区域缺失';
}

/** Looks at the region again and again, and acts in between. What is seen after a cancel doesn't count. */
async function watch(
  step: Step,
  watched: Watched,
  most: number,
  isBatch: boolean,
  run: Run,
): Promise<{ hit?: Hit; looks: number }> {
  const start = performance.now();
  let looks = 0;
  while (!run.isCancelled()) {
    const { match, isMoving } = await lookFor(step, watched, looks + 1, run);
    if (match && !run.isCancelled()) return { hit: { match, look: looks + 1 }, looks };
    looks++;
    if (looks >= most || (isBatch && performance.now() - start >= BATCH_MS)) break;
    // It is in view and about to come to rest.
    if (isMoving) continue;
    if (isBatch) await actIfFree(step, watched, run);
    else await actMeanwhile(step, watched.window, run);
    await run.pause(gapOf(step));
  }
  return { looks };
}

async function actIfFree(step: Step, { window }: Watched, run: Run): Promise<void> {
  const endTurn = step.waitAct?.type === 'none' ? null : await takeDesktop('workspace_replay', run, 0);
  if (!endTurn) return;
  try {
    await actMeanwhile(step, window, run);
  } finally {
    endTurn();
  }
}

/** Few of the looks are noted: a watch may go on for hours. */
const isNoted = (look: number) => look <= 3 || look % 10 === 1;

async function lookFor(step: Step, { window, png, region }: Watched, look: number, run: Run) {
  const threshold = step.anchor?.threshold ?? THRESHOLD;
  const scale = _anchorScaleOf(step);
  const match = await anchorMatch(window, png, region, scale);
  const isHit = match !== null && match.score >= threshold;
  const where = `[DBG-ANCHOR] step=${run.step}(wait#${look})`;
  if (match && (isHit || isNoted(look))) {
    _replayDebugLog(`${where} score=${short(match.score)} thr=${threshold} ${isHit ? 'HIT' : 'MISS'}`);
  }
  if (!isHit) return { match: null, isMoving: false };
  const settled = await _settleAnchorStable(window, png, region, scale, threshold, match);
  if (!settled) _replayDebugLog(`${where} HIT 但 ≈1.3s 未停稳(UNSTABLE)，作废本次按未等到继续`);
  return { match: settled, isMoving: !settled };
}

function gapOf({ scrollGapMin, scrollGapMax }: Step): number {
  const shortest = isNumber(scrollGapMin) ? scrollGapMin : USUAL_GAP_MS;
  const longest = isNumber(scrollGapMax) ? scrollGapMax : shortest;
  return shortest + Math.floor(Math.random() * (longest - shortest + 1));
}

async function act(
  step: Step,
  { window }: Watched,
  { x, y }: Point,
  seen: string,
  run: Run,
): Promise<Outcome> {
  const action = step.appearAct || 'click';
  const place = { absX: x, absY: y };
  const noted = `STEP ${run.step} wait_element 等到${seen}`;
  if (action === 'none') {
    _replayDebugLog(`${noted}，只等不动手`);
    return { result: { status: 'ok', method: 'wait_element_found', ...place } };
  }
  _replayDebugLog(`${noted} → ${action} @ ${Math.round(x)},${Math.round(y)}`);
  await checkPlace(step, window, { x, y });
  const isDone = await physicalClick(x, y, action);
  const method = `wait_element_${action}`;
  return isDone
    ? { result: { status: 'ok', method, ...place, error: null } }
    : { result: { status: 'failed', method, ...place, error: CLICK_REFUSED } };
}

function missed(reason: string, run: Run): Outcome {
  _replayDebugLog(`STEP ${run.step} wait_element 失败：${reason} → 本步失败+整轮停止（坚决不乱来）`);
  const error = `等待元素未出现：${reason}`;
  return { result: { status: 'failed', method: 'wait_element_timeout', error }, isLast: true };
}

function brokenWatch(missing: Missing, run: Run): Outcome {
  const error = BROKEN_WATCH[missing];
  _replayDebugLog(`STEP ${run.step} wait_element 轮询前置缺失：${error}`);
  return { result: { status: 'failed', method: 'wait_element_watch_error', error }, isLast: true };
}

function stillWatching(looks: number, run: Run): Outcome {
  _replayDebugLog(`STEP ${run.step} wait_element 本批没守到(试了${looks}次)，软返回等下一批`);
  return { result: { status: 'ok', method: 'wait_element_watching' }, isLast: true };
}
