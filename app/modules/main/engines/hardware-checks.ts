// What the machine's graphics card and processor have to offer.
import { cpus } from 'node:os';
import type { Failure } from '../../../channels/replies';
import { failureOf, runChild } from '../processes/run-child';

const NVIDIA_MS = 5000;

/** The video memory of the first NVIDIA card, in MiB. */
export async function checkVram(): Promise<{ success: true; vram_mb: number } | Failure> {
  const query = ['--query-gpu=memory.total', '--format=csv,noheader,nounits'];
  const run = await runChild('nvidia-smi', query, { timeoutMs: NVIDIA_MS });
  const failure = failureOf(run);
  if (failure) return { success: false, error: failure };
  const said = run.stdout.trim();
  const vram_mb = Number.parseInt(said, 10);
  return vram_mb > 0
    ? { success: true, vram_mb }
    : { success: false, error: `nvidia-smi 返回无效值: ${said}` };
}

const FIRST_LOOK_MS = 800;
const LOOK_EVERY_MS = 2000;

/** Milliseconds since the machine's start, of all processors together. */
interface CpuTimes {
  idle: number;
  total: number;
}

function readCpuTimes(): CpuTimes {
  const sum = { idle: 0, total: 0 };
  for (const { times } of cpus()) {
    sum.idle += times.idle;
    sum.total += times.user + times.nice + times.sys + times.idle + times.irq;
  }
  return sum;
}

/**
 * Measures the processors' load for as long as the program runs, from now on. Answers how to read it: who asks never
 * shortens the time over which it is measured.
 */
export function startCpuSampler(): () => number {
  let last = readCpuTimes();
  let load = 0;
  const look = () => {
    const now = readCpuTimes();
    const total = now.total - last.total;
    load = total > 0 ? Math.round(100 * (1 - (now.idle - last.idle) / total)) : 0;
    last = now;
  };
  setTimeout(look, FIRST_LOOK_MS).unref();
  setInterval(look, LOOK_EVERY_MS).unref();
  return () => load;
}
