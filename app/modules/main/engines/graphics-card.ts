// The machine's NVIDIA cards, and whether the workflow engine can use one of them.
import components from '../../../../scripts/components.json';
import { runChild } from '../processes/run-child';

interface GraphicsCard {
  /** All cards have one. */
  driver: number;
  megabytes: number;
  /** What its maker calls the generation: 7.5 is that of the GTX 16 and RTX 20, 12 that of the RTX 50. */
  capability: number;
}

/** Builds of PyTorch for the engine's CUDA leave out what is older. */
const OLDEST_CAPABILITY = 7.5;
const LEAST_MEMORY_MB = 4096;
const ANSWER_MS = 5000;
const QUERY = ['--query-gpu=driver_version,memory.total,compute_cap', '--format=csv,noheader'];

/** None without a driver that answers. */
export async function graphicsCards(): Promise<GraphicsCard[]> {
  const { code, stdout } = await runChild('nvidia-smi', QUERY, { timeoutMs: ANSWER_MS });
  if (code !== 0) return [];
  return stdout
    .trim()
    .split(/\r?\n/)
    .map(line => {
      const [driver = '', memory, capability = ''] = line.split(',');
      return {
        driver: Number.parseFloat(driver) || 0,
        megabytes: megabytesIn(memory),
        capability: Number.parseFloat(capability) || 0,
      };
    });
}

/** "8192 MiB" or "8 GiB". */
function megabytesIn(memory = ''): number {
  const amount = Number.parseFloat(/[\d.]+/.exec(memory)?.[0] ?? '') || 0;
  return /gi/i.test(memory) ? amount * 1024 : amount;
}

const canRunEngine = ({ driver, capability }: GraphicsCard) =>
  driver >= components.oldestDriver && capability >= OLDEST_CAPABILITY;

/** Decides how the server is started. */
export const hasComfyUIGpuSupport = async () => (await graphicsCards()).some(canRunEngine);

/** Whether the machine is worth an install that nobody has asked for. */
export const hasSuitableGpu = async () =>
  (await graphicsCards()).some(card => canRunEngine(card) && card.megabytes >= LEAST_MEMORY_MB);
