// Copies one file of any size over another, so that a copy that fails or is stopped leaves no trace.
import { createReadStream, createWriteStream, type Stats } from 'node:fs';
import {
  access,
  chmod,
  constants,
  copyFile,
  readFile,
  realpath,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { copyAccessRights } from './access-rights';
import { plainFileStatus } from './file-kind';
import { partFileFor } from './part-file';
import { renameWhenFree } from './rename';
import { changeInPlace, takesNoNeighbour } from './replace-file';

const PIECE_BYTES = 1024 * 1024;
const QUICKLY_COPIED = 64 * PIECE_BYTES;

/**
 * The file that is already there keeps its content until the copy is whole. `onStep` hears how many bytes are copied;
 * an error that it throws ends the copy.
 */
export async function copyOverFile(from: string, to: string, onStep: (copied: number) => void = () => {}) {
  const source = await plainFileStatus(from);
  const target = await realpath(to).catch(() => to);
  const exists = await stat(target).then(
    () => true,
    () => false,
  );
  if (exists) {
    await plainFileStatus(target);
    await access(target, constants.W_OK);
  }
  const part = partFileFor(target);
  try {
    await copyContent(from, part, source, onStep);
    if (exists) copyAccessRights(target, part);
    onStep(source.size);
    await renameWhenFree(part, target);
  } catch (error) {
    await rm(part, { force: true });
    if (!takesNoNeighbour(error)) throw error;
    // A copy that fails on its way would take the file in its place with it.
    if (exists) changeInPlace(target, await readFile(from));
    else await copyFile(from, target);
  }
}

/** The system's own copy takes every attribute along, but can't be stopped: it is for files that take no time. */
async function copyContent(from: string, to: string, source: Stats, onStep: (copied: number) => void) {
  if (source.size <= QUICKLY_COPIED) return copyFile(from, to);
  let copied = 0;
  await pipeline(
    createReadStream(from, { highWaterMark: PIECE_BYTES }),
    async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        onStep(copied);
        copied += piece.length;
        yield piece;
      }
    },
    createWriteStream(to, { flags: 'wx' }),
  );
  if (process.platform === 'win32') await copyDownloadMark(from, to);
  await utimes(to, source.atime, source.mtime);
  await chmod(to, source.mode);
}

/** Windows warns before it opens what came from the internet, and notes that in a second stream of the file. */
async function copyDownloadMark(from: string, to: string) {
  const mark = await readFile(`${from}:Zone.Identifier`).catch(() => undefined);
  if (mark) await writeFile(`${to}:Zone.Identifier`, mark).catch(() => {});
}
