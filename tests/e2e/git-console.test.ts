// The git console as the page uses it, on files whose names mean something to git or to a shell. What a file's case
// says is asked of git itself.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { makeRepository } from '../project';
import { type Program, startProgram } from './program';

const ODD_NAMES = [
  '[id].tsx',
  'a -> b.txt',
  'two  blanks .txt',
  '中文 “名”.txt',
  '"quoted".txt',
  ':(top)x',
  '-rf',
  '*',
  "it's $HOME.txt",
];
/** What the odd names would also mean as patterns or in parts. */
const BYSTANDERS = ['i.tsx', 'd.tsx', 'b.txt', 'a', 'x', 'quoted.txt'];

let cloud: Cloud;
let program: Program;
let page: Page;

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  page = await program.page('/chat?desktop=1');
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

interface Answer {
  ok: boolean;
  error?: string;
  diff: string;
  files: { path: string; untracked: boolean }[];
  commits: { hash: string }[];
}
const ask = (member: string, root: string, argument?: object) =>
  page.evaluate(
    `vqrDesktop.${member}(${JSON.stringify({ rootPath: root })}, ${JSON.stringify(argument)})`,
  ) as Promise<Answer>;

it.each([
  ['the top of its repository', ''],
  ['a folder further down', 'apps/[shop] 店/'],
])('does to a file what it says and nothing to others, with a project at %s', async (_place, folder) => {
  const all = [...ODD_NAMES, ...BYSTANDERS].map(name => folder + name);
  const { root: top, git, write } = makeRepository(...all, `${folder}.vqr/gate`, 'i.tsx', 'README');
  const root = join(top, folder);
  const listed = (...args: string[]) =>
    git(...args, '-z')
      .split('\0')
      .filter(Boolean)
      .sort();
  const changed = () => listed('ls-files', '--modified');
  const act = (action: string, fields: object) => ask('brainGitOps', root, { action, ...fields });
  const start = git('rev-parse', 'HEAD');

  for (const name of ODD_NAMES) {
    const path = folder + name;
    write(...all, 'i.tsx');
    const before = changed();
    const others = before.filter(other => other !== path);
    const { files } = await ask('brainGitStatus', root);
    expect(files.map(file => file.path).sort()).toEqual(before);
    expect((await ask('brainGitDiff', root, { file: path })).diff).toBe(
      git('-c', 'core.quotepath=false', 'diff', '--', `:(literal)${path}`).trim(),
    );

    expect(await act('discardFile', { file: path })).toMatchObject({ ok: true, action: 'restored' });
    expect(changed()).toEqual(others);
    write(path);
    expect(await act('commit', { message: name, files: [path] })).toMatchObject({ ok: true, committed: 2 });
    expect(listed('show', '--name-only', '--format=', 'HEAD')).toEqual([path]);
    expect(changed()).toEqual(others);
  }

  const fresh = ODD_NAMES.map(name => `${folder}${name}.new`);
  write(...fresh);
  for (const path of fresh) {
    const untracked = listed('ls-files', '--others');
    expect(await act('discardFile', { file: path })).toMatchObject({ ok: true, action: 'deleted' });
    expect(listed('ls-files', '--others')).toEqual(untracked.filter(other => other !== path));
  }

  git('checkout', '--', 'i.tsx');
  expect(await act('discardAll', { confirm: true })).toMatchObject({ ok: true });
  expect(git('status', '--porcelain')).toBe('');
  const { commits } = await ask('brainGitLog', root);
  const hash = commits[ODD_NAMES.length - 1]!.hash;
  expect(await act('rollback', { hash })).toMatchObject({ needConfirm: true, willRevert: ODD_NAMES.length });
  expect(await act('rollback', { hash, confirm: true })).toMatchObject({ ok: true });
  expect(git('diff', start.trim(), 'HEAD')).toBe('');
});

it('answers every request that it refuses', async () => {
  const { root, write } = makeRepository();
  expect(await ask('brainGitOverview', root)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^该项目未接入共享大脑/),
  });
  write('.vqr/gate');
  expect(await ask('brainGitOverview', ` ${root} `)).toMatchObject({ ok: true, branch: 'main' });
  const refusals = [' Commit', '', undefined].map(action => ask('brainGitOps', root, { action }));
  expect((await Promise.all(refusals)).map(({ error }) => error)).toEqual(
    ['Commit', '(空)', '(空)'].map(
      action => `未知操作：${action} —— 可用：commit / discardFile / discardAll / rollback`,
    ),
  );
  for (const [path, error] of [
    ['', '缺少项目路径'],
    ['shop', '项目路径必须是绝对路径'],
    [join(root, 'shop'), `项目路径不存在: ${join(root, 'shop')}`],
    [join(root, '.vqr', 'gate'), '项目路径不是目录'],
  ] as const) {
    expect(await ask('brainGitStatus', path)).toEqual({ ok: false, error });
  }
});
