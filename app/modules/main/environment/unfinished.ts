// What installs keep in the deps folder while they are under way.
import { readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** Downloads, whole or not, with their log. */
export const downloadsIn = (depsDir: string) => join(depsDir, '.tmp');

const remove = (path: string) => rm(path, { recursive: true, force: true }).catch(() => {});

/**
 * Removes what has been unpacked but not put in place, of one program or of all. An unpacking may outlive the start that
 * began it and still write: each has a folder of its own.
 */
export async function removeUnfinished(depsDir: string, target = '.+'): Promise<void> {
  const unfinished = new RegExp(`^_${target}_tmp`);
  for (const name of readdirSync(depsDir)) {
    if (unfinished.test(name)) await remove(join(depsDir, name));
  }
}

/** With nothing missing, nothing is gone on with. */
export async function tidy(depsDir: string): Promise<void> {
  await remove(downloadsIn(depsDir));
  await removeUnfinished(depsDir).catch(() => {});
}
