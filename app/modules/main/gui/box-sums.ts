// Counts marked pixels in any rectangle of a picture with four look-ups.
import type { Picture } from './pixels';

/** At each corner between pixels: how many marked ones lie left of and above it. */
export interface BoxSums {
  sums: Int32Array;
  stride: number;
}

/** `marksAt` answers the marks of 32 pixels of a row. */
export function boxSums({ width, height }: Picture, marksAt: (x: number, y: number) => number): BoxSums {
  const stride = width + 1;
  const sums = new Int32Array(stride * (height + 1));
  let corner = stride;
  for (let y = 0; y < height; y++) {
    let inRow = 0;
    corner++;
    for (let x = 0; x < width; x += 32) {
      let marks = marksAt(x, y);
      for (const end = corner + Math.min(32, width - x); corner < end; corner++) {
        inRow += marks & 1;
        marks >>>= 1;
        sums[corner] = sums[corner - stride]! + inRow;
      }
    }
  }
  return { sums, stride };
}

export function countIn(
  { sums, stride }: BoxSums,
  x: number,
  y: number,
  width: number,
  height: number,
): number {
  const top = y * stride + x;
  const bottom = top + height * stride;
  return sums[bottom + width]! - sums[bottom]! - sums[top + width]! + sums[top]!;
}
