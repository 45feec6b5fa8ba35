// What stands at a path. Whatever can't be looked at counts as missing.
import { type Stats, statSync } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { attempt } from '../../../common/attempt';

const statusOf = (path: string) => attempt(() => statSync(path));

export const isFolder = (path: string): boolean => statusOf(path)?.isDirectory() ?? false;

/** None where there is no file. */
export function fileSize(path: string): number | undefined {
  const status = statusOf(path);
  return status?.isFile() ? status.size : undefined;
}

export const isFile = (path: string): boolean => fileSize(path) !== undefined;

/** Fails for what is no file and no folder: a pipe or a device may keep its reader waiting for ever, or never end. */
export async function plainFileStatus(path: string): Promise<Stats> {
  const status = await stat(path);
  if (status.isFile() || status.isDirectory()) return status;
  throw new Error(`「${path}」不是文件，而是管道或设备`);
}

/** The first bytes, by which many kinds of file are known; shorter files are filled up with zeros. */
export async function beginningOf(path: string, length: number): Promise<Buffer> {
  const file = await open(path);
  try {
    return (await file.read(Buffer.alloc(length), 0, length, 0)).buffer;
  } finally {
    await file.close();
  }
}
