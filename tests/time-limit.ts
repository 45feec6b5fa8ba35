import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { vi } from 'vitest';
import * as clock from '../app/common/sleep';

/**
 * Runs a child process into its time limit, however long it takes to start on a busy machine: the time passes when the
 * child has created the file that it is given.
 */
export async function exceedTimeLimit<Result>(
  milliseconds: number,
  start: (file: string) => Promise<Result>,
): Promise<Result> {
  const file = join(mkdtempSync(join(tmpdir(), 'limit-')), 'ready');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const result = start(file);
    while (!existsSync(file)) await sleep(10);
    // What the child has printed before arrives first.
    await sleep(10);
    vi.advanceTimersByTime(milliseconds);
    return await result;
  } finally {
    vi.useRealTimers();
  }
}

/** Pauses take no time. Limits stay. */
export function skipPauses(): void {
  vi.spyOn(clock, 'sleep').mockImplementation(() => new Promise(resolve => setImmediate(resolve)));
}
