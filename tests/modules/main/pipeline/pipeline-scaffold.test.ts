import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { gateVerdict } from '../../../../app/modules/main/brain/cockpit/pipeline-signals';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import { installHook, scaffold } from '../../../../app/modules/main/pipeline/pipeline-scaffold';
import { onLinux } from '../../../on-linux';

const USER_FILES = ['rules', 'selfcheck', 'preflight', 'assertions', 'observations'].map(
  name => `🌐 G-${name}.md`,
);
const PROJECT_FILES = [
  '🏗 .vqr/preflight.md',
  '🏗 .vqr/selfcheck.md',
  '🏗 .vqr/assertions/README.md',
  '🏗 .vqr/memory/L3-project.md',
  '🏗 .vqr/memory/L4-rules.md',
];
const GATE = '🏗 .vqr/gate/precommit-check.py';
const NO_GIT = { ok: true, status: 'no-git', note: '还没建 Git 仓库，钩子未装（建库后再调一次即可）' };

let root: string;
let brain: string;
const kit = { ...kitRoots };

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'project-'));
  brain = join(root, '..', `brain-${Date.now()}`);
  vi.stubEnv('VQR_USER_BRAIN', ` ${brain} `);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  Object.assign(kitRoots, kit);
});

const textOf = (path: string) => readFileSync(join(root, path), 'utf8');
const git = (args: string[], env: NodeJS.ProcessEnv = process.env) => {
  const run = spawnSync('git', ['-C', root, '-c', 'user.name=x', '-c', 'user.email=x', ...args], {
    encoding: 'utf8',
    env,
  });
  return { ok: run.status === 0, output: run.stdout + run.stderr };
};

onLinux('lays the brain files and the gate, and keeps what is there', () => {
  const all = [...USER_FILES, ...PROJECT_FILES, GATE];
  expect(scaffold(root)).toEqual({ ok: true, created: all, skipped: [], errors: [], hook: NO_GIT });
  expect(readFileSync(join(brain, 'G-rules.md'), 'utf8')).toContain('# 我的全局规则');

  writeFileSync(join(root, '.vqr/preflight.md'), 'mine');
  writeFileSync(join(root, '.vqr/gate/precommit-check.py'), 'old');
  git(['init']);
  expect(scaffold(root)).toEqual({
    ok: true,
    created: [`${GATE}（已升级）`],
    skipped: [...USER_FILES, ...PROJECT_FILES],
    errors: [],
    hook: { ok: true, status: 'installed' },
  });
  expect(textOf('.vqr/preflight.md')).toBe('mine');
  expect(scaffold(root)).toMatchObject({ created: [], skipped: all, hook: { ok: true, status: 'updated' } });
});

it('goes on after a failure, and without a brain folder, a template or the gate', () => {
  vi.stubEnv('VQR_USER_BRAIN', '');
  vi.spyOn(app, 'getPath').mockImplementation(() => {
    throw new Error('no shell');
  });
  const templates = createRequire(import.meta.url)(
    '../../../../dist/app/modules/main/brain/templates/brain-templates.js',
  );
  const { RULES_TPL } = templates;
  templates.RULES_TPL = undefined;
  Object.assign(kitRoots, { resources: undefined, base: undefined });
  mkdirSync(join(root, '.vqr'));
  writeFileSync(join(root, '.vqr/assertions'), 'a file in the way');
  try {
    expect(scaffold(root)).toEqual({
      ok: false,
      created: PROJECT_FILES.filter(label => !label.includes('assertions')),
      skipped: [],
      errors: [
        expect.stringMatching(/^🏗 \.vqr\/assertions\/README\.md: E/),
        '找不到 ai/brain-kit/precommit-check.py（闸门本体缺失）',
      ],
      hook: NO_GIT,
      note: '用户全局层目录不可用（非桌面环境），已跳过 G-*.md',
    });
  } finally {
    templates.RULES_TPL = RULES_TPL;
  }
  expect(textOf('.vqr/memory/L4-rules.md')).toBe('# 项目铁律\n\n');
  expect(scaffold('')).toEqual({
    ok: false,
    created: [],
    skipped: [],
    errors: ['拿不到项目目录'],
    hook: null,
  });
});

it("never replaces the user's own hook", () => {
  mkdirSync(join(root, '.git/hooks'), { recursive: true });
  writeFileSync(join(root, '.git/hooks/pre-commit'), 'lint');
  expect(installHook(root)).toMatchObject({
    ok: true,
    status: 'conflict',
    note: expect.stringContaining('pre-commit.vqr'),
  });
  expect(textOf('.git/hooks/pre-commit')).toBe('lint');
  const gate = textOf('.git/hooks/pre-commit.vqr');
  expect(gate).toMatch(/^#!\/bin\/sh\n# .*VQR 编程模式 · 提交闸门/);
  // As the note advises.
  const merged = `#!/bin/sh\nnpm run lint\n${gate}`;
  writeFileSync(join(root, '.git/hooks/pre-commit'), merged);
  expect(installHook(root)).toMatchObject({ status: 'conflict' });
  expect(textOf('.git/hooks/pre-commit')).toBe(merged);

  rmSync(join(root, '.git'), { recursive: true });
  writeFileSync(join(root, '.git'), 'gitdir: elsewhere');
  expect(installHook(root)).toEqual({ ok: false, error: expect.stringMatching(/^装钩子失败: E/) });
});

onLinux('says so when git runs other hooks than those of the repository', () => {
  git(['init']);
  git(['config', 'core.hooksPath', '.husky/_']);
  expect(installHook(root)).toMatchObject({
    status: 'conflict',
    note: expect.stringContaining(join(root, '.husky/_')),
  });
  expect(existsSync(join(root, '.git/hooks/pre-commit'))).toBe(false);
});

onLinux('reaches the hooks that a linked work tree shares, and has none below the top', () => {
  git(['init']);
  git(['commit', '--allow-empty', '-m', 'x']);
  git(['worktree', 'add', 'linked']);
  expect(installHook(join(root, 'linked'))).toEqual({ ok: true, status: 'installed' });
  expect(installHook(root)).toEqual({ ok: true, status: 'updated' });
  scaffold(join(root, 'linked'));
  git(['-C', 'linked', 'commit', '--allow-empty', '-m', 'x']);
  expect(gateVerdict(join(root, 'linked'))).toMatchObject({ pass: true });
  expect(gateVerdict(root)).toBeUndefined();
  mkdirSync(join(root, 'sub'));
  expect(installHook(join(root, 'sub'))).toEqual({
    ok: true,
    status: 'no-git',
    note: expect.stringContaining('子文件夹'),
  });
});

onLinux('has git ask the gate before a commit, by the user’s own rules, too', () => {
  brain = join(root, "o'neil $HOME");
  vi.stubEnv('VQR_USER_BRAIN', brain);
  git(['init']);
  scaffold(root);
  vi.stubEnv('VQR_USER_BRAIN', '');
  writeFileSync(join(brain, 'G-assertions.md'), '- `*.js` 禁止出现 `var `\n');
  writeFileSync(join(root, '.vqr/assertions/项目断言.md'), '- `*.js` 禁止出现 `eval(`\n');
  writeFileSync(join(root, 'a.js'), 'var a = eval("1")');
  git(['add', 'a.js']);
  const refused = git(['commit', '-m', 'x']);
  expect(refused.ok).toBe(false);
  for (const word of ['eval(', 'var ']) expect(refused.output).toContain(`a.js 禁止出现 ${word}`);
  writeFileSync(join(root, 'a.js'), '1');
  git(['add', 'a.js']);
  expect(git(['commit', '-m', 'x'])).toEqual({ ok: true, output: expect.stringContaining('[闸门] 通过') });
});

onLinux('lets commits through without a Python that runs, or without the gate', () => {
  git(['init']);
  scaffold(root);
  const programs = mkdtempSync(join(tmpdir(), 'programs-'));
  for (const name of ['git', 'sh']) {
    symlinkSync(spawnSync('which', [name], { encoding: 'utf8' }).stdout.trim(), join(programs, name));
  }
  // What Windows has in place of a Python that isn't installed.
  writeFileSync(join(programs, 'python'), '#!/bin/sh\necho Python was not found\nexit 9', { mode: 0o755 });
  const commit = ['commit', '--allow-empty', '-m', 'x'];
  expect(git(commit, { PATH: programs })).toEqual({
    ok: true,
    output: expect.stringContaining('[闸门] 找不到 python，跳过检查（放行）'),
  });
  rmSync(join(root, '.vqr/gate'), { recursive: true });
  expect(git(commit)).toEqual({
    ok: true,
    output: expect.stringContaining('[闸门] 找不到 .vqr/gate/precommit-check.py，跳过检查（放行）'),
  });
  expect(existsSync(join(root, '.git/vqr-gate-last.txt'))).toBe(false);
});
