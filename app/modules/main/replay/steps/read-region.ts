// The steps that read a part of the screen: as text, as a picture or both. The part is an anchor itself, lies beside
// one, or is where it was recorded. One beside an anchor is read nowhere else, since it could be anything there.

import { messageOf } from '../../../../common/error-text';
import type { WindowRect } from '../../../../common/recorded-script';
import { sortDialogLines } from '../../gui/ocr_dialog_sort';
import {
  _anchorScaleOf,
  _getAnchorBase64,
  type AnchorMatch,
  anchorMatch,
  type Point,
  trayAnchorMatch,
  whyNotFound,
} from '../anchor';
import { _captureRegion } from '../capture';
import { checkPlace } from '../reach';
import type { Outcome, Picture, Run, Step, StepKindHandler, TextEntry } from '../records';
import { _replayDebugLog, isNumber, isPositive } from '../shared';
import { type FoundWindow, findWindow } from '../window';
import { asPicture, readPicture } from './picture';
import { logMatch, pointInWindow, searchDownwards, wholeWindow } from './places';

/** For an anchor that is the region itself; a match has at least 0.7. */
const OWN_THRESHOLD = 0.5;
const BESIDE_THRESHOLD = 0.8;
const USUAL_SIZE = { width: 60, height: 30 };

/** The region's upper left corner, and the road on which it was found or lost. */
interface Located {
  corner: Point | null;
  road: string;
}

/** What was read, as far as it went. */
interface Reading {
  text: string | null;
  error: string | null;
  picture?: Picture;
  chat?: Required<Pick<TextEntry, 'dialog' | 'looksLikeDialog'>>;
}

export const readRegion: StepKindHandler = async (step, run) => {
  const { corner, road } = await locate(step, run);
  const reading: Reading = corner ? await read(step, corner, run) : { text: null, error: notLocated(step) };
  const { text, error, picture, chat } = reading;
  log(step, run, road, reading);
  const result = { text, method: `${step.action}_${road}`, error } as const;
  const outcome: Outcome = { result: { status: error === null ? 'ok' : 'failed', ...result } };
  // Who asks a chat window again and again wants to hear only of what is new.
  if (text || picture) outcome.text = { text: text ?? '', ...chat, ...picture };
  return outcome;
};

const isBesideAnchor = ({ regionOffX, regionOffY }: Step) => regionOffX != null && regionOffY != null;

function notLocated(step: Step): string {
  if (isBesideAnchor(step)) {
    return `${whyNotFound() ?? '锚点图找不到（小搜索区→全窗→滚动寻找全MISS）'}，坚决不识别`;
  }
  return `${step.action === 'image' ? '图片' : ''}区域定位失败（无锚点图且无录制坐标）`;
}

async function locate(step: Step, run: Run): Promise<Located> {
  const window = step.tray ? null : await findWindow(step);
  const png = step.anchor?.searchRegion ? await _getAnchorBase64(step) : null;
  const found = png ? await locateByAnchor(step, png, window, run) : null;
  if (found) return found;
  if (isBesideAnchor(step)) return { corner: null, road: 'anchor_not_found' };
  const point = recordedPoint(step, window);
  if (!point) return { corner: null, road: 'none' };
  if (!step.tray) await checkPlace(step, window, point);
  const { width, height } = anchorSize(step);
  return { corner: { x: point.x - width / 2, y: point.y - height / 2 }, road: point.road };
}

/** Unlike a click this takes the first hit while scrolling, and the best of several places that look alike. */
async function locateByAnchor(
  step: Step,
  png: string,
  window: FoundWindow | null,
  run: Run,
): Promise<Located | null> {
  const isBeside = isBesideAnchor(step);
  const region = step.anchor!.searchRegion!;
  const scale = _anchorScaleOf(step);
  const threshold = isBeside ? step.anchor!.threshold || BESIDE_THRESHOLD : OWN_THRESHOLD;
  const [offX, offY] = isBeside ? [step.regionOffX!, step.regionOffY!] : [0, 0];
  const at = (match: AnchorMatch | null, road: string, { left, top } = { left: 0, top: 0 }) =>
    match && match.score >= threshold
      ? { corner: { x: left + match.x + offX, y: top + match.y + offY }, road }
      : null;

  if (step.tray) {
    return at(await trayAnchorMatch(png, region, scale), isBeside ? 'tray_anchor_off' : 'tray_anchor');
  }
  if (!window) return null;
  if (!isBeside) return at(await anchorMatch(window, png, region, scale), 'anchor_match', window);
  const whole = wholeWindow(window);
  const nearby = at(await anchorMatch(window, png, region, scale), 'anchor_off', window);
  const inWindow = nearby ?? at(await anchorMatch(window, png, whole, scale), 'anchor_off', window);
  if (inWindow) return inWindow;
  const { found } = await searchDownwards(step, window, run, async pass => {
    const match = await anchorMatch(window, png, whole, scale);
    if (match) logMatch(`${run.step}(ocr/scroll#${pass})`, match, threshold);
    return at(match, 'anchor_off_scroll', window);
  });
  return found;
}

/** The region's middle. */
function recordedPoint(step: Step, window: WindowRect | null) {
  const { absX, absY } = step;
  const recorded = isNumber(absX) && isNumber(absY) ? { x: absX, y: absY, road: 'abs_fallback' } : null;
  return pointInWindow(step, window) ?? recorded;
}

const anchorSize = ({ anchor }: Step) => ({
  width: anchor?.width || USUAL_SIZE.width,
  height: anchor?.height || USUAL_SIZE.height,
});

function regionSize(step: Step) {
  const { width, height } = anchorSize(step);
  if (!isBesideAnchor(step)) return { width, height };
  const { regionW, regionH } = step;
  return { width: isPositive(regionW) ? regionW : width, height: isPositive(regionH) ? regionH : height };
}

async function read(step: Step, { x, y }: Point, run: Run): Promise<Reading> {
  const { width, height } = regionSize(step);
  const reading: Reading = { text: null, error: null };
  try {
    const png = await _captureRegion(x, y, width, height);
    if (step.action === 'image' || step.sendImage === true) reading.picture = await keep(png, run);
    if (step.action === 'image') return reading;

    run.showLife();
    const answer = await readPicture(png, `vqr-ocr-${Date.now()}-${run.step}.png`);
    if (!answer.success) return { ...reading, error: answer.error };
    reading.text = answer.text;
    const sorted = step.dialogSort === true ? sortDialogLines(answer.words, width) : null;
    if (sorted) reading.chat = { dialog: sorted.dialogText, looksLikeDialog: sorted.looksLikeDialog };
    return reading;
  } catch (error) {
    return { ...reading, error: messageOf(error) };
  }
}

async function keep(png: Buffer, run: Run): Promise<Picture | undefined> {
  try {
    return await asPicture(png);
  } catch (error) {
    _replayDebugLog(`STEP ${run.step} 留图失败(不阻断): ${messageOf(error)}`);
    return undefined;
  }
}

function log({ action }: Step, run: Run, road: string, { text, error, picture, chat }: Reading): void {
  if (error !== null) {
    _replayDebugLog(`STEP ${run.step} ${action} 失败: ${error}`);
    return;
  }
  const sorted = chat ? ` 分拣[${chat.looksLikeDialog ? '像对话' : '不像对话'}]` : '';
  const kept = picture ? ` 留图[${Math.round(picture.imageBase64.length / 1024)}KB]` : '';
  _replayDebugLog(
    `STEP ${run.step} ${action} method=${road} 识别[${(text ?? '').slice(0, 60)}]${sorted}${kept}`,
  );
}
