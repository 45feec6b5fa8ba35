// Cuts a column of elements apart at the gaps between them, and measures each one.
import type { Color } from './pixels';
import {
  foregroundCounter,
  isForeground,
  normalizeRegion,
  type ProfileRow,
  type Region,
} from './rpa_measure-core';

export const CONST = {
  MIN_RUN: 4,
  MIN_SEG_H: 8,
  MIN_SEG_W: 6,
  GAP_RATIO: 0.35,
};

export type Axis = 'vertical' | 'horizontal';

/** Rows y0 to y1 with content. */
export interface Segment {
  y0: number;
  y1: number;
  h: number;
}

/** The corners lie inside the element; cx and cy are its centre. */
export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
  w: number;
  h: number;
  cx: number;
  cy: number;
}

export interface SplitOptions {
  minRun?: number | null;
  minSegH?: number | null;
  gapRatio?: number | null;
  /** Told what the gaps were judged by. */
  __debug?: { medianH?: number; mergeGap?: number; gaps?: number[] } | null;
}

const segment = (y0: number, y1: number): Segment => ({ y0, y1, h: y1 - y0 + 1 });

/** Of an even number the upper of both middle values. */
export const medianOf = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

export function splitSegments(profile: ProfileRow[], opts: SplitOptions = {}): Segment[] {
  const runs = runsOf(profile, opts.minRun ?? CONST.MIN_RUN).filter(
    ({ h }) => h >= (opts.minSegH ?? CONST.MIN_SEG_H),
  );
  if (runs.length < 2) return runs;
  const medianH = medianOf(runs.map(({ h }) => h));
  const mergeGap = Math.max(2, Math.floor(medianH * (opts.gapRatio ?? CONST.GAP_RATIO)));
  const gaps = runs.slice(1).map(({ y0 }, index) => y0 - runs[index]!.y1 - 1);
  if (opts.__debug) Object.assign(opts.__debug, { medianH, mergeGap, gaps });

  const merged = [runs[0]!];
  gaps.forEach((gap, index) => {
    const next = runs[index + 1]!;
    if (gap <= mergeGap) merged.push(segment(merged.pop()!.y0, next.y1));
    else merged.push(next);
  });
  return merged;
}

function runsOf(profile: ProfileRow[], minRun: number): Segment[] {
  const runs: Segment[] = [];
  let start: number | undefined;
  for (const { y, n } of profile) {
    if (n >= minRun) start ??= y;
    else if (start !== undefined) {
      runs.push(segment(start, y - 1));
      start = undefined;
    }
  }
  if (start !== undefined) runs.push(segment(start, profile.at(-1)!.y));
  return runs;
}

export function measureBoxes(
  raw: Uint8Array,
  W: number,
  H: number,
  bg: Color,
  segments: Segment[],
  region?: Region,
): Box[] {
  const { x0, x1 } = normalizeRegion(W, H, region);
  const countContent = foregroundCounter(raw, W, bg);
  return segments.flatMap(({ y0, y1, h }) => {
    let left = x1 + 1;
    let right = x0 - 1;
    for (let y = y0; y <= y1; y++) {
      const hasContent = (x: number) => isForeground(raw, 3 * (y * W + x), bg);
      const isWider = (from: number, to: number) => countContent({ x0: from, y0: y, x1: to, y1: y }, 1) > 0;
      if (isWider(x0, left - 1)) for (left = x0; !hasContent(left); ) left++;
      if (isWider(right + 1, x1)) for (right = x1; !hasContent(right); ) right--;
    }
    const w = right - left + 1;
    if (w < CONST.MIN_SEG_W) return [];
    return { x0: left, y0, x1: right, y1, w, h, cx: left + Math.floor(w / 2), cy: y0 + Math.floor(h / 2) };
  });
}

/** Mirrors a picture so that its columns become rows. */
export function transpose90(
  raw: Uint8Array,
  W: number,
  H: number,
): { raw: Uint8Array; W: number; H: number } {
  const turned = new Uint8Array(raw.length);
  let to = 0;
  for (let x = 0; x < W; x++) {
    for (let y = 0, from = 3 * x; y < H; y++, from += 3 * W) {
      turned[to++] = raw[from]!;
      turned[to++] = raw[from + 1]!;
      turned[to++] = raw[from + 2]!;
    }
  }
  return { raw: turned, W: H, H: W };
}

/** Nothing stands for the whole picture. Its width and height are those after a transposition. */
export function mapRegionForAxis(
  opts: NonNullable<Region>,
  W: number,
  H: number,
  axis?: Axis | null,
): { x0: number; y0: number; x1: number; y1: number } | null {
  const { x0, y0, x1, y1 } = opts;
  if ([x0, y0, x1, y1].every(corner => corner === undefined || corner === null)) return null;
  return axis === 'horizontal'
    ? { x0: y0 ?? 0, y0: x0 ?? 0, x1: y1 ?? W - 1, y1: x1 ?? H - 1 }
    : { x0: x0 ?? 0, y0: y0 ?? 0, x1: x1 ?? W - 1, y1: y1 ?? H - 1 };
}

export const boxesBackFromTranspose = (boxes: Box[]): Box[] =>
  boxes.map(({ x0, y0, x1, y1, w, h, cx, cy }) => ({
    x0: y0,
    y0: x0,
    x1: y1,
    y1: x1,
    w: h,
    h: w,
    cx: cy,
    cy: cx,
  }));
