import { afterEach, expect, it, vi } from 'vitest';
import { pause } from '../../app/common/sleep';

afterEach(() => void vi.restoreAllMocks());

it('a long pause is no longer than it should be, however late its timers are, and ends with a cancel', async () => {
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((action: () => void, ms: number) => {
    now += ms + 15;
    queueMicrotask(action);
  }) as never);
  await pause(60_000, () => false);
  expect(now).toBeLessThan(60_120);
  now = 0;
  await pause(60_000, () => now > 500);
  expect(now).toBeLessThan(700);
});
