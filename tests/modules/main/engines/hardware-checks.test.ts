import { createRequire } from 'node:module';
import { expect, it, vi } from 'vitest';
import { startCpuSampler } from '../../../../app/modules/main/engines/hardware-checks';

it('measures the processors over its own time, however often it is asked', () => {
  vi.useFakeTimers();
  let now = { idle: 0, busy: 0 };
  const times = () => ({ times: { idle: now.idle, user: now.busy, nice: 0, sys: 0, irq: 0 } });
  vi.spyOn(createRequire(import.meta.url)('node:os'), 'cpus').mockImplementation(() => [times(), times()]);
  const readLoad = startCpuSampler();
  expect(readLoad()).toBe(0);
  const loads = [
    { after: 800, idle: 600, busy: 200 },
    { after: 1200, idle: 600, busy: 1400 },
    { after: 1000, idle: 9999, busy: 9999 },
    { after: 1000, idle: 600, busy: 1400 },
  ].map(({ after, ...next }) => {
    now = next;
    vi.advanceTimersByTime(after);
    return readLoad();
  });
  expect(loads).toEqual([25, 100, 100, 0]);
  vi.useRealTimers();
});
