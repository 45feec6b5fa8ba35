// How far ComfyUI's samplers are. Some tell it only on the server's console, as a bar that is drawn over and over:
// "  3%|▎         | 1/30 [01:22<39:40, 82.07s/it]".
import { EventEmitter } from 'node:events';
import { attempt } from '../../../common/attempt';

export interface SamplingProgress {
  pct: number;
  step: number;
  total: number;
}

export const comfyProgress = new EventEmitter<{ progress: [SamplingProgress] }>();
// Many generation tasks may listen at once.
comfyProgress.setMaxListeners(100);

const BAR = /(\d+)%.*?\|\s*(\d+)\/(\d+)/;
/** Its search takes time that grows with the square of a line's length. */
const LONGEST_BAR = 1000;
const LONGEST_PENDING = 1_000_000;
const KEPT_OF_IT = 20_000;

/** The line that has no end yet. */
let pending = '';

/** Takes the server's output piece by piece. It never fails: whoever passes the output on goes on. */
export const feedComfyProgress = (chunk: unknown): void =>
  attempt(() => {
    pending += String(chunk);
    if (pending.length > LONGEST_PENDING) pending = pending.slice(-KEPT_OF_IT);
    const lines = pending.split(/[\r\n]/);
    pending = lines.pop() ?? '';
    for (const line of lines) {
      const [, pct, step, total] = BAR.exec(line.slice(-LONGEST_BAR)) ?? [];
      if (pct) comfyProgress.emit('progress', { pct: Number(pct), step: Number(step), total: Number(total) });
    }
  });
