// Pictures as the pixel searches take them, and how their pixels are compared.

/** Rows of red, green and blue bytes with nothing between them. Its pixels are numbered row by row. */
export interface Picture {
  raw: Uint8Array;
  width: number;
  height: number;
}

export type Color = readonly [red: number, green: number, blue: number];

export const colorAt = (raw: Uint8Array, pixel: number): Color => [
  raw[pixel * 3]!,
  raw[pixel * 3 + 1]!,
  raw[pixel * 3 + 2]!,
];

/** How far a pixel is from a colour in the channel that differs most. */
export const distance = (raw: Uint8Array, pixel: number, color: Color): number =>
  Math.max(
    Math.abs(raw[pixel * 3]! - color[0]),
    Math.abs(raw[pixel * 3 + 1]! - color[1]),
    Math.abs(raw[pixel * 3 + 2]! - color[2]),
  );

/** Similar colours share a number below 4096. */
export const bucketOf = (raw: Uint8Array, pixel: number): number =>
  ((raw[pixel * 3]! >> 4) << 8) | ((raw[pixel * 3 + 1]! >> 4) << 4) | (raw[pixel * 3 + 2]! >> 4);

/** Colours that are looked for around any place of a picture. */
export interface Comparison {
  /** Bytes from the place to the one compared with the colour. */
  offsets: Int32Array;
  /** Three bytes each. */
  colors: Uint8Array;
}

/** Looks for pixels of one picture in another, in the colour that they have or in the one given. */
export function comparisonOf(from: Picture, pixels: number[], { width }: Picture, color?: Color): Comparison {
  const offsets = Int32Array.from(
    pixels,
    pixel => 3 * (Math.floor(pixel / from.width) * width + (pixel % from.width)),
  );
  const colors = new Uint8Array(3 * pixels.length);
  pixels.forEach((pixel, index) => {
    colors.set(color ?? colorAt(from.raw, pixel), 3 * index);
  });
  return { offsets, colors };
}

/** How many colours are missing at a place; beyond the limit it may be any higher number. */
export function countMisses(
  { offsets, colors }: Comparison,
  raw: Uint8Array,
  place: number,
  tolerance: number,
  limit = offsets.length,
): number {
  // The largest difference that is none. A sum below zero tells of a larger one: branches would cost more than all else.
  const reach = Math.ceil(tolerance) - 1;
  const first = 3 * place;
  let misses = 0;
  for (let index = 0, color = 0; index < offsets.length && misses <= limit; index++, color += 3) {
    const at = first + offsets[index]!;
    const red = raw[at]! - colors[color]!;
    const green = raw[at + 1]! - colors[color + 1]!;
    const blue = raw[at + 2]! - colors[color + 2]!;
    const room =
      (reach + red) | (reach - red) | (reach + green) | (reach - green) | (reach + blue) | (reach - blue);
    misses += room >>> 31;
  }
  return misses;
}
