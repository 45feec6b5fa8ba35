// Prepares a project's repository: the commit gate and half of the stations can't do without one. None is made before
// the user has agreed.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../../common/error-text';
import { programDir } from '../../../../program';
import { replaceFile } from '../../files/replace-file';
import { nameAuthor } from './author';
import { DEFAULT_GITIGNORE } from './brain-gitignore-template';
import { makeCommit } from './make-commit';
import { findRepo, inTurn } from './repository';
import { excludeRunFiles } from './run-files';
import { type Git, type GitRun, gitIn, runGit, wordsOf } from './run-git';

export { DEFAULT_GITIGNORE };

/** What was done, for the caller to show. */
export interface Step {
  step: string;
  ok: boolean;
  detail: string;
}

function note(steps: Step[] | undefined, step: string, detail: string, ok = true): void {
  if (Array.isArray(steps)) steps.push({ step, ok, detail });
}

const REPOSITORY = 'git 仓库';
const SETUP = '接入产物落库';

/** A git of the program's own comes first. None when the machine has no git that runs. */
export async function findGit(): Promise<string | null> {
  const own = [join(programDir, 'modules'), process.resourcesPath]
    .filter(Boolean)
    .map(folder => join(folder, 'deps', 'git', 'cmd', 'git.exe'))
    .find(path => existsSync(path));
  if (own) return own;
  for (const program of ['git', 'git.exe']) {
    const { ok, out } = await runGit('.', ['--version'], { program, timeoutMs: 5000 });
    if (ok && /^git version/i.test(out.trim())) return program;
  }
  return null;
}

/** A folder inside another repository has none of its own. */
export const hasRepo = (root: string): boolean => existsSync(join(root, '.git'));

export interface Created {
  ok: true;
  created: true;
  committed: boolean;
  /** Why the first commit failed. */
  commitError?: string;
  /** Of the first attempt, when only the second one went well. */
  firstError?: string;
}
export interface NotCreated {
  ok: false;
  created: false;
  reason: 'init-failed';
  reasonText: string;
  stderr: string;
}
export type Readiness =
  | ((Created | NotCreated) & { gitCmd: string })
  | { ok: true; gitCmd: string; noCommit?: true }
  | { ok: false; needUserConsent: false; reason: 'no-git-binary'; reasonText: string }
  | { ok: false; needUserConsent: true; gitCmd: string; reason: 'no-repo'; reasonText: string };

/** A new repository is made only with `autoInit`: the user has agreed to it. */
export async function ensureGitReady(root: string, steps?: Step[], autoInit = false): Promise<Readiness> {
  const gitCmd = await findGit();
  if (!gitCmd) {
    note(steps, REPOSITORY, '本机未检测到 git —— 请先安装 Git（VQR 会在首次接入时自动安装）', false);
    return { ok: false, needUserConsent: false, reason: 'no-git-binary', reasonText: NO_GIT };
  }
  if (hasRepo(root)) {
    const head = await runGit(root, ['rev-parse', 'HEAD'], { program: gitCmd, timeoutMs: 8000 });
    if (head.ok) {
      note(steps, REPOSITORY, '已有 git 仓库（含提交历史），直接接入');
      return { ok: true, gitCmd };
    }
    note(steps, REPOSITORY, '已有 git 仓库但还没有首次提交 —— 建议做一次初始提交');
    return { ok: true, gitCmd, noCommit: true };
  }
  if (!autoInit) {
    note(steps, REPOSITORY, '项目还不是 git 仓库 —— 需要先建仓库才能接入（拒绝将中止接入）', false);
    return { ok: false, needUserConsent: true, gitCmd, reason: 'no-repo', reasonText: NO_REPOSITORY };
  }
  return { ...(await initRepo(root, gitCmd, steps)), gitCmd };
}

const NO_GIT =
  '本机没有 git。VQR 的提交闸门与 6 道工序依赖它，请先安装 Git 后重试（VQR 自带的依赖安装可自动完成）。';
const NO_REPOSITORY =
  'VQR 的提交闸门与 6 道工序（改码/改码质量/变更日志/文档联动/规则生长/闸门提交）依赖 git 才能工作。没有仓库时，这几道工序永远无法完成 —— 流水线会一直卡住。建仓库之后你可以：改错了随时回退 / 看到 AI 每次改了什么 / 享受完整流程保护。';

const SETUP_MS = 60_000;

/** Makes the repository, its ignore list and a first commit of all that is there. */
export const initRepo = (root: string, gitCmd: string, steps?: Step[]): Promise<Created | NotCreated> =>
  inTurn(root, async () => {
    const git = gitIn(root, { program: gitCmd, timeoutMs: SETUP_MS });
    const first = await git('init');
    const firstError = first.ok ? '' : errorText(first);
    if (firstError) {
      const second = await git('init', '-b', 'main');
      if (!second.ok) return notCreated(root, firstError, errorText(second), steps);
      const detail = `首次 \`git init\` 失败（${firstError.slice(0, 120)}），已用 \`git init -b main\` 兜底成功`;
      note(steps, REPOSITORY, detail);
    }
    await git('config', 'core.quotepath', 'false');
    try {
      await completeIgnoreList(root);
    } catch (error) {
      return notCreated(root, firstError, messageOf(error), steps);
    }
    const failed = await commitFirst(root, git);
    if (failed) {
      const [reason] = errorText(failed).split('\n');
      note(steps, REPOSITORY, `仓库已建，但首次提交未完成（${reason!.slice(0, 80)}）——可稍后手动提交`);
    }
    note(steps, REPOSITORY, `已建 git 仓库${failed ? '' : ' + 首次提交（含 .gitignore）'}`);
    const commitError = failed && wordsOf(failed);
    return { ok: true, created: true, committed: !failed, commitError, ...(firstError && { firstError }) };
  });

const errorText = ({ err, out, failure }: GitRun) =>
  [err, out, failure]
    .map(text => text.trim())
    .filter(Boolean)
    .join(' | ')
    .slice(0, 400);

function notCreated(root: string, first: string, error: string, steps?: Step[]): NotCreated {
  const detail = error.slice(0, 400);
  note(steps, REPOSITORY, `建仓库失败：${detail.slice(0, 120)}`, false);
  const reasonText = [
    'git init 失败（两次尝试）',
    `第一次：${first.slice(0, 200) || '(无输出)'}`,
    `兜底 \`-b main\`：${detail}`,
    `工作区：${root}`,
    '【怎么自查】① 该目录是否可写（试试在里面新建个文件） ② 是否已有隐藏的 `.git`（`dir .git`） ③ 杀毒软件是否拦了 git。',
    '【兜底】手动在该目录执行 `git init -b main` 后，再调 `git_commit` 即可继续流水线。',
  ].join('\n   ');
  return { ok: false, created: false, reason: 'init-failed', reasonText, stderr: detail };
}

/** The user's own lines stay as they are, whatever their encoding. */
async function completeIgnoreList(root: string): Promise<void> {
  const file = join(root, '.gitignore');
  if (!existsSync(file)) return replaceFile(file, DEFAULT_GITIGNORE);
  const list = await readFile(file);
  const text = list.toString('utf8');
  const lines = text.split('\n').map(line => line.trim());
  // A part of a line counts, so that `.vscode/*` with its exceptions stays in force. Yet `.env.local` is not `.env`,
  // which holds secrets.
  const isListed = (pattern: string) =>
    pattern === '.env' ? lines.includes(pattern) : text.includes(pattern);
  const missing = DEFAULT_GITIGNORE.split('\n').filter(
    line => line && !line.startsWith('#') && !isListed(line),
  );
  if (missing.length === 0) return;
  const addition = `\n# 🍞 VQR 接入时补充\n${missing.join('\n')}\n`;
  await replaceFile(file, Buffer.concat([list, Buffer.from(addition)]));
}

/** Hooks are skipped: what the brain lays down is no work of the agent. Answers the run that failed, if one did. */
async function commitFirst(root: string, git: Git): Promise<GitRun | undefined> {
  await excludeRunFiles(root);
  const staged = await git('add', '-A');
  if (!staged.ok) return staged;
  const unnamed = await nameAuthor(git);
  if (unnamed) return unnamed;
  const subject = 'chore: 项目初始化（VQR 共享大脑接入）';
  const run = await makeCommit(git, () => git('commit', '-m', subject, '--no-verify'));
  return run.ok ? undefined : run;
}

/** For the cockpit; null where git opens a repository, be it one around the project, as the caller may know already. */
export async function legacyGitHint(root: string, isOpen = false): Promise<string | null> {
  if (isOpen) return null;
  if (hasRepo(root)) return (await findRepo(root)).problem ?? null;
  return (await findGit())
    ? '本项目不是 git 仓库 → 提交闸门与 6 道工序不可用（流水线走不完）。建议补建仓库。'
    : '本项目不是 git 仓库（且本机未装 git）→ 提交闸门与 6 道工序不可用。建议安装 Git 后补建仓库。';
}

export interface SetupCommit {
  ok: boolean;
  committed: boolean;
  reason?: 'no-git' | 'no-repo' | 'commit-failed';
  detail?: string;
}

/** Commits what the brain's setup has written, with whatever else waits there: a clean start. */
export async function commitInstallArtifacts(root: string, steps?: Step[]): Promise<SetupCommit> {
  const program = await findGit();
  if (!program) {
    note(steps, SETUP, '本机未装 git，跳过', false);
    return { ok: false, committed: false, reason: 'no-git' };
  }
  if (!hasRepo(root)) {
    note(steps, SETUP, '非 git 仓库，跳过', false);
    return { ok: false, committed: false, reason: 'no-repo' };
  }
  return inTurn(root, () => commitSetup(root, gitIn(root, { program, timeoutMs: SETUP_MS }), steps));
}

async function commitSetup(root: string, git: Git, steps?: Step[]): Promise<SetupCommit> {
  const fail = (run: GitRun): SetupCommit => {
    const detail = errorText(run).split('\n')[0]!.slice(0, 100);
    note(steps, SETUP, `落库未完成（${detail}）—— 可稍后在项目里手动提交`, false);
    return { ok: false, committed: false, reason: 'commit-failed', detail };
  };
  await excludeRunFiles(root);
  const staged = await git('add', '-A');
  if (!staged.ok) return fail(staged);
  const changes = await git('status', '--porcelain');
  if (changes.ok && !changes.out.trim()) {
    note(steps, SETUP, '无待提交的接入产物（已干净）');
    return { ok: true, committed: false, detail: 'clean' };
  }
  await nameAuthor(git);
  const subject = 'chore: VQR 共享大脑接入产物（骨架/记忆/闸门/文档）';
  const run = await makeCommit(git, () => git('commit', '-m', subject, '--no-verify'));
  if (!run.ok) return fail(run);
  note(steps, SETUP, '接入产物已落库（git status 现在是干净的）');
  return { ok: true, committed: true, detail: 'committed' };
}
