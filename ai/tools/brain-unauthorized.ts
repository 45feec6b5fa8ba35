// Remembers the changes to a project's code that no lock covered.
import { replaceFileSync } from '../../app/modules/main/files/replace-file';
import { brainEntry } from './brain-paths';
import { appendRecords, linesOf, readRecords } from './json-lines';

export interface UnauthorizedChange {
  /** Relative to the project, with forward slashes. */
  file: string;
  reason: string;
  holders: string[];
}

/** What the cockpit counts; older changes go to the archive. */
const KEPT = 500;

export function record(root: string, change: UnauthorizedChange) {
  const file = brainEntry(root, 'unauthorized.jsonl');
  appendRecords(file, { at: new Date().toISOString(), ...change });
  const lines = linesOf(file);
  if (lines.length < 2 * KEPT) return;
  appendRecords(brainEntry(root, 'unauthorized-archive.jsonl'), ...readRecords(file).slice(0, -KEPT));
  replaceFileSync(file, `${lines.slice(-KEPT).join('\n')}\n`);
}

/** How many changes to how many files, and the latest of them. */
export function count(root: string) {
  const changes = readRecords(brainEntry(root, 'unauthorized.jsonl'));
  return {
    total: changes.length,
    files: new Set(changes.map(({ file }) => file)).size,
    latest: changes.at(-1),
  };
}
