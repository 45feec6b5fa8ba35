// Names of the unfinished files that lie beside those that they will replace. A program that is killed leaves them
// behind, so the first write into a folder removes what earlier starts left there.
import { randomBytes } from 'node:crypto';
import { readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt';

const PART_NAME = /\.tmp-(\d+)-\d{13}-[0-9a-f]{6}$/;

/** Folders in which every part file is of this start. */
const tidyFolders = new Set<string>();

/** Long names are cut: the name must not exceed what the file system takes. */
export function partFileFor(target: string): string {
  const folder = dirname(target);
  if (!tidyFolders.has(folder)) removeLeftovers(folder);
  tidyFolders.add(folder);
  const mark = `${process.pid}-${Date.now()}-${randomBytes(3).toString('hex')}`;
  return join(folder, `${basename(target).slice(0, 64)}.tmp-${mark}`);
}

function removeLeftovers(folder: string): void {
  for (const name of attempt(() => readdirSync(folder), [])) {
    const writer = PART_NAME.exec(name)?.[1];
    if (writer && !isOtherProgram(Number(writer))) attempt(() => rmSync(join(folder, name)));
  }
}

/** Another copy of the program may be writing there right now. This one's own id was then a dead program's. */
function isOtherProgram(pid: number): boolean {
  if (pid === process.pid) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
