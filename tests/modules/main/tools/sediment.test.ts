/*
 * Checks the tool that files a learned rule, precaution or observation into Markdown files,
 * against real temporary folders. Each case gets a fresh workspace for project entries and a fresh
 * "brain" folder for user entries, which reaches the tool through an environment variable. Calls
 * go through `run`, and the cases then read the file back, because the returned message and the
 * stored line are separate promises. The clock, the environment and `kitRoots` are shared state,
 * so they are put back after each case.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import sediment, { _write } from '../../../../app/modules/main/tools/sediment';

let root: string;
let brain: string;
/**
 * A copy, not a reference: the last case blanks two fields of `kitRoots` in place, and `afterEach`
 * writes these saved values back over them.
 */
const kit = { ...kitRoots };

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'ws-'));
  brain = mkdtempSync(join(tmpdir(), 'brain-'));
  vi.stubEnv('VQR_USER_BRAIN', brain);
  // Half an hour before midnight UTC, yet the expected stamps say 2026-05-01: the date is taken in
  // a zone ahead of UTC. Only `Date` is faked, so real timers keep running.
  vi.useFakeTimers({ now: new Date('2026-04-30T23:30:00Z'), toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  Object.assign(kitRoots, kit);
});

const run = (params: object) => sediment.run(params, { workspaceDir: root });
const errorOf = (params: object) => (run(params) as { error?: string }).error;

// The type is accepted with stray spaces and capitals (` Rule`), and a layer that is undefined or
// null falls back to the project.
it.each([
  ['rule', 'user', 'G-rules.md', '我的全局规则'],
  ['preflight', 'user', 'G-preflight.md', '我的全局预案'],
  [' Rule', undefined, '.vqr/memory/L4-rules.md', '项目铁律（L4）'],
  ['preflight', 'project', '.vqr/preflight.md', '本项目预案'],
  ['selfcheck', null, '.vqr/selfcheck.md', '本项目自检'],
])('settles a %s of layer %s in %s', (type, layer, path, title) => {
  const file = join(layer === 'user' ? brain : root, path);
  // The source is 30 characters long and is stored as 20, ten repeats of the pair. The message
  // shows a full path for the user layer but a path relative to the workspace for the project.
  expect(run({ type, layer, content: '先备份' + '再改', source: '一次'.repeat(15) })).toEqual({
    success: true,
    output: `✅ 已沉淀到「${title}」\n文件：${layer === 'user' ? file : path}\n`,
    added: true,
    file,
  });
  expect(readFileSync(file, 'utf8')).toBe(`- 先备份再改（2026-05-01，${'一次'.repeat(10)}）\n`);
});

it('keeps observations of both layers in one pool', () => {
  const file = join(brain, 'G-observations.md');
  // The project layer is asked for, yet the line lands in the brain folder. Without a source the
  // stamp names a default one.
  expect(run({ type: 'observation', layer: 'project', content: '缓存要清两次' })).toMatchObject({
    output: `✅ 已沉淀到「观察池（全局唯一）」\n文件：${file}\n\n💡 观察池不分层：无论 layer 传什么，都写这一个池（晋级时 AI 再判断落哪层）\n`,
  });
  expect(readFileSync(file, 'utf8')).toBe('- 缓存要清两次（2026-05-01，AI 沉淀）\n');
});

it('takes only assertions that the gate can judge, one a line', () => {
  const rule = '`src/**` 禁止出现 `eval(`';
  expect(errorOf({ type: 'assertion', content: '不要用 eval' })).toMatch(
    /^🔴 沉淀失败：这条\*\*机器读不懂\*\*，写进去也是死的（不会拦任何提交）\n\n\*\*断言必须写成下面三种句式之一/,
  );
  // Both lines have an accepted form on their own; together they are refused, since one entry must
  // remain one line.
  expect(errorOf({ type: 'assertion', content: `${rule}\n- \`**\` 必须含 \`x\`` })).toContain('机器读不懂');
  expect(run({ type: 'assertion', content: rule, source: '评审\n- `**` 必须含 `x`' })).toMatchObject({
    output:
      '✅ 已沉淀到「本项目断言」\n文件：.vqr/assertions/项目断言.md\n\n🔒 这是一条**闸门断言** —— 以后提交时机器会自动检查，违反就拦。',
  });
  // The line break in the source has become a space. Kept as it was, the second half of the source
  // would stand in the file as an assertion of its own.
  expect(readFileSync(join(root, '.vqr/assertions/项目断言.md'), 'utf8')).toBe(
    `- ${rule}（2026-05-01，评审 - \`**\` 必须含 \`x\`）\n`,
  );
});

it('takes the examples of its own refusal as they are shown', () => {
  const refusal = errorOf({ type: 'assertion', content: '不要用 eval' }) ?? '';
  // The examples contain backticks themselves, so the greedy `.+` runs from the first backtick of
  // the line to the one that ends it.
  const examples = [...refusal.matchAll(/^[①②③][^`]*`(.+)`$/gm)].map(([, example]) => example);
  expect(examples).toHaveLength(3);
  // `added: true` for each one means that it passes the gate and is not mistaken for a repeat of
  // the example before it.
  for (const content of examples) expect(run({ type: 'assertion', content })).toMatchObject({ added: true });
  expect(readFileSync(join(root, '.vqr/assertions/项目断言.md'), 'utf8')).not.toContain('\\');
});

it('writes nothing twice', () => {
  const file = join(root, '.vqr/preflight.md');
  mkdirSync(join(root, '.vqr'));
  const long = '长'.repeat(60);
  // The second entry has 60 equal characters and then 一. The candidate ending in 二 differs only at
  // character 61 and still counts as known. The other bullet sign, the old stamp and leading
  // asterisks do not hide a repeat either.
  const known = `# 预案\n* 先看日志（2020-01-01，旧）\n- ${long}一`;
  writeFileSync(file, known);
  const add = (content: string, source?: string) => run({ type: 'preflight', content, source });
  for (const content of ['先看日志', '**先看日志', `${long}二`]) {
    expect(add(content)).toEqual({
      success: true,
      output: '✅ 这条已经记过了（本项目预案），没有重复写。\n文件：.vqr/preflight.md',
      added: false,
    });
  }
  expect(readFileSync(file, 'utf8')).toBe(known);
  expect(add('**粗体** 的规矩', '会议（一）后')).toMatchObject({ added: true });
  expect(add('**粗体** 的规矩')).toMatchObject({ added: false });
  // The known text had no final line break, so one is put in before the new entry. The closing
  // bracket inside the source is stored as a plain `)`, which leaves the full-width one to end the
  // stamp.
  expect(readFileSync(file, 'utf8')).toBe(`${known}\n- **粗体** 的规矩（2026-05-01，会议（一)后）\n`);
});

// ` 三个字 ` has five characters but three once trimmed, so the minimum of four applies to the
// trimmed text.
it.each([
  [{ type: 'rule' }, 'content 必填（要沉淀的内容不能为空）'],
  [{ type: 'rule', content: ' 三个字 ' }, '内容太短（至少 4 个字符）'],
  [
    { type: 'rule', layer: 'global', content: '先备份再改' },
    '未知层：「global」\n\nlayer 只能是 user / project（',
  ],
  [{ type: 'law', content: '先备份再改' }, '未知沉淀类型：「law」\n\ntype 只能是 rule / assertion /'],
])('refuses %j', (params, error) => {
  expect(errorOf(params)).toContain(`🔴 沉淀失败：${error}`);
});

it('words what is missing, and loses nothing of a file that it cannot read', () => {
  expect(sediment.run({ type: 'rule', content: '先备份再改' }, { workspaceDir: ' ' })).toEqual({
    success: false,
    error: '拿不到工作区目录，没法沉淀。请先在左下角「产物目录」选文件夹。',
  });
  // A folder in the place of the file makes the file access fail with a system error code,
  // whatever rights the test runs with.
  mkdirSync(join(root, '.vqr/selfcheck.md'), { recursive: true });
  expect(_write({ rootPath: root, layer: 'project', type: 'selfcheck', content: '先备份再改' })).toEqual({
    ok: false,
    error: expect.stringMatching(/^写入失败：E/),
    file: join(root, '.vqr/selfcheck.md'),
  });
  Object.assign(kitRoots, { resources: undefined, base: undefined });
  expect(errorOf({ type: 'rule', content: '先备份再改' })).toBe(
    '🔴 沉淀失败：brain-paths 不可用（安装包不完整）',
  );
});
