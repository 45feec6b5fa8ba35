// Media as data URLs, the form in which pages show and make them.
import { readFile, stat } from 'node:fs/promises';
import { readImage } from '../data/attachment-store';
import { ACCEPTED_MIME, sniffImageMime } from './image-bytes';

const MAX_BYTES = 5 * 1024 * 1024;

const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  wav: 'audio/wav',
  mp3: 'audio/mpeg',
  m4a: 'audio/m4a',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  mkv: 'video/x-matroska',
  m4v: 'video/x-m4v',
  avi: 'video/x-msvideo',
};

/** Of what pages make themselves. */
const MADE_IN_PAGES = ['png', 'jpg', 'webp', 'gif', 'bmp', 'mp3', 'wav', 'mp4'];

const composeDataUrl = (mime: string, base64: string) => `data:${mime};base64,${base64}`;

export async function readAsDataUrl(file: unknown): Promise<string> {
  if (typeof file !== 'string' || !file) throw new Error('路径为空');
  const status = await stat(file).catch(() => undefined);
  if (!status) throw new Error(`文件不存在: ${file}`);
  if (!status.isFile()) throw new Error('仅支持文件');
  if (status.size > MAX_BYTES) throw new Error('文件超过 5MB，跳过视觉读取（走工具路径编辑）');
  const mime = MIME_TYPES[file.slice(file.lastIndexOf('.') + 1).toLowerCase()];
  if (!mime) throw new Error('仅支持图片/音频/视频文件');
  return composeDataUrl(mime, await readFile(file, 'base64'));
}

const SHOWN_OF_ID = 40;

export async function readAttachment(id: unknown) {
  const attachmentId = String(id ?? '');
  const picture = await readImage(attachmentId);
  if (!picture) throw new Error(`附件不存在：${attachmentId.slice(0, SHOWN_OF_ID)}`);
  const sniffed = sniffImageMime(picture);
  const mime = ACCEPTED_MIME.has(sniffed) ? sniffed : 'image/png';
  return { dataUrl: composeDataUrl(mime, picture.toString('base64')), bytes: picture.length, mime };
}

/** Pages write the content as base64 whether they say so or not. */
export function decodeDataUrl(dataUrl: unknown): { bytes: Buffer; extension: string } {
  if (typeof dataUrl !== 'string' || !dataUrl.startsWith('data:')) throw new Error('非法 data URL');
  const comma = dataUrl.indexOf(',');
  const head = /^data:([^;]*)(?:;base64)?$/.exec(dataUrl.slice(0, Math.max(comma, 0)));
  const bytes = Buffer.from(dataUrl.slice(comma + 1), 'base64');
  if (!head || bytes.length === 0) throw new Error('data URL 解析失败');
  const extension = MADE_IN_PAGES.find(name => MIME_TYPES[name] === head[1]) ?? 'bin';
  return { bytes, extension };
}
