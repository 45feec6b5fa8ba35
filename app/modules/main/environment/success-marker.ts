// The sign that something was installed and has been tried: an empty look at a file, so that a start costs nothing.
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { replaceFileSync } from '../files/replace-file';

const markerOf = (depsDir: string, id: string) => join(depsDir, `${id}.done`);

export const isMarkedInstalled = (depsDir: string, id: string) => existsSync(markerOf(depsDir, id));

/** Where it can't be written, the next start looks at the thing itself again. */
export function markInstalled(depsDir: string, id: string): void {
  attempt(() => replaceFileSync(markerOf(depsDir, id), JSON.stringify({ v: 1, t: Date.now() })));
}

/** What is marked by mistake is looked at again. */
export const unmark = (depsDir: string, id: string) =>
  attempt(() => rmSync(markerOf(depsDir, id), { force: true }));
