// Renames files with patience: on Windows a virus scanner or an indexer may hold either of them open for a moment.
import { renameSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { sleep } from '../../../common/sleep';

const PAUSES_MS = [10, 40, 150, 300];
const HELD = ['EACCES', 'EPERM', 'EBUSY'];

export const isHeld = (error: unknown) => HELD.includes((error as NodeJS.ErrnoException).code ?? '');

/** How long to wait for the next try. Fails as the rename did when another one is no use. */
function pauseAfter(error: unknown, tries: number): number {
  const pause = PAUSES_MS[tries];
  if (pause === undefined || !isHeld(error)) throw error;
  return pause;
}

/** An error that `onTry` throws ends the wait. */
export async function renameWhenFree(from: string, to: string, onTry: () => void = () => {}) {
  for (let tries = 0; ; tries++) {
    onTry();
    try {
      return await rename(from, to);
    } catch (error) {
      await sleep(pauseAfter(error, tries));
    }
  }
}

/** The same without yielding to the event loop. */
export function renameWhenFreeSync(from: string, to: string) {
  const never = new Int32Array(new SharedArrayBuffer(4));
  for (let tries = 0; ; tries++) {
    try {
      return renameSync(from, to);
    } catch (error) {
      Atomics.wait(never, 0, 0, pauseAfter(error, tries));
    }
  }
}
