// What stands at a path. Whatever can't be looked at counts as missing.
import { type Stats, statSync } from 'node:fs';

function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

export const isFolder = (path: string): boolean => statusOf(path)?.isDirectory() ?? false;

/** None where there is no file. */
export function fileSize(path: string): number | undefined {
  const status = statusOf(path);
  return status?.isFile() ? status.size : undefined;
}

export const isFile = (path: string): boolean => fileSize(path) !== undefined;
