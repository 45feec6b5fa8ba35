// Logs of the project brain: one JSON record a line.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '../../app/common/is-record';
import { makeFolder } from '../../app/modules/main/files/make-folder';

/** The line end comes first: a line that a crash cut short spoils no other. */
export function appendRecords(file: string, ...records: object[]) {
  makeFolder(dirname(file));
  appendFileSync(file, records.map(record => `\n${JSON.stringify(record)}`).join(''));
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
