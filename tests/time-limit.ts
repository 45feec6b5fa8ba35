import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { vi } from 'vitest';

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

/** Pauses up to this length take no time. Limits are longer, and stay. */
export function skipPauses(milliseconds: number): void {
  const { setTimeout: wait } = globalThis;
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((action: () => void, ms = 0) =>
    wait(action, ms <= milliseconds ? 0 : ms)) as typeof setTimeout);
}
