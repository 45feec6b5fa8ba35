// Waiting, on the timers that tests can replace.

export const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));

const LOOK_MS = 100;

/** A wait that ends early when it is cancelled. */
export async function pause(ms: number, isCancelled: () => boolean): Promise<void> {
  for (let left = ms; left > 0 && !isCancelled(); left -= LOOK_MS) await sleep(Math.min(left, LOOK_MS));
}
