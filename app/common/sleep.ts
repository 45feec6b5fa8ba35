// Waiting, on the timers that tests can replace.

export const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));

const LOOK_MS = 100;

/** A wait that ends early when it is cancelled. Each timer is a little late, which a long wait must not add up. */
export async function pause(ms: number, isCancelled: () => boolean): Promise<void> {
  for (let left = ms; left > 0 && !isCancelled(); ) {
    const start = performance.now();
    const part = Math.min(left, LOOK_MS);
    await sleep(part);
    left -= Math.max(part, performance.now() - start);
  }
}
