// Linux only: it needs git.
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import {
  commitInstallArtifacts,
  DEFAULT_GITIGNORE,
  ensureGitReady,
  findGit,
  initRepo,
  legacyGitHint,
  type Step,
} from '../../../../../app/modules/main/brain/git/brain-git-guard';
import { putPrograms } from '../../../../programs';
import { makeProject, makeRepository } from '../../../../project';

afterEach(() => {
  vi.unstubAllEnvs();
});

/** A git that fails where the shell's condition holds; $* are its arguments. */
const failingGit = (condition: string) =>
  join(
    putPrograms({ 'failing-git': `if ${condition}; then echo "fatal: no" >&2; exit 1; fi\nexec git "$@"` }),
    'failing-git',
  );

it('makes a repository with an ignore list and a first commit', async () => {
  const { root, git, write } = makeProject();
  write('src/a.js', '.env', 'node_modules/x.js', '.vqr/.mcp-token');
  const steps: Step[] = [];
  expect(await initRepo(root, 'git', steps)).toEqual({ ok: true, created: true, committed: true });
  expect(steps).toEqual([
    { step: 'git 仓库', ok: true, detail: '已建 git 仓库 + 首次提交（含 .gitignore）' },
  ]);
  expect(readFileSync(join(root, '.gitignore'), 'utf8')).toBe(DEFAULT_GITIGNORE);
  expect(git('log', '--format=%an: %s', '--name-only')).toBe(
    'VQR: chore: 项目初始化（VQR 共享大脑接入）\n\n.gitignore\nsrc/a.js\n',
  );
});

it('completes an ignore list, once, and leaves the user’s lines as they are', async () => {
  const { root, git, write } = makeProject();
  const own = Buffer.concat([
    Buffer.from([0x23, 0xd6, 0xd0, 0x0d, 0x0a]),
    Buffer.from('.env.local\r\n.vscode/*\r\n!.vscode/settings.json\r\n/node_modules\r\n# .vqr/.mcp-token'),
  ]);
  writeFileSync(join(root, '.gitignore'), own);
  write('.env', '.vscode/settings.json', '.vqr/.mcp-token');
  await initRepo(root, 'git');
  const list = readFileSync(join(root, '.gitignore'));
  expect(list.subarray(0, own.length)).toEqual(own);
  const added = list.subarray(own.length).toString().split('\n');
  expect(added.slice(0, 3)).toEqual(['', '# 🍞 VQR 接入时补充', 'node_modules/']);
  expect(added).toContain('.env');
  expect(added).not.toContain('.vscode/');
  expect(git('ls-files')).toBe('.gitignore\n.vscode/settings.json\n');

  rmSync(join(root, '.git'), { recursive: true });
  await initRepo(root, 'git');
  expect(readFileSync(join(root, '.gitignore'))).toEqual(list);
});

it('tries a second way to make a repository, and tells what git says', async () => {
  const steps: Step[] = [];
  const first = failingGit('echo "$*" | grep -q " init$"');
  expect(await initRepo(makeProject().root, first, steps)).toMatchObject({
    ok: true,
    firstError: 'fatal: no | 退出码 1',
  });
  expect(steps[0]!.detail).toBe(
    '首次 `git init` 失败（fatal: no | 退出码 1），已用 `git init -b main` 兜底成功',
  );

  const { root } = makeProject();
  const both = await initRepo(root, failingGit('true'), steps);
  expect(both).toMatchObject({ ok: false, reason: 'init-failed', stderr: 'fatal: no | 退出码 1' });
  expect('reasonText' in both && both.reasonText.split('\n')).toMatchObject({
    length: 6,
    1: '   第一次：fatal: no | 退出码 1',
    3: `   工作区：${root}`,
  });
  expect(steps.at(-1)).toMatchObject({ ok: false });

  const uncommitted = failingGit('echo "$*" | grep -q " commit "');
  expect(await initRepo(makeProject().root, uncommitted, steps)).toMatchObject({
    ok: true,
    committed: false,
  });
  expect(steps.slice(-2).map(({ detail }) => detail)).toEqual([
    '仓库已建，但首次提交未完成（fatal: no | 退出码 1）——可稍后手动提交',
    '已建 git 仓库',
  ]);
});

it('asks before it makes a repository and never touches one that is there', async () => {
  const { root, git, write } = makeProject();
  expect(await ensureGitReady(root)).toMatchObject({ ok: false, needUserConsent: true, reason: 'no-repo' });
  expect(await legacyGitHint(root)).toMatch(/建议补建仓库。$/);
  git('init', '-q');
  write('a');
  expect(await ensureGitReady(root, [], true)).toEqual({ ok: true, gitCmd: 'git', noCommit: true });
  expect(await legacyGitHint(root)).toBeNull();
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  expect(await legacyGitHint(root)).toContain('safe.directory');
  vi.unstubAllEnvs();

  expect(await commitInstallArtifacts(root)).toEqual({ ok: true, committed: true, detail: 'committed' });
  expect(await commitInstallArtifacts(root)).toEqual({ ok: true, committed: false, detail: 'clean' });
  expect(await ensureGitReady(root, [], true)).toEqual({ ok: true, gitCmd: 'git' });
  git('config', 'gpg.program', 'false');
  git('config', 'commit.gpgSign', 'true');
  write('a');
  expect(await commitInstallArtifacts(root)).toMatchObject({ reason: 'commit-failed' });
});

it('says so when there is no git that runs', async () => {
  const { root } = makeProject();
  const repository = makeRepository().root;
  vi.stubEnv('PATH', putPrograms({ git: 'exit 1' }));
  expect(await findGit()).toBeNull();
  expect(await ensureGitReady(root)).toMatchObject({ reason: 'no-git-binary' });
  expect(await legacyGitHint(root)).toMatch(/建议安装 Git 后补建仓库。$/);
  expect(await commitInstallArtifacts(repository)).toMatchObject({ reason: 'no-git' });
});
