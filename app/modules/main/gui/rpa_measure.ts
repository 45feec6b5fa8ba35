// Measures elements that are arranged in a column or a row, such as list items or tabs, by the gaps between them.
import type { Color } from './pixels';
import {
  autoSkipBorders,
  CONST as CORE,
  findBgColor,
  findBgColorOnly,
  type Region,
  rowProfile,
  type SkippedBorders,
} from './rpa_measure-core';
import {
  badInput,
  bgNotUniform,
  heightOutlier,
  type MeasureDiagnosis,
  noElements,
  regionTooLarge,
} from './rpa_measure-diagnosis';
import {
  type Axis,
  type Box,
  boxesBackFromTranspose,
  CONST as GEOMETRY,
  mapRegionForAxis,
  measureBoxes,
  medianOf,
  type SplitOptions,
  splitSegments,
  transpose90,
} from './rpa_measure-geometry';

export {
  findBgColor,
  findBgColorOnly,
  mapRegionForAxis,
  measureBoxes,
  rowProfile,
  splitSegments,
  transpose90,
};

export const CONST = { TOO_BIG_RATIO: 0.9, OUTLIER_H_RATIO: 5, MIN_BG_RATIO: 0.15, ...CORE, ...GEOMETRY };

const MAX_COUNT = 60;

export type MeasureOptions = NonNullable<Region> &
  SplitOptions & {
    axis?: Axis | null;
    bgColor?: readonly number[] | null;
    autoSkipBorder?: boolean | null;
    maxCount?: number | null;
  };

export interface MeasureResult {
  bg: Color;
  /** The background's share of the region. */
  bgRatio: number;
  /** False when whatever was found would be wrong; true when there is nothing to find. */
  reliable: boolean;
  count: number;
  boxes: Box[];
  skippedBorders?: SkippedBorders | null;
  /** Why there are no boxes. */
  diagnosis?: MeasureDiagnosis;
}

export function measureElements(
  raw: Uint8Array | null | undefined,
  W: number,
  H: number,
  opts: MeasureOptions = {},
): MeasureResult {
  if (!raw || !W || !H || raw.length < W * H * 3) {
    return { bg: [0, 0, 0], bgRatio: 0, reliable: false, count: 0, boxes: [], diagnosis: badInput() };
  }
  const isHorizontal = opts.axis === 'horizontal';
  const frame = isHorizontal ? transpose90(raw, W, H) : { raw, W, H };
  let region = mapRegionForAxis(opts, frame.W, frame.H, opts.axis);
  const { bg, ratio: bgRatio } = givenColor(opts) ?? findBgColor(frame.raw, frame.W, frame.H, region);

  let skippedBorders: SkippedBorders | null = null;
  if (opts.autoSkipBorder !== false) {
    const { skipped, ...inside } = autoSkipBorders(frame.raw, frame.W, frame.H, bg, region);
    if (Object.values(skipped).some(count => count > 0)) {
      skippedBorders = skipped;
      region = inside;
    }
  }
  const none = (reliable: boolean, diagnosis: MeasureDiagnosis): MeasureResult => ({
    bg,
    bgRatio,
    reliable,
    count: 0,
    boxes: [],
    skippedBorders,
    diagnosis,
  });
  if (bgRatio < CONST.MIN_BG_RATIO) return none(false, bgNotUniform(bgRatio, CONST.MIN_BG_RATIO));

  const profile = rowProfile(frame.raw, frame.W, frame.H, bg, region, opts.minRun ?? CONST.MIN_RUN);
  const segments = splitSegments(profile, opts);
  const found = measureBoxes(frame.raw, frame.W, frame.H, bg, segments, region);
  const regionH = region ? region.y1 - region.y0 + 1 : frame.H;
  const regionW = region ? region.x1 - region.x0 + 1 : frame.W;

  const swallowing = found.find(({ h }) => h > CONST.TOO_BIG_RATIO * regionH);
  if (swallowing) return none(false, regionTooLarge(swallowing.h, regionH, skippedBorders !== null));
  const medianH = found.length >= 3 ? medianOf(found.map(({ h }) => h)) : 0;
  const outlier =
    medianH >= CONST.MIN_SEG_H ? found.find(({ h }) => h > CONST.OUTLIER_H_RATIO * medianH) : undefined;
  if (outlier) return none(false, heightOutlier(outlier.h, medianH, found.length));
  if (found.length === 0) return none(true, noElements(regionW, regionH));

  const boxes = (isHorizontal ? boxesBackFromTranspose(found) : found).slice(
    0,
    Math.max(0, opts.maxCount ?? MAX_COUNT),
  );
  return {
    bg,
    bgRatio,
    reliable: true,
    count: boxes.length,
    boxes,
    ...(skippedBorders && { skippedBorders }),
  };
}

/** The caller's own background colour, which needs no share to be believed. */
const givenColor = ({ bgColor }: MeasureOptions) =>
  Array.isArray(bgColor) && bgColor.length === 3 ? { bg: bgColor as unknown as Color, ratio: 1 } : undefined;
