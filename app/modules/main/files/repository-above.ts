// Which folder around a place git takes for the top of its repository.
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { realPath } from './real-path';

/** The nearest folder that holds a repository; a linked work tree has a file in its place. */
export function repositoryAbove(folder: string): string | undefined {
  const start = realPath(folder);
  for (let top = start; ; top = dirname(top)) {
    if (existsSync(join(top, '.git'))) return top;
    if (top === dirname(top)) return undefined;
  }
}
