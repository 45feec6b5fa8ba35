// Which folder around a place git takes for the top of its repository.
import { existsSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../../common/attempt';

/** As the file system writes it: Windows opens a folder by many names. */
export const realPath = (folder: string) => attempt(() => realpathSync.native(folder)) ?? resolve(folder);

/** The nearest folder that holds a repository; a linked work tree has a file in its place. */
export function repositoryAbove(folder: string): string | undefined {
  const start = realPath(folder);
  for (let top = start; ; top = dirname(top)) {
    if (existsSync(join(top, '.git'))) return top;
    if (top === dirname(top)) return undefined;
  }
}
