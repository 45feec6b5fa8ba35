// Marks where a picture has colours that a search cares about, one bit a pixel, for four kinds of colours at once.
// What is then asked of a place is asked of 32 places beside each other at the price of one.
import type { Color, Picture } from './pixels';

/** Bounds of each channel; they themselves lie outside. */
export interface ColorRange {
  above: number[];
  below: number[];
}

/** Holds whatever matches one of the colours, and perhaps some more. */
export function rangeOf(colors: Color[], tolerance: number): ColorRange {
  const above = [255, 255, 255];
  const below = [0, 0, 0];
  for (const color of colors) {
    color.forEach((value, channel) => {
      above[channel] = Math.min(above[channel]!, value - tolerance);
      below[channel] = Math.max(below[channel]!, value + tolerance);
    });
  }
  return { above, below };
}

export interface ColorMarks {
  /** Rows of words, the first of 32 pixels in the lowest bit. Each row has a word to spare, and so has each kind. */
  words: Int32Array;
  rowWords: number;
  kindWords: number;
  /** The marks of the pixels from x on; x is a multiple of 32. */
  wordAt(x: number, y: number, kind: number): number;
}

export function markColors({ raw, width, height }: Picture, kinds: ColorRange[]): ColorMarks {
  const rowWords = Math.ceil(width / 32) + 1;
  const kindWords = rowWords * height + 1;
  const words = new Int32Array(4 * kindWords);
  const bytes = new Uint8Array(words.buffer);
  const reds = kindsOfValues(kinds, 0);
  const greens = kindsOfValues(kinds, 1);
  const blues = kindsOfValues(kinds, 2);
  let at = 0;
  for (let y = 0; y < height; y++) {
    let target = 4 * y * rowWords;
    for (let x = 0; x < width; x += 8, target++) {
      const count = Math.min(8, width - x);
      let found = 0;
      for (let bit = 0; bit < count; bit++, at += 3) {
        found |= (reds[raw[at]!]! & greens[raw[at + 1]!]! & blues[raw[at + 2]!]!) << bit;
      }
      bytes[target] = found;
      bytes[target + 4 * kindWords] = found >>> 8;
      bytes[target + 8 * kindWords] = found >>> 16;
      bytes[target + 12 * kindWords] = found >>> 24;
    }
  }
  const wordAt = (x: number, y: number, kind: number) => words[kind * kindWords + y * rowWords + (x >> 5)]!;
  return { words, rowWords, kindWords, wordAt };
}

/** For each value of a channel the kinds that have it, eight bits apart: the marks of eight pixels fit between them. */
function kindsOfValues(kinds: ColorRange[], channel: number): Int32Array {
  const table = new Int32Array(256);
  kinds.forEach(({ above, below }, kind) => {
    for (let value = 0; value < 256; value++) {
      if (value > above[channel]! && value < below[channel]!) table[value]! |= 1 << (8 * kind);
    }
  });
  return table;
}

/** Which marks to look at, seen from a place. */
export interface Stencil {
  offsets: Int32Array;
  shifts: Int32Array;
}

export function stencilOf(
  { rowWords, kindWords }: ColorMarks,
  { width }: Picture,
  pixels: number[],
  kindOf: (pixel: number) => number,
): Stencil {
  const offsets = pixels.map(
    pixel => kindOf(pixel) * kindWords + Math.floor(pixel / width) * rowWords + ((pixel % width) >> 5),
  );
  const shifts = pixels.map(pixel => (pixel % width) & 31);
  return { offsets: Int32Array.from(offsets), shifts: Int32Array.from(shifts) };
}

/**
 * Answers a bit for each of the 32 places from x on, which is a multiple of 32: set where at least so many marks of the
 * stencil are, which has up to 20. All places count at once; each digit of their sums has a word of its own. The sums
 * start so that the mark needed last takes them to 32, for which there is no digit any more.
 */
export function whereMarked(
  { words, rowWords }: ColorMarks,
  x: number,
  y: number,
  { offsets, shifts }: Stencil,
  needed: number,
): number {
  const from = y * rowWords + (x >> 5);
  const start = 32 - needed;
  let ones = -(start & 1);
  let twos = -((start >> 1) & 1);
  let fours = -((start >> 2) & 1);
  let eights = -((start >> 3) & 1);
  let sixteens = -((start >> 4) & 1);
  let seen = 0;
  let reached = 0;
  for (let index = 0; index < offsets.length; index++) {
    const word = from + offsets[index]!;
    const shift = shifts[index]!;
    const marks = (words[word]! >>> shift) | ((words[word + 1]! << 1) << (31 - shift));
    seen |= marks;
    if (seen === 0 && index >= offsets.length - needed) return 0;
    const two = ones & marks;
    const four = twos & two;
    const eight = fours & four;
    const sixteen = eights & eight;
    reached |= sixteens & sixteen;
    ones ^= marks;
    twos ^= two;
    fours ^= four;
    eights ^= eight;
    sixteens ^= sixteen;
  }
  return reached;
}
