// What stands at a path. Whatever can't be looked at counts as missing.
import { statSync } from 'node:fs';
import { attempt } from '../../../common/attempt';

const statusOf = (path: string) => attempt(() => statSync(path));

export const isFolder = (path: string): boolean => statusOf(path)?.isDirectory() ?? false;

/** None where there is no file. */
export function fileSize(path: string): number | undefined {
  const status = statusOf(path);
  return status?.isFile() ? status.size : undefined;
}

export const isFile = (path: string): boolean => fileSize(path) !== undefined;
