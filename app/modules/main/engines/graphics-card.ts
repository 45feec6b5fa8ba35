// Whether the machine's NVIDIA card is one that the workflow engine can use.
import components from '../../../../scripts/components.json';
import { runChild } from '../processes/run-child';

const LEAST_MEMORY_MB = 4096;
const ANSWER_MS = 5000;

async function ask(query: string): Promise<string[]> {
  const args = [`--query-gpu=${query}`, '--format=csv,noheader'];
  const { code, stdout } = await runChild('nvidia-smi', args, { timeoutMs: ANSWER_MS });
  return code === 0 ? stdout.trim().split(/\r?\n/) : [];
}

const isNewEnough = (driver = '') => Number.parseFloat(driver) >= components.oldestDriver;

/** Decides how the server is started. All cards have one driver. */
export const hasComfyUIGpuSupport = async () => isNewEnough((await ask('driver_version'))[0]);

/** "8192 MiB" or "8 GiB". */
function megabytesIn(memory = ''): number {
  const amount = Number.parseFloat(/[\d.]+/.exec(memory)?.[0] ?? '') || 0;
  return /gi/i.test(memory) ? amount * 1024 : amount;
}

/** Whether the machine is worth an install that nobody has asked for. */
export async function hasSuitableGpu(): Promise<boolean> {
  const cards = (await ask('driver_version,memory.total')).map(line => line.split(','));
  return cards.some(([driver, memory]) => isNewEnough(driver) && megabytesIn(memory) >= LEAST_MEMORY_MB);
}
