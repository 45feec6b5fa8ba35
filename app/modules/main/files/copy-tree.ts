// Copies a folder tree so that an interrupted run can be taken up again and nothing half-copied counts as there.
import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, readlink, rename, rm, stat, statfs, symlink } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { entriesOf } from './folder-entries';
import { renameWhenFree } from './rename';
import { wayInside } from './way-inside';

const REPORT_EVERY = 100;

interface Listing {
  files: string[];
  links: string[];
  /** Folders that could not be listed: what they hold is unknown. */
  unreadable: string[];
}

/**
 * The names to skip are those of Chromium's caches. They lie at the top of the tree and in the folders of its
 * partitions; anywhere else such a name is the user's own.
 */
const isCachePlace = (way: string) => way === '' || /^Partitions[\\/][^\\/]+$/.test(way);

async function list(root: string, skipNames: string[], folder = root, found?: Listing): Promise<Listing> {
  const listing = found ?? { files: [], links: [], unreadable: [] };
  const entries = await entriesOf(folder).catch(() => null);
  if (!entries) {
    listing.unreadable.push(folder);
    return listing;
  }
  const skipped = isCachePlace(relative(root, folder)) ? skipNames : [];
  for (const entry of entries) {
    if (skipped.includes(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await list(root, skipNames, path, listing);
    else if (entry.isFile()) listing.files.push(path);
    else if (entry.isSymbolicLink()) listing.links.push(path);
  }
  return listing;
}

export const _collectFiles = async (dir: string, skipNames: string[]) => (await list(dir, skipNames)).files;

const exists = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  );

const partialOf = (target: string) => `${target}.copying`;

interface Way {
  source: string;
  target: string;
}

/** Whether what isn't there yet fits beside its source. What a broken-off copy has left takes up room, and goes first. */
async function hasRoom(ways: Way[], dest: string): Promise<boolean> {
  let needed = 0;
  for (const { source, target } of ways) {
    if (await exists(target)) continue;
    await rm(partialOf(target), { force: true }).catch(() => {});
    needed += await stat(source).then(
      ({ size }) => size,
      () => 0,
    );
  }
  return mkdir(dest, { recursive: true })
    .then(() => statfs(dest))
    .then(
      ({ bavail, bsize }) => bavail * bsize > needed,
      () => true,
    );
}

/** Only a complete copy gets the final name, so whatever stands there already is complete. */
async function bringOne({ source, target }: Way, moves: boolean): Promise<void> {
  if (await exists(target)) return;
  await mkdir(dirname(target), { recursive: true });
  if (moves) {
    try {
      return await rename(source, target);
    } catch {
      // It lies on another drive, or a program uses it: a copy may still fit.
    }
  }
  const partial = partialOf(target);
  try {
    await copyFile(source, partial, constants.COPYFILE_FICLONE);
    await renameWhenFree(partial, target);
  } catch (error) {
    await rm(partial, { force: true });
    throw error;
  }
}

/** A link into the tree points into the copy afterwards. */
async function copyLink(source: string, target: string, from: string, to: string): Promise<void> {
  if (await exists(target)) return;
  await mkdir(dirname(target), { recursive: true });
  const destination = await readlink(source);
  const way = isAbsolute(destination) ? wayInside(from, destination) : undefined;
  const isFolder = await stat(source).then(
    status => status.isDirectory(),
    () => false,
  );
  await symlink(way === undefined ? destination : join(to, way), target, isFolder ? 'junction' : 'file');
}

/** On a drive without room for a second copy, the files themselves go over one by one. */
export async function _copyTree(
  src: string,
  dest: string,
  skipNames: string[],
  onProgress?: (text: string) => void,
): Promise<{ copied: number; failed: number }> {
  const { files, links, unreadable } = await list(src, skipNames);
  const ways = files.map(source => ({ source, target: join(dest, relative(src, source)) }));
  const moves = !(await hasRoom(ways, dest));
  let copied = 0;
  let failed = unreadable.length;
  for (const [index, way] of ways.entries()) {
    await bringOne(way, moves).then(
      () => copied++,
      () => failed++,
    );
    if (index % REPORT_EVERY !== 0 && index !== files.length - 1) continue;
    try {
      onProgress?.(`已复制 ${copied}/${files.length} 个文件`);
    } catch {
      // The report is for the eye only.
    }
  }
  for (const link of links) {
    await copyLink(link, join(dest, relative(src, link)), src, dest).catch(() => failed++);
  }
  return { copied, failed };
}
