// How long some work takes, and how long it holds up the event loop at worst.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

/** A pause right after the monitor's start, and one right before its end, would go unseen. */
const MARGIN_MS = 20;

export async function timeWork(work) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await sleep(MARGIN_MS);
  const start = performance.now();
  const answer = await work();
  const time = performance.now() - start;
  await sleep(MARGIN_MS);
  delay.disable();
  return { answer, time, pause: delay.max / 1e6 };
}

/** The least of each figure of a few runs: whatever else the machine does can only add to it. */
export async function timeBest(runs, work) {
  const results = [];
  for (let run = 0; run < runs; run++) results.push(await timeWork(work));
  const least = figure => Math.min(...results.map(result => result[figure]));
  return { answer: results.at(-1).answer, time: least('time'), pause: least('pause') };
}
