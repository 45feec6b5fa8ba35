// Pictures of parts of the screen that a helper program takes by their place, whatever displays there are.
import { type NativeImage, nativeImage } from 'electron';
import type { Matrix3x3 } from 'sharp';
import { outputOf, spawnCapture } from './native-host';
import type { Rectangle } from './rectangle';

const HELPER_MS = 15_000;
const LEAST_BYTES = 50;

/** Electron's pictures put blue first. */
export const RED_AND_BLUE_SWAPPED: Matrix3x3 = [
  [0, 0, 1],
  [0, 1, 0],
  [1, 0, 0],
];

/** The base64 text of a PNG picture, or null. */
export async function captureSpawn(left: number, top: number, width: number, height: number) {
  const { code, output } = await outputOf(spawnCapture({ left, top, width, height }), HELPER_MS);
  const picture = output.trim();
  return code === 0 && isPng(picture) ? picture : null;
}

/** The helper may have printed a warning instead. */
function isPng(text: string): boolean {
  const bytes = Buffer.from(text, 'base64');
  return bytes.length > LEAST_BYTES && bytes.readUInt16BE() === 0x8950;
}

/** The same as one of Electron's. */
export async function pictureOf({ x, y, width, height }: Rectangle): Promise<NativeImage | undefined> {
  const png = await captureSpawn(x, y, width, height);
  if (!png) return undefined;
  const { default: sharp } = await import('sharp');
  const { data, info } = await sharp(Buffer.from(png, 'base64'))
    .ensureAlpha()
    .recomb(RED_AND_BLUE_SWAPPED)
    .raw()
    .toBuffer({ resolveWithObject: true });
  return nativeImage.createFromBitmap(data, { width: info.width, height: info.height });
}
