// Which repository a folder belongs to, and whose turn it is to change it.
import { existsSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../../../common/attempt';
import { takeTurn } from '../../../../common/take-turn';

/** The nearest folder that holds a repository; a linked work tree has a file in its place. */
export function repositoryAbove(folder: string): string | undefined {
  const start = realPath(folder);
  for (let top = start; ; top = dirname(top)) {
    if (existsSync(join(top, '.git'))) return top;
    if (top === dirname(top)) return undefined;
  }
}

/** As the file system writes it: Windows opens a folder by many names. */
const realPath = (folder: string) => attempt(() => realpathSync.native(folder)) ?? resolve(folder);

/** Starts when everything that was handed in before for the same repository has ended, well or not. */
export const inTurn = <Result>(root: string, work: () => Promise<Result>): Promise<Result> =>
  takeTurn(repositoryAbove(root) ?? realPath(root), work);
