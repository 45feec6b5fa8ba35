// Electron's image object: pixels that can be cut and encoded at once.
import { crc32, deflateSync } from 'node:zlib';
import type { NativeImage, Rectangle, Size } from 'electron';
import type { Sharp } from 'sharp';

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

  crop({ x, y, width, height }: Rectangle): NativeImage {
    const row = (line: number) => ((y + line) * this.#size.width + x) * 4;
    const rows = Array.from({ length: height }, (_, line) =>
      this.#pixels.subarray(row(line), row(line) + width * 4),
    );
    return new Picture(Buffer.concat(rows), { width, height }) as Partial<NativeImage> as NativeImage;
  }

  /** Blue comes first. */
  toBitmap(): Buffer {
    const bitmap = Buffer.from(this.#pixels);
    for (let at = 0; at < bitmap.length; at += 4) {
      bitmap[at] = this.#pixels[at + 2]!;
      bitmap[at + 2] = this.#pixels[at]!;
    }
    return bitmap;
  }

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

export async function pictureOf(image: Sharp): Promise<NativeImage> {
  const { data, info } = await image.ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return new Picture(data, info) as Partial<NativeImage> as NativeImage;
}
