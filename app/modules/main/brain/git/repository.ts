// Which repository a folder belongs to, and whose turn it is to change it.
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { attempt } from '../../../../common/attempt';
import { takeTurn } from '../../../../common/take-turn';
import { realPath } from '../../files/real-path';
import { repositoryAbove } from '../../files/repository-above';
import { workspaceFault } from '../../permissions/workspace-fault';
import { runGit, wordsOf } from './run-git';

export interface RepositoryState {
  isRepo: boolean;
  /** Why git doesn't tell: then there may well be a repository. */
  problem?: string;
}

export const NO_GIT = '本机没有 Git，请先在环境面板安装 Git 再试';
const NO_WORK_TREE = '这是 Git 仓库自己的文件夹（裸仓库或 .git），里面没有工作区，不能当项目用';
const LOOK_MS = 5000;

/** Git refuses to look into a repository of another account, for one, and says what helps. */
export async function findRepo(root: string, program?: string): Promise<RepositoryState> {
  const fault = workspaceFault(root);
  if (fault) return { isRepo: false, problem: fault };
  const run = await runGit(root, ['rev-parse', '--is-inside-work-tree'], { program, timeoutMs: LOOK_MS });
  if (run.ok) return run.out.trim() === 'true' ? { isRepo: true } : { isRepo: false, problem: NO_WORK_TREE };
  if (/not a git repository/i.test(run.err)) return { isRepo: false };
  return { isRepo: false, problem: run.failure.includes('ENOENT') ? NO_GIT : run.err.trim() || wordsOf(run) };
}

/** Git's own folder of a project. Linked work trees and submodules have a file in its place that names it. */
export function gitFolder(root: string): string {
  const top = repositoryAbove(root) ?? root;
  const place = join(top, '.git');
  const named = /^gitdir: (.+)/.exec(attempt(() => readFileSync(place, 'utf8'), ''))?.[1];
  return named ? resolve(top, named.trimEnd()) : place;
}

/** Starts when everything that was handed in before for the same repository has ended, well or not. */
export const inTurn = <Result>(root: string, work: () => Promise<Result>): Promise<Result> =>
  takeTurn(repositoryAbove(root) ?? realPath(root), work);
