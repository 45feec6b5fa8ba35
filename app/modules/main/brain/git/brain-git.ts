// What the git console shows of a project's repository. Nothing here changes it.
import type { Commit, Diff, Log, Overview, Status, StatusEntry } from '../../../../channels/brain-git';
import { findRepo } from './repository';
import { gitSafe, readGit } from './run-git';

/** What is answered where there is no repository, or none that git opens. */
const withoutRepo = (problem: string | undefined) =>
  problem ? { ok: false, isRepo: false, error: problem } : { ok: true, isRepo: false };

/** A path as `status` reports it, whatever signs are in it and wherever below the top git runs. */
export const fromTop = (path: string) => `:(top,literal)${path}`;

export const status = (root: string): Promise<Status> => statusWith(root);

async function statusWith(root: string, ...options: string[]): Promise<Status> {
  const none = { files: [], total: 0, stagedCount: 0 };
  const { isRepo, problem } = await findRepo(root);
  if (!isRepo) return { ...withoutRepo(problem), ...none };
  const listing = await readGit(root, ['status', '--porcelain', '-z', ...options]);
  if (listing === null) return { ok: false, isRepo: true, ...none, error: 'git status 失败' };
  const files = entriesOf(listing);
  const stagedCount = files.filter(({ staged }) => staged).length;
  return { ok: true, isRepo: true, files, total: files.length, stagedCount };
}

export function entriesOf(listing: string): StatusEntry[] {
  const entries: StatusEntry[] = [];
  const lines = listing.split('\0').values();
  for (const line of lines) {
    if (!line) continue;
    const code = line.slice(0, 2);
    entries.push({
      path: line.slice(3),
      code,
      staged: !/^[ ?]/.test(code),
      untracked: code === '??',
    });
    // The old path of a renamed or copied file follows.
    if (/[RC]/.test(code)) lines.next();
  }
  return entries;
}

const DEFAULT_COMMITS = 30;
const MAX_COMMITS = 200;
const FIELDS = ['%H', '%h', '%cI', '%an', '%s'].join('%x1f');

export async function log(root: string, limit?: unknown): Promise<Log> {
  const wanted = Number.parseInt(String(limit), 10) || DEFAULT_COMMITS;
  const count = Math.min(Math.max(wanted, 1), MAX_COMMITS);
  const { isRepo, problem } = await findRepo(root);
  if (!isRepo) return { ...withoutRepo(problem), commits: [] };
  const listing = await gitSafe(root, ['log', '-n', String(count), `--pretty=format:${FIELDS}`]);
  if (listing === null) return { ok: false, isRepo: true, commits: [], error: 'git log 失败' };
  const commits = listing.split('\n').filter(Boolean).map(commitOf);
  return { ok: true, isRepo: true, commits, total: commits.length };
}

function commitOf(line: string): Commit {
  const [hashFull = '', hash = '', date = '', author = '', subject = ''] = line.split('\x1f');
  return {
    hash: hash || hashFull.slice(0, 8),
    hashFull,
    date: date.replace('T', ' ').slice(0, 16),
    author,
    subject,
    by: makerOf(subject),
  };
}

/** The author tells nothing: many commits of both carry the one that the program sets where there is none. */
function makerOf(subject: string): Commit['by'] {
  if (/^chore: (?:项目初始化|VQR 共享大脑接入产物)/.test(subject)) return 'init';
  return /^(?:fix|feat|refactor|(?:chore|docs|test|perf)\()|vqr/i.test(subject) ? 'ai' : 'user';
}

export interface DiffOptions {
  hash?: unknown;
  /** As `status` reports it. */
  file?: unknown;
  maxLines?: unknown;
}

/** What a commit has changed, or what is not committed yet: of one file or of all. */
export async function diff(root: string, { hash, file, maxLines }: DiffOptions = {}): Promise<Diff> {
  const shown = Math.min(Math.max(Math.trunc(Number(maxLines)) || 400, 50), 2000);
  const none = { diff: '', truncated: false, lines: 0 };
  const { isRepo, problem = '不是 git 仓库' } = await findRepo(root);
  if (!isRepo) return { ok: false, ...none, note: problem };
  if (hash) {
    const commit = String(hash).trim();
    if (!isHash(commit)) return { ok: false, ...none, note: '提交号不对：应为 4～64 位十六进制字符' };
    const text = await gitSafe(root, ['show', '--no-color', '--stat', '--patch', commit, '--']);
    if (text === null && (await gitSafe(root, ['cat-file', '-e', `${commit}^{commit}`])) !== null) {
      return { ok: false, ...none, note: UNREADABLE };
    }
    return cut(text ?? '', shown);
  }
  if (file && (await isNew(root, String(file)))) return { ok: true, ...none, note: NEW_FILE };
  const scope = file ? ['--', fromTop(String(file))] : [];
  const parts = await Promise.all(
    [['--cached'], []].map(staged =>
      gitSafe(root, ['diff', ...staged, '--no-color', '--no-ext-diff', ...scope]),
    ),
  );
  if (parts.includes(null)) return { ok: false, ...none, note: 'git diff 失败，看不出有没有改动' };
  return cut(parts.filter(Boolean).join('\n'), shown);
}

/** Nothing else may stand where git takes a commit: a word there can be an option. */
export const isHash = (text: string) => /^[\da-f]{4,64}$/i.test(text);

/** One that was only taken out of the index is listed twice, first as deleted: git still knows it. */
export const entryIn = ({ files }: Status, file: string) => files.find(({ path }) => path === file);

const isNew = async (root: string, file: string): Promise<boolean> =>
  entryIn(await status(root), file)?.untracked === true;

/** Also for a submodule in which something is not committed: git looks inside, and runs what its settings name. */
export const isChanged = async (root: string, file: string): Promise<boolean> =>
  entryIn(await statusWith(root, '--ignore-submodules=none'), file) !== undefined;

const UNREADABLE =
  '读不到这次提交的改动：内容可能不在本机（仓库只克隆了一部分）。在终端里运行一次 `git show` 会从服务器取回。';
const NEW_FILE =
  '🔴 这是【新文件】（还没被 git 跟踪），所以没有"改动对比"—— 它的内容就是新增的。提交后会出现在历史里。';

function cut(text: string, maxLines: number): Diff {
  const lines = text.split('\n');
  if (lines.length <= maxLines) return { ok: true, diff: text, truncated: false, lines: lines.length };
  return {
    ok: true,
    diff: lines.slice(0, maxLines).join('\n'),
    truncated: true,
    lines: lines.length,
    note: `改动较长，只显示前 ${maxLines} 行（共 ${lines.length} 行）`,
  };
}

export async function overview(root: string): Promise<Overview> {
  const { isRepo, problem } = await findRepo(root);
  if (!isRepo) return { ...withoutRepo(problem), branch: '', status: null, log: null };
  const [branch, changes, commits] = await Promise.all([
    gitSafe(root, ['rev-parse', '--abbrev-ref', 'HEAD']),
    status(root),
    log(root, DEFAULT_COMMITS),
  ]);
  return { ok: true, isRepo: true, branch: branch ?? '', status: changes, log: commits };
}
