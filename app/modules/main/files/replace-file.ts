// Replaces a file as a whole: whoever reads it finds the old content or the new one, never a part.
import {
  accessSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fchmodSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { open, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { copyAccessRights } from './access-rights';
import { partFileFor } from './part-file';
import { renameWhenFree, renameWhenFreeSync } from './rename';

export interface ReplaceOptions {
  /** Permission bits of a file that does not exist yet; an existing file keeps its own. */
  mode?: number;
}

interface SyncReplaceOptions extends ReplaceOptions {
  /** Keeps what else belongs to an existing file: that it is hidden, where it came from, who may open it. */
  keepsTraits?: boolean;
  /** Called last before the old content goes: an error that it throws keeps it. */
  beforeReplacing?(): void;
}

/** Follows links, so that the file behind a link is replaced and the link stays. */
export async function replaceFile(path: string, content: string | Uint8Array, options: ReplaceOptions = {}) {
  const target = await realpath(path).catch(() => path);
  const mode = await stat(target).then(
    status => status.mode & 0o777,
    () => options.mode,
  );
  const temporary = partFileFor(target);
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      if (mode !== undefined) await file.chmod(mode);
      await file.writeFile(content);
      await file.sync().catch(onFailedFlush);
    } finally {
      await file.close();
    }
    await renameWhenFree(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** The same without yielding to the event loop, for read-modify-write cycles that must not interleave. */
export const replaceFileSync = (path: string, content: string | Uint8Array, options?: SyncReplaceOptions) =>
  replaceFilesSync([[path, content]], options);

interface Part {
  temporary: string;
  target: string;
}

/**
 * For files that belong together: all of them are new afterwards, or all are the old ones. A program that is killed
 * between the first and the last leaves the journal behind, from which `finishReplacing` does the rest.
 */
export function replaceFilesSync(
  files: readonly (readonly [path: string, content: string | Uint8Array])[],
  options: SyncReplaceOptions & { journal?: string } = {},
) {
  const parts: Part[] = [];
  try {
    for (const [path, content] of files) {
      const target = attempt(() => realpathSync(path)) ?? path;
      const temporary = partFileFor(target);
      parts.push({ temporary, target });
      writePart(temporary, target, content, options);
    }
    if (options.journal) replaceFileSync(options.journal, JSON.stringify(parts));
    options.beforeReplacing?.();
    putInPlace(parts);
  } catch (error) {
    for (const { temporary } of parts) rmSync(temporary, { force: true });
    throw error;
  } finally {
    if (options.journal) rmSync(options.journal, { force: true });
  }
}

/**
 * Before anybody reads the files, or writes into their folder. The journal may come with a folder from a stranger: it
 * only concerns what lies beside it.
 */
export function finishReplacing(journal: string): void {
  const parts: Part[] = attempt(() => JSON.parse(readFileSync(journal, 'utf8')), []);
  const beside = (path: string) => join(dirname(journal), basename(path));
  for (const { temporary, target } of parts) {
    if (existsSync(beside(temporary))) renameWhenFreeSync(beside(temporary), beside(target));
  }
  rmSync(journal, { force: true });
}

function putInPlace(parts: Part[]) {
  const last = parts.at(-1);
  const undo: (() => void)[] = [];
  try {
    for (const part of parts) {
      // Nothing can fail after the last one.
      if (part !== last) undo.push(restorerOf(part.target));
      renameWhenFreeSync(part.temporary, part.target);
    }
  } catch (error) {
    for (const restore of undo) attempt(restore);
    throw error;
  }
}

function restorerOf(path: string) {
  const old = existsSync(path) ? readFileSync(path) : undefined;
  return () => (old ? writeFileSync(path, old) : rmSync(path));
}

function writePart(
  temporary: string,
  target: string,
  content: string | Uint8Array,
  options: SyncReplaceOptions,
) {
  const existing = attempt(() => statSync(target));
  const mode = existing ? existing.mode & 0o777 : options.mode;
  const keepsTraits = existing && options.keepsTraits;
  if (keepsTraits) {
    copyFileSync(target, temporary, constants.COPYFILE_EXCL);
    copyAccessRights(target, temporary);
  }
  const file = openSync(temporary, keepsTraits ? 'r+' : 'wx', mode);
  try {
    if (mode !== undefined) fchmodSync(file, mode);
    writeWhole(file, content);
  } finally {
    closeSync(file);
  }
}

/** The folder takes no new file, or another program holds the old one open. */
const NO_NEIGHBOUR = new Set(['EACCES', 'EPERM', 'EBUSY', 'EROFS']);
export const takesNoNeighbour = (error: unknown) =>
  NO_NEIGHBOUR.has((error as NodeJS.ErrnoException).code ?? '');

/**
 * For the user's own files, anywhere on the machine. A file's own write protection holds, and where no other file can
 * take its place the content is changed in place.
 */
export function overwriteFileSync(
  path: string,
  content: string | Uint8Array,
  beforeReplacing: SyncReplaceOptions['beforeReplacing'] = () => {},
) {
  const existing = statSync(path, { throwIfNoEntry: false });
  if (existing) accessSync(path, constants.W_OK);
  // A folder fails here with the system's message; a device takes the text and stays what it is.
  if (existing && !existing.isFile()) return writeFileSync(path, content);
  try {
    replaceFileSync(path, content, { keepsTraits: true, beforeReplacing });
  } catch (error) {
    if (!takesNoNeighbour(error)) throw error;
    beforeReplacing();
    if (existing) changeInPlace(path, content);
    else writeFileSync(path, content);
  }
}

/** The old content waits in memory and is put back when the new one can't be written whole. */
export function changeInPlace(path: string, content: string | Uint8Array) {
  const old = readFileSync(path);
  const file = openSync(path, 'r+');
  try {
    writeWhole(file, content);
  } catch (error) {
    writeWhole(file, old);
    throw error;
  } finally {
    closeSync(file);
  }
}

function writeWhole(file: number, content: string | Uint8Array) {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, written);
  }
  ftruncateSync(file, bytes.length);
  try {
    fsyncSync(file);
  } catch (error) {
    onFailedFlush(error as NodeJS.ErrnoException);
  }
}

/** Some network and virtual drives can't flush, and take the file all the same. Only a loss of content counts. */
export function onFailedFlush(error: NodeJS.ErrnoException) {
  if (['EIO', 'ENOSPC', 'EDQUOT'].includes(error.code ?? '')) throw error;
}
