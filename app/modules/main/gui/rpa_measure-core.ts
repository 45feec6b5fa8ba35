// Tells what stands on a picture's background: its colour, and which rows have anything on them.
import { bucketOf, type Color, colorAt } from './pixels';

const FG_DIFF = 40;

export const CONST = {
  /** Every region is looked at without its outermost pixels. */
  EDGE_SKIP: 6,
  FG_DIFF,
  BORDER_SCAN: 12,
  BORDER_MAX_W: 0.05,
  BORDER_MIN_LEN: 0.8,
  BG_TOLERANCE: 30,
};

/** Above this area a sixteenth of the pixels tells the background. */
const SAMPLED_AREA = 40_000;

/** Corners in pixels, all of them inside. */
export interface Rectangle {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** A corner that is missing is that of the picture. */
export type Region = { [Corner in keyof Rectangle]?: number | null } | null | undefined;

/** How many pixels with content a row has. */
export interface ProfileRow {
  y: number;
  n: number;
}

export interface SkippedBorders {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export function normalizeRegion(W: number, H: number, region?: Region): Rectangle {
  const { EDGE_SKIP } = CONST;
  return {
    x0: Math.max(0, Math.floor(region?.x0 ?? 0) + EDGE_SKIP),
    y0: Math.max(0, Math.floor(region?.y0 ?? 0) + EDGE_SKIP),
    x1: Math.min(W - 1, Math.floor(region?.x1 ?? W - 1) - EDGE_SKIP),
    y1: Math.min(H - 1, Math.floor(region?.y1 ?? H - 1) - EDGE_SKIP),
  };
}

/** `at` is the first byte of the pixel. */
export const isForeground = (raw: Uint8Array, at: number, bg: Color): boolean =>
  Math.abs(raw[at]! - bg[0]) > FG_DIFF ||
  Math.abs(raw[at + 1]! - bg[1]) > FG_DIFF ||
  Math.abs(raw[at + 2]! - bg[2]) > FG_DIFF;

/** The most frequent of all similar colours, and their share. */
export function findBgColor(
  raw: Uint8Array,
  W: number,
  H: number,
  region?: Region,
): { bg: Color; ratio: number } {
  const { x0, y0, x1, y1 } = normalizeRegion(W, H, region);
  if (x1 < x0 || y1 < y0) return { bg: [0, 0, 0], ratio: 0 };
  const step = (x1 - x0 + 1) * (y1 - y0 + 1) > SAMPLED_AREA ? 4 : 1;
  /** For each kind of colour the number of samples, and the first one. */
  const counts = new Uint32Array(4096);
  const firsts = new Uint32Array(4096);
  let samples = 0;
  for (let y = y0; y <= y1; y += step) {
    for (let x = x0; x <= x1; x += step) {
      const bucket = bucketOf(raw, y * W + x);
      if (counts[bucket] === 0) firsts[bucket] = y * W + x;
      counts[bucket]!++;
      samples++;
    }
  }
  let main = 0;
  counts.forEach((count, bucket) => {
    const lead = count - counts[main]!;
    if (lead > 0 || (lead === 0 && firsts[bucket]! < firsts[main]!)) main = bucket;
  });
  return { bg: colorAt(raw, firsts[main]!), ratio: counts[main]! / samples };
}

export const findBgColorOnly = (raw: Uint8Array, W: number, H: number, region?: Region): Color =>
  findBgColor(raw, W, H, region).bg;

/** Whoever only asks which rows have content says how much is enough: no row counts further. */
export function rowProfile(
  raw: Uint8Array,
  W: number,
  H: number,
  bg: Color,
  region?: Region,
  enough?: number,
): ProfileRow[] {
  const { x0, y0, x1, y1 } = normalizeRegion(W, H, region);
  const countContent = foregroundCounter(raw, W, bg);
  const profile: ProfileRow[] = [];
  for (let y = y0; y <= y1; y++) {
    profile.push({ y, n: countContent({ x0, y0: y, x1, y1: y }, enough) });
  }
  return profile;
}

/** Answers a function that counts the pixels with content in a rectangle, no further than asked. */
export function foregroundCounter(raw: Uint8Array, W: number, bg: Color) {
  // Most of a screen is exactly of the background's colour: three words tell it of four pixels at once.
  const words = wordsOf(raw);
  const [first, second, third] = wordsOf(Uint8Array.of(...bg, ...bg, ...bg, ...bg));
  const areFourBlank = (pixel: number) => {
    const word = (pixel / 4) * 3;
    return words[word] === first && words[word + 1] === second && words[word + 2] === third;
  };
  return ({ x0, y0, x1, y1 }: Rectangle, enough = Infinity): number => {
    let count = 0;
    for (let y = y0; y <= y1; y++) {
      const last = y * W + x1;
      for (let pixel = y * W + x0; pixel <= last && count < enough; pixel++) {
        if (pixel % 4 === 0 && areFourBlank(pixel)) pixel += 3;
        else if (isForeground(raw, 3 * pixel, bg)) count++;
      }
    }
    return count;
  };
}

/** None when they don't lie where the processor reads words. */
const wordsOf = ({ buffer, byteOffset, length }: Uint8Array) =>
  byteOffset % 4 === 0 ? new Int32Array(buffer, byteOffset, length >> 2) : new Int32Array(0);

/** Moves a region past window borders, separators and scroll bars along its sides: they would join all rows into one. */
export function autoSkipBorders(
  raw: Uint8Array,
  W: number,
  H: number,
  bg: Color,
  region?: Region,
): Rectangle & { skipped: SkippedBorders } {
  let { x0, y0, x1, y1 } = normalizeRegion(W, H, region);
  const skipped = { left: 0, top: 0, right: 0, bottom: 0 };
  const width = x1 - x0 + 1;
  const height = y1 - y0 + 1;
  if (width < 2 || height < 2) return { x0, y0, x1, y1, skipped };

  const countContent = foregroundCounter(raw, W, bg);
  const mostOf = (size: number) =>
    Math.min(CONST.BORDER_SCAN, Math.max(2, Math.floor(CONST.BORDER_MAX_W * size)));
  const isSolid = (count: number, length: number) => count / length >= CONST.BORDER_MIN_LEN;
  const isColumn = (x: number) => isSolid(countContent({ x0: x, y0, x1: x, y1 }), height);
  while (skipped.left < mostOf(width) && x0 <= x1 && isColumn(x0)) {
    x0++;
    skipped.left++;
  }
  while (skipped.right < mostOf(width) && x1 >= x0 && isColumn(x1)) {
    x1--;
    skipped.right++;
  }
  const isRow = (y: number) => isSolid(countContent({ x0, y0: y, x1, y1: y }), x1 - x0 + 1);
  while (skipped.top < mostOf(height) && y0 <= y1 && isRow(y0)) {
    y0++;
    skipped.top++;
  }
  while (skipped.bottom < mostOf(height) && y1 >= y0 && isRow(y1)) {
    y1--;
    skipped.bottom++;
  }
  return { x0, y0, x1, y1, skipped };
}
