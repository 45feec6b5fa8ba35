// Which pixels of an anchor image say what it shows, and which are only its background.
import { bucketOf, type Color, colorAt, distance, type Picture } from './pixels';

const CORNER_DIFF = 30;
/** An anchor pixel is foreground when a channel differs from the background by more than this. */
const FG_DIFF = 48;
const MAX_FG = 2000;
const PROBE_COUNT = 20;

/** All are pixels of the anchor. */
export interface Pattern {
  /** What must be found again, in ascending order. */
  scored: number[];
  /** A few of these: where they fail, the others need no look. */
  probes: number[];
  /** What doesn't stand out; none where the background is scored, too. */
  background: number[];
  /** So little stands out from the background that every pixel is scored. */
  isPlain: boolean;
}

export function patternOf(anchor: Picture): Pattern {
  const area = anchor.width * anchor.height;
  const bgColor = _bgColorOf(anchor);
  const all = Array.from({ length: area }, (_, pixel) => pixel);
  const standsOut = (pixel: number) => distance(anchor.raw, pixel, bgColor) > FG_DIFF;
  const foreground = _extractForeground(anchor, all.filter(standsOut));
  const isPlain = foreground.length < Math.max(16, Math.floor(0.01 * area));
  const scored = isPlain ? all : _subsample(foreground, MAX_FG);
  const background = isPlain ? [] : all.filter(pixel => !standsOut(pixel));
  return { scored, probes: sampleOf(scored), background, isPlain };
}

/** The colour of the corner that most corners resemble. */
function _bgColorOf({ raw, width, height }: Picture): Color {
  const last = width * height - 1;
  const corners = [0, width - 1, last - width + 1, last];
  const votes = corners.map(corner => {
    const color = colorAt(raw, corner);
    return corners.filter(other => distance(raw, other, color) <= CORNER_DIFF).length;
  });
  return colorAt(raw, corners[votes.indexOf(Math.max(...votes))]!);
}

/** Leaves out a frame of one colour, such as a focus outline: it changes with the state of the window. */
function _extractForeground({ raw, width, height }: Picture, foreground: number[]): number[] {
  if (foreground.length < 32 || width < 8 || height < 8) return foreground;
  const isWithin = (margin: number) => (pixel: number) => {
    const x = pixel % width;
    const y = Math.floor(pixel / width);
    return x >= margin && y >= margin && x < width - margin && y < height - margin;
  };
  const isOffEdge = isWithin(1);
  const frame = foreground.filter(pixel => !isOffEdge(pixel));
  if (frame.length < 8 || countOfMainBucket(raw, frame) / frame.length < 0.85) return foreground;
  const inner = foreground.filter(isWithin(2));
  return inner.length >= Math.max(16, Math.floor(0.2 * foreground.length)) ? inner : foreground;
}

function countOfMainBucket(raw: Uint8Array, pixels: number[]): number {
  const counts = new Map<number, number>();
  for (const pixel of pixels) {
    const bucket = bucketOf(raw, pixel);
    counts.set(bucket, (counts.get(bucket) ?? 0) + 1);
  }
  return Math.max(...counts.values());
}

function _subsample(list: number[], count: number): number[] {
  if (list.length <= count) return list;
  return Array.from({ length: count }, (_, index) => list[Math.floor((index * list.length) / count)]!);
}

export const sampleOf = (pixels: number[]): number[] => _subsample(pixels, PROBE_COUNT);
