// Puts a finished folder where the program looks for it, so that at no moment a part of it can pass for the whole.
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { sleep } from '../../../common/sleep';
import { isFolder } from '../files/file-kind';
import { isHeld, renameWhenFree } from '../files/rename';

const AT_A_TIME = 16;
const TRIES = 20;
const PAUSE_MS = 1000;

/** `sign` is the way to the file whose presence shows that the folder is there: it comes last. */
export async function placeFolder(source: string, target: string, sign: readonly string[]): Promise<void> {
  await flush(source);
  await merge(source, target, sign);
}

/** A power cut after the renaming must not leave files that have their names but not their content. */
async function flush(folder: string): Promise<void> {
  const entries = (await readdir(folder, { recursive: true, withFileTypes: true })).values();
  const flushNext = async () => {
    for (const entry of entries) {
      if (!entry.isFile()) continue;
      // What is protected from writing can't be flushed.
      const file = await open(join(entry.parentPath, entry.name), 'r+').catch(() => undefined);
      await file?.sync().finally(() => file.close());
    }
  };
  await Promise.all(Array.from({ length: AT_A_TIME }, flushNext));
}

/** What the target holds besides stays. */
async function merge(source: string, target: string, [sign, ...rest]: readonly string[]): Promise<void> {
  if (!isFolder(source) || !isFolder(target)) return move(source, target);
  const names = await readdir(source);
  const last = names.filter(name => name === sign);
  for (const name of names.filter(name => name !== sign)) {
    await merge(join(source, name), join(target, name), []);
  }
  for (const name of last) await merge(join(source, name), join(target, name), rest);
}

/** A virus scanner takes longer over thousands of new files than over one. */
async function move(source: string, target: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await renameWhenFree(source, target);
    } catch (error) {
      if (!isHeld(error) || tries === TRIES) throw error;
      await sleep(PAUSE_MS);
    }
  }
}
