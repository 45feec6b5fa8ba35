// What the page shows and edits of the user's files.
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { messageOf } from '../../../common/error-text';
import { overwriteFileSync } from './replace-file';

const LONGEST_PATH = 512;
const LONGEST_TEXT = 8 * 1024 * 1024;

function checkPath(path: unknown): string {
  if (typeof path !== 'string' || !path || path.length > LONGEST_PATH) throw new Error('非法路径');
  return path;
}

export async function readPreview(filePath: unknown): Promise<Uint8Array> {
  const path = checkPath(filePath);
  if (!existsSync(path)) throw new Error(`文件不存在: ${path}`);
  return readFile(path);
}

/** Changes files, and never makes one. */
export function writePreview(filePath: unknown, content: unknown): { ok: true; bytes: number } {
  const path = checkPath(filePath);
  if (typeof content !== 'string') throw new Error('内容必须是字符串');
  if (content.length > LONGEST_TEXT) throw new Error('内容过大（超过 8MB）');
  if (!existsSync(path)) throw new Error(`文件不存在（不新建，只改已有文件）: ${path}`);
  if (!isRegular(path)) throw new Error(`目标不是文件: ${path}`);
  overwriteFileSync(path, content);
  return { ok: true, bytes: Buffer.byteLength(content) };
}

function isRegular(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch (error) {
    throw new Error(`无法读取文件信息: ${messageOf(error)}`);
  }
}
