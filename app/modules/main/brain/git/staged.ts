// What is staged in a repository, and an index of their own for the parts of it that a commit takes.
import { existsSync } from 'node:fs';
import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { repositoryAbove } from '../../files/repository-above';
import { fromTop } from './brain-git';
import { gitFolder } from './repository';
import { type GitRun, runGit } from './run-git';

export const WRITE = { timeoutMs: 30_000 };

/** They may be more than a command line holds. */
export const runOnPaths = (root: string, args: string[], paths: readonly string[], index?: string) =>
  runGit(root, [...args, '--pathspec-from-file=-', '--pathspec-file-nul'], {
    ...WRITE,
    index,
    input: paths.join('\0'),
  });

/** Named from the folder. */
export async function stagedFiles(folder: string, ...options: string[]): Promise<string[]> {
  const listing = ['diff', '--cached', '--relative', '--name-only', '--no-renames', '-z', ...options];
  return (await runGit(folder, listing, WRITE)).out.split('\0').filter(Boolean);
}

/** Deleted in the index and still on the disk, as a secret is after `git rm --cached`. */
export const filesTakenOut = async (folder: string): Promise<string[]> =>
  (await stagedFiles(folder, '--diff-filter=D')).filter(file => existsSync(join(folder, file)));

const topOf = (root: string) => repositoryAbove(root) ?? root;

/** In the whole repository: a commit may name what lies beside the project. */
export const hasFilesTakenOut = async (root: string): Promise<boolean> =>
  (await filesTakenOut(topOf(root))).length > 0;

/** The work gets the name of an index file that isn't there yet, and is gone afterwards. */
export async function withOwnIndex<Result>(work: (index: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'vqr-commit-'));
  try {
    return await work(join(folder, 'index'));
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Keeps others from committing meanwhile, as git does for a commit of named paths: that would undo theirs. */
export async function whileLocked(root: string, work: () => Promise<GitRun>): Promise<GitRun> {
  const lock = join(gitFolder(root), 'index.lock');
  const isTaken = await writeFile(lock, '', { flag: 'wx' }).then(
    () => true,
    () => false,
  );
  if (!isTaken) {
    const err = `Unable to create '${lock}': File exists`;
    return { ok: false, out: '', err, failure: '', isCut: false, isKilled: false };
  }
  try {
    return await work();
  } finally {
    await rm(lock, { force: true });
  }
}

/** Fills the index with the last commit, and with the parts as they are staged: nothing is read from the disk. */
export async function copyStaged(root: string, index: string, parts: readonly string[]): Promise<GitRun> {
  // What it knows of the files also saves git from reading them all.
  const copy = await copyFile(join(gitFolder(root), 'index'), index).then(
    () => index,
    () => undefined,
  );
  // No tree can hold a conflict. The parts have none: they were staged just now.
  const unmerged = await stagedFiles(topOf(root), '--diff-filter=U');
  if (unmerged.length > 0) await runOnPaths(root, ['reset', '--quiet'], unmerged.map(fromTop), index);
  const staged = await runGit(root, ['write-tree'], { ...WRITE, index: copy });
  if (!staged.ok) return staged;
  const emptied = await runGit(root, ['read-tree', '--reset', 'HEAD'], { ...WRITE, index });
  return emptied.ok ? runOnPaths(root, ['reset', '--quiet', staged.out.trim()], parts, index) : emptied;
}
