// Replaces a file as a whole: whoever reads it finds the old content or the new one, never a part.
import { randomBytes } from 'node:crypto';
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  openSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { open, realpath, rename, rm, stat } from 'node:fs/promises';

const temporaryName = (target: string) => `${target}.${randomBytes(4).toString('hex')}.tmp`;

export interface ReplaceOptions {
  /** Permission bits of a file that does not exist yet; an existing file keeps its own. */
  mode?: number;
}

/** Follows links, so that the file behind a link is replaced and the link stays. */
export async function replaceFile(path: string, content: string | Uint8Array, options: ReplaceOptions = {}) {
  const target = await realpath(path).catch(() => path);
  const mode = await stat(target).then(
    status => status.mode & 0o777,
    () => options.mode,
  );
  const temporary = temporaryName(target);
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      if (mode !== undefined) await file.chmod(mode);
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** The same without yielding to the event loop, for read-modify-write cycles that must not interleave. */
export function replaceFileSync(path: string, content: string | Uint8Array, options: ReplaceOptions = {}) {
  const target = attempt(() => realpathSync(path)) ?? path;
  const existing = attempt(() => statSync(target));
  const mode = existing ? existing.mode & 0o777 : options.mode;
  const temporary = temporaryName(target);
  try {
    const file = openSync(temporary, 'wx', mode);
    try {
      if (mode !== undefined) fchmodSync(file, mode);
      const bytes = typeof content === 'string' ? Buffer.from(content) : content;
      for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

function attempt<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch {
    return undefined;
  }
}
