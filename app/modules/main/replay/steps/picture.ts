// What steps make of a part of the screen: a small picture for a model that can see, and its text.
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../../common/error-text';
import { type ReadText, readText } from '../../gui/read-text';
import type { Picture } from '../records';

const JPEG_QUALITY = 80;

export async function asPicture(png: Buffer): Promise<Picture> {
  const { default: sharp } = await import('sharp');
  const jpeg = await sharp(png).jpeg({ quality: JPEG_QUALITY }).toBuffer();
  return { imageBase64: jpeg.toString('base64'), imageMime: 'image/jpeg' };
}

/** The engine reads files only; this one is gone afterwards. */
export async function readPicture(png: Buffer, name: string): Promise<ReadText> {
  const file = join(tmpdir(), name);
  try {
    await writeFile(file, png);
    return await readText(file).catch(error => {
      throw new Error(`执行失败：${messageOf(error)}`);
    });
  } finally {
    await rm(file, { force: true }).catch(() => {});
  }
}
