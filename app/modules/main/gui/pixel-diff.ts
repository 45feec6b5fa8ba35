// Whether an action on the desktop took effect: the screen around it is compared before and after, so that the model
// needs no picture of its own to find out.
import { type Rectangle, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { endIfCancelled } from '../../../common/heartbeat';
import { sleep } from '../../../common/sleep';
import type { ToolContext } from '../../../common/tool-types';
import { cutOut, takeDisplay } from './display-picture';

export type Frame =
  /** Four bytes a pixel: blue, green, red, alpha. */
  { ok: true; buf: Buffer; w: number; h: number } | { ok: false; reason: string };

export interface PixelVerification<Result = unknown> {
  /** Null when nobody can tell. */
  verified: boolean | null;
  method: 'pixel-diff';
  /** The share of changed pixels; null when nothing was compared. */
  ratio: number | null;
  before_ok: boolean;
  after_ok: boolean;
  reason: string;
  actionResult: Result | undefined;
}

export interface PixelCheck<Result> {
  /** In physical pixels of the virtual desktop; without one the whole primary display. */
  region?: Rectangle | undefined;
  action?: (() => Promise<Result>) | undefined;
  /** Who cancels while the screen is still looked at wants no action any more. */
  ctx?: Partial<ToolContext> | undefined;
  settleMs?: number;
  maxSettleTries?: number;
  diffRatio?: number;
  lowFloor?: number;
}

/** The side of the square that is compared around a click. */
export const DEFAULT_REGION_SIZE = 320;
/** From this share of changed pixels on, something happened. */
export const DEFAULT_DIFF_RATIO = 0.006;
/** Below this one, nothing did. */
const DEFAULT_LOW_FLOOR = 0.0015;
/** Two pictures in a row that differ by less show a screen at rest. */
export const STABLE_RATIO = 0.002;

const BRIGHTNESS_STEP = 24;
const COMPARED_PIXELS = 20_000;
const BLANK_TEST_PIXELS = 100;
const BLANK = 'blank-frame';

const unusable = (reason: string): Frame => ({ ok: false, reason });

export async function grabRegion(region?: Rectangle): Promise<Frame> {
  try {
    // Before Electron is ready, the displays can't be asked for.
    if (!attempt(() => screen.getPrimaryDisplay())) return unusable('screen-not-ready');
    const { picture, place } = await takeDisplay(region);
    if (!picture) return unusable('no-source');
    if (picture.isEmpty()) return unusable('empty-thumbnail');
    const part = cutOut(picture, place, region);
    const buf = part.toBitmap();
    if (buf.length < 16) return unusable('empty-bitmap');
    const blue = samplesOfBlue(buf);
    const [first = 0] = blue;
    // Compared with a blank picture, every later one would seem unchanged. A white page still has its window around it.
    if ((first < 3 || first > 252) && blue.every(value => value === first)) {
      return unusable(`${BLANK}(avg=${first})`);
    }
    const { width: w, height: h } = part.getSize();
    return { ok: true, buf, w, h };
  } catch (error) {
    return unusable(`exception:${messageOf(error).slice(0, 50)}`);
  }
}

const strideFor = (pixels: number, wanted: number) => Math.max(1, Math.floor(pixels / wanted));

function samplesOfBlue(buf: Buffer): number[] {
  const pixels = Math.floor(buf.length / 4);
  const stride = strideFor(pixels, BLANK_TEST_PIXELS);
  return Array.from({ length: Math.ceil(pixels / stride) }, (_, index) => buf[index * stride * 4]!);
}

/** The share of pixels whose brightness changed, from 0 to 1. */
export function diffRatio(a?: Buffer | null, b?: Buffer | null): number {
  const pixels = Math.floor(Math.min(a?.length ?? 0, b?.length ?? 0) / 4);
  if (!a || !b || pixels === 0) return 1;
  const stride = strideFor(pixels, COMPARED_PIXELS);
  const brightness = (buf: Buffer, at: number) => (buf[at]! + 2 * buf[at + 1]! + buf[at + 2]!) >> 2;
  let changed = 0;
  for (let at = 0; at < pixels * 4; at += stride * 4) {
    if (Math.abs(brightness(a, at) - brightness(b, at)) > BRIGHTNESS_STEP) changed += 1;
  }
  return changed / Math.ceil(pixels / stride);
}

const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback);

/** Runs the action between two looks at the region. What the action throws passes through. */
export async function withPixelVerify<Result>(opts: PixelCheck<Result>): Promise<PixelVerification<Result>> {
  const before = await grabRegion(opts.region);
  endIfCancelled(opts.ctx);
  const actionResult = await opts.action?.();
  const result = { method: 'pixel-diff', before_ok: before.ok, actionResult } as const;
  const undecided = { ...result, verified: null, ratio: null, after_ok: false };
  if (!before.ok) return { ...undecided, reason: `before-grab-failed:${before.reason}` };

  const tries = numberOr(opts.maxSettleTries, 3);
  const { frame: after, isSettled } = await settledFrame(opts.region, numberOr(opts.settleMs, 180), tries);
  if (!after.ok) return { ...undecided, reason: missingAfter(after.reason) };

  const share = diffRatio(before.buf, after.buf);
  const { verified, reason } = judge(
    share,
    numberOr(opts.diffRatio, DEFAULT_DIFF_RATIO),
    numberOr(opts.lowFloor, DEFAULT_LOW_FLOOR),
  );
  const unrest = isSettled ? '' : ` · 未能等到画面稳定（已连拍 ${tries} 次）`;
  return {
    ...result,
    verified,
    ratio: Math.round(share * 10_000) / 10_000,
    after_ok: true,
    reason: reason + unrest,
  };
}

/** The first picture of a screen at rest, else the latest usable one. */
async function settledFrame(region: Rectangle | undefined, settleMs: number, tries: number) {
  const next = async () => {
    await sleep(settleMs);
    return grabRegion(region);
  };
  let frame = await next();
  for (let done = 0; done < tries; done++) {
    const later = await next();
    if (!later.ok) continue;
    const isSettled = frame.ok && diffRatio(frame.buf, later.buf) < STABLE_RATIO;
    frame = later;
    if (isSettled) return { frame, isSettled };
  }
  return { frame, isSettled: false };
}

const missingAfter = (reason: string) =>
  reason.startsWith(BLANK)
    ? '操作后目标区域变成空白（窗口可能已关闭）—— 这通常说明操作生效了（如点"保存"后对话框关闭）'
    : `after-grab-failed:${reason}`;

const percent = (share: number) => (share * 100).toFixed(2);

function judge(share: number, threshold: number, floor: number) {
  const [s, t, f] = [share, threshold, floor].map(percent);
  if (share >= threshold) return { verified: true, reason: `画面已变化（${s}% 像素不同，判定阈值 ${t}%）` };
  if (share < floor) return { verified: false, reason: `画面几乎无变化（仅 ${s}%，低于最低阈值 ${f}%）` };
  return { verified: null, reason: `画面变化幅度小（${s}%，介于 ${f}%~${t}% 之间），无法确定是否生效` };
}

/** What the model learns: whether it goes on, looks at its coordinates or checks by itself. */
export function buildHint(
  { verified, ratio, reason }: Pick<PixelVerification, 'verified' | 'ratio' | 'reason'>,
  actionName = '操作',
): string {
  const share = percent(ratio ?? 0);
  if (verified === true) {
    return `【已确认】${actionName}生效了 —— 目标区域画面确实发生变化（${share}% 像素不同）。**不要再截图验证**，直接进行下一步。`;
  }
  if (verified === false) {
    return `【无变化】${actionName}执行了，但目标区域画面**几乎没有变化**（仅 ${share}%）。可能原因：① **点偏了/没点中可点元素**（最可能）② 目标窗口被遮挡或已不在了。**先核对坐标对不对**，别盲目重试同一位置；必要时用 rpa_uia 拿准确控件坐标。`;
  }
  if (ratio && ratio > 0) {
    return `【变化很小，无法确定】${actionName}已执行，画面变化仅 ${share}%。**这不代表失败** —— 很多操作天生不改画面（聚焦已聚焦的输入框、全选文字、快捷键触发后由后续步骤体现效果）。**不要重试本操作**；按任务逻辑判断下一步该做什么，确实不确定再截图一小块核对。`;
  }
  return `【无法确认】${actionName}已执行，但截图对比不可用（${reason || '未知'}）。**这不代表操作失败**。如果目标窗口已经关闭或切换（如点了"保存"后对话框消失），那是正常结果；其他情况可截图一小块核对。`;
}

/** The receipt that an action tool puts on top of its result. */
export const receiptOf = (verification: PixelVerification, actionName: string) => ({
  effect_verified: verification.verified,
  effect_method: verification.method,
  effect_ratio: verification.ratio,
  effect_reason: verification.reason,
  hint: buildHint(verification, actionName),
});
