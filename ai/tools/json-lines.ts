// Logs of the project brain: one JSON record a line.
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '../../app/common/is-record';

/** A line that a crash cut short ends here, so that it spoils no later one. */
export function appendRecords(file: string, ...records: object[]) {
  mkdirSync(dirname(file), { recursive: true });
  const lines = records.map(record => `${JSON.stringify(record)}\n`);
  appendFileSync(file, (endsWithinLine(file) ? '\n' : '') + lines.join(''));
}

function endsWithinLine(file: string): boolean {
  const last = existsSync(file) ? readFileSync(file).at(-1) : undefined;
  return last !== undefined && last !== 0x0a;
}

/** Damaged lines are left out; a missing file has none. */
export function readRecords(file: string): Record<string, unknown>[] {
  return linesOf(file)
    .map(parseRecord)
    .filter(record => record !== undefined);
}

/** Without the empty ones. */
export const linesOf = (file: string): string[] =>
  existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];

export function parseRecord(line: string): Record<string, unknown> | undefined {
  try {
    const record: unknown = JSON.parse(line);
    return isRecord(record) ? record : undefined;
  } catch {
    return undefined;
  }
}
