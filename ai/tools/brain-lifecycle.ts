// Clears away the temporary files that programs have registered with a project.
import { lstatSync, mkdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { readRecord, writeRecord } from '../../app/modules/main/files/json-file';
import { renameWhenFreeSync } from '../../app/modules/main/files/rename';
import { wayInside } from '../../app/modules/main/files/way-inside';
import { brainEntry } from './brain-paths';
import { appendRecords } from './json-lines';

interface Leftover {
  /** Relative to the project. */
  file: string;
  /** When it was registered, in milliseconds since the epoch. */
  at: number;
}

/** A file that is still in use after a day is no temporary file. */
const KEPT_MS = 24 * 60 * 60 * 1000;

const manifestOf = (root: string) => brainEntry(root, 'tmp-manifest.json');
const readLeftovers = (root: string) =>
  readRecord<{ leftovers: Leftover[] }>(manifestOf(root))?.leftovers ?? [];
const writeLeftovers = (root: string, leftovers: Leftover[]) => writeRecord(manifestOf(root), { leftovers });

export function register(root: string, file: string) {
  const others = readLeftovers(root).filter(leftover => leftover.file !== file);
  writeLeftovers(root, [...others, { file, at: Date.now() }]);
}

/** Moves what was registered more than a day ago into the archive, where it can still be found. */
export function sweepAll(root: string): { cleared: string[] } {
  const leftovers = readLeftovers(root);
  const now = Date.now();
  const archive = join(brainEntry(root, 'tmp-archive'), String(now));
  const cleared = leftovers.filter(({ file, at }) => now - at > KEPT_MS && clear(root, file, archive));
  const files = cleared.map(({ file }) => file);
  if (files.length === 0) return { cleared: files };
  writeLeftovers(
    root,
    leftovers.filter(leftover => !cleared.includes(leftover)),
  );
  appendRecords(brainEntry(root, 'lifecycle-log.jsonl'), { at: new Date(now).toISOString(), cleared: files });
  return { cleared: files };
}

/** The list comes with the project, which may be anybody's: only files inside of it are moved. */
function clear(root: string, file: string, archive: string): boolean {
  const path = resolve(root, file);
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return true;
  const way = wayInside(realpathSync(root), join(realpathSync(dirname(path)), basename(path)));
  if (!way || !status.isFile()) return false;
  const target = join(archive, way);
  mkdirSync(dirname(target), { recursive: true });
  try {
    renameWhenFreeSync(path, target);
    return true;
  } catch {
    // Held open: the next sweep tries again.
    return false;
  }
}
