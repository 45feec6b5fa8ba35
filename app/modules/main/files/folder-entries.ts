// Lists folders with what each entry truly is. Node.js takes every file and folder that OneDrive or Dropbox keep for a
// link, until it is asked about that one alone.
import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';

export type Entry = Pick<Dirent, 'name' | 'isDirectory' | 'isFile' | 'isSymbolicLink'>;

const WITH_KINDS = { withFileTypes: true } as const;

/** An entry that has gone meanwhile stays as it was. */
export async function entriesOf(folder: string): Promise<Entry[]> {
  const entries: Entry[] = await readdir(folder, WITH_KINDS);
  if (!entries.some(entry => entry.isSymbolicLink())) return entries;
  const trueEntry = async (entry: Entry) => {
    if (!entry.isSymbolicLink()) return entry;
    const status = await lstat(join(folder, entry.name)).catch(() => entry);
    return Object.assign(status, { name: entry.name });
  };
  return Promise.all(entries.map(trueEntry));
}

/** The same without yielding to the event loop. */
export const entriesOfSync = (folder: string): Entry[] =>
  readdirSync(folder, WITH_KINDS).map(entry =>
    entry.isSymbolicLink()
      ? attempt(() => Object.assign(lstatSync(join(folder, entry.name)), { name: entry.name }), entry)
      : entry,
  );
