// Gives the model pictures of the formats that it takes, and says of anything else what it is.
import { readFile } from 'node:fs/promises';
import { beginningOf, plainFileStatus } from '../files/file-kind';
import { ACCEPTED_MIME, encodeForModel, sniffImageMime } from './image-bytes';
import { HEAD_BYTES, kindOfBinary, LARGE_PICTURE, refusalOf, TEXT } from './not-text';

export const MAX_PICTURE_BYTES = 64 * 1024 * 1024;

const OBSTACLE = '模型看不了';

export const tooLarge = (place: string, folder?: string) => refusalOf(LARGE_PICTURE, place, OBSTACLE, folder);

/** The bytes of a file whose beginning shows that it is a picture. */
export async function readPicture(path: string): Promise<Buffer> {
  const { size } = await plainFileStatus(path);
  const head = (await beginningOf(path, HEAD_BYTES)).subarray(0, size);
  if (!ACCEPTED_MIME.has(sniffImageMime(head))) throw noPicture(head, path);
  if (size > MAX_PICTURE_BYTES) throw tooLarge(path);
  return readFile(path);
}

export async function pictureForModel(
  bytes: Buffer,
  place: string,
  folder?: string,
): Promise<{ base64: string; mime: string }> {
  const picture = await encodeForModel(bytes);
  if (!picture) throw noPicture(bytes.subarray(0, HEAD_BYTES), place, folder);
  return { base64: picture.base64, mime: picture.mime };
}

function noPicture(head: Buffer, place: string, folder?: string): Error {
  if (head.length === 0) return new Error(`「${place}」是个空文件（0 字节）——不可能是有效图片`);
  return refusalOf(kindOfBinary(head) ?? TEXT, place, OBSTACLE, folder);
}
