// Removes files and whole folders, so that the work can be stopped between any two entries.
import { open, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { sleep } from '../../../common/sleep';
import { entriesOf } from './folder-entries';
import { isHeld } from './rename';

const AT_A_TIME = 4;
const PAUSE_MS = 500;

interface Watch {
  /** Called before each entry; an error that it throws ends the work. */
  onStep(): void;
  onRemoved(): void;
}
const NOBODY: Watch = { onStep() {}, onRemoved() {} };

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

/** What another program holds open is tried once more, after all the rest is gone. */
export async function removeWhenFree(path: string, isFolder: boolean, watch = NOBODY): Promise<void> {
  const remove = () => (isFolder ? removeFolder : removeFile)(path, watch).catch(unlessMissing);
  try {
    await remove();
  } catch (error) {
    if (!isHeld(error) && codeOf(error) !== 'ENOTEMPTY') throw error;
    await sleep(PAUSE_MS);
    await remove();
  }
}

async function removeFile(path: string, { onStep, onRemoved }: Watch): Promise<void> {
  onStep();
  await unlink(path);
  onRemoved();
}

/** Removes all that it can before it fails. Links go themselves, never what they lead to. */
async function removeFolder(folder: string, watch: Watch): Promise<void> {
  const entries = (await entriesOf(folder)).values();
  const failures: unknown[] = [];
  const removeNext = async () => {
    for (const entry of entries) {
      watch.onStep();
      const remove = entry.isDirectory() ? removeFolder : removeFile;
      await remove(join(folder, entry.name), watch)
        .catch(unlessMissing)
        .catch(error => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: AT_A_TIME }, removeNext));
  if (failures.length > 0) throw failures[0];
  await rmdir(folder);
  watch.onRemoved();
}

function unlessMissing(error: unknown): void {
  if (codeOf(error) !== 'ENOENT') throw error;
}

/** Windows answers for a running program as for a file without rights; only an attempt to change it tells them apart. */
export async function isInUse(error: unknown): Promise<boolean> {
  const { path } = error as NodeJS.ErrnoException;
  if (codeOf(error) !== 'EPERM' || !path) return ['EBUSY', 'ENOTEMPTY'].includes(codeOf(error));
  return open(path, 'r+').then(
    file => file.close().then(() => false),
    opening => codeOf(opening) === 'EBUSY',
  );
}
