// The diary of a start that a page has asked for: enough to tell from afar why a server doesn't come up.
import { appendFileSync, mkdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt';

export interface Trace {
  /** Changes when the first place can't be written. */
  path: string;
  note(stage: string, fields?: Record<string, unknown>): void;
}

export function openTrace(file: string): Trace {
  const trace: Trace = {
    path: file,
    note(stage, fields = {}) {
      const line = `[${new Date().toISOString()}] ${stage} | ${JSON.stringify(fields)}\n`;
      try {
        appendFileSync(trace.path, line);
      } catch {
        attempt(() => {
          const other = join(process.cwd(), '.vqr', basename(file));
          mkdirSync(dirname(other), { recursive: true });
          appendFileSync(other, line);
          trace.path = other;
        });
      }
    },
  };
  return trace;
}
