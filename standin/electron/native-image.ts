// Electron's image object: pixels that can be cut and encoded at once.
import { crc32, deflateSync } from 'node:zlib';
import type { NativeImage, nativeImage as RealImage, Rectangle, Size } from 'electron';
import type { Sharp } from 'sharp';
import { checkIntegers } from './integers';

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/** Eight bits for each of red, green, blue and alpha. */
const PNG_FORMAT = [8, 6, 0, 0, 0];

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const part = Buffer.alloc(body.length + 8);
  part.writeUInt32BE(data.length);
  body.copy(part, 4);
  part.writeUInt32BE(crc32(body), body.length + 4);
  return part;
}

/** In bitmaps blue comes first. */
function withRedAndBlueSwapped(pixels: Buffer): Buffer {
  const swapped = Buffer.from(pixels);
  for (let at = 0; at < swapped.length; at += 4) {
    swapped[at] = pixels[at + 2]!;
    swapped[at + 2] = pixels[at]!;
  }
  return swapped;
}

class Picture {
  /** Red, green, blue and alpha of each pixel, row by row. */
  readonly #pixels: Buffer;
  readonly #size: Size;

  constructor(pixels: Buffer, { width, height }: Size) {
    this.#pixels = pixels;
    this.#size = { width, height };
  }

  isEmpty = () => this.#pixels.length === 0;
  getSize = () => ({ ...this.#size });

  /** What reaches over the edge is cut off. */
  crop(part: Rectangle): NativeImage {
    checkIntegers(part.x, part.y, part.width, part.height);
    const x = Math.max(part.x, 0);
    const y = Math.max(part.y, 0);
    const width = Math.max(Math.min(part.x + part.width, this.#size.width) - x, 0);
    const height = Math.max(Math.min(part.y + part.height, this.#size.height) - y, 0);
    const row = (line: number) => ((y + line) * this.#size.width + x) * 4;
    const rows = Array.from({ length: height }, (_, line) =>
      this.#pixels.subarray(row(line), row(line) + width * 4),
    );
    return new Picture(Buffer.concat(rows), { width, height }) as Partial<NativeImage> as NativeImage;
  }

  toBitmap = () => withRedAndBlueSwapped(this.#pixels);

  toDataURL = () => `data:image/png;base64,${this.toPNG().toString('base64')}`;

  toPNG(): Buffer {
    const { width, height } = this.#size;
    const header = Buffer.from([...new Uint8Array(8), ...PNG_FORMAT]);
    header.writeUInt32BE(width);
    header.writeUInt32BE(height, 4);
    // Each row begins with the way in which it is filtered: not at all.
    const rows = Buffer.alloc(height * (width * 4 + 1));
    for (let line = 0; line < height; line++) {
      this.#pixels.copy(rows, line * (width * 4 + 1) + 1, line * width * 4, (line + 1) * width * 4);
    }
    return Buffer.concat([
      PNG_SIGNATURE,
      chunk('IHDR', header),
      chunk('IDAT', deflateSync(rows, { level: 1 })),
      chunk('IEND', Buffer.alloc(0)),
    ]);
  }
}

export const nativeImage = {
  createFromBitmap: (bitmap, size) =>
    new Picture(withRedAndBlueSwapped(bitmap), size) as Partial<NativeImage> as NativeImage,
} satisfies Partial<typeof RealImage>;

export async function pictureOf(image: Sharp): Promise<NativeImage> {
  const { data, info } = await image.ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return new Picture(data, info) as Partial<NativeImage> as NativeImage;
}
