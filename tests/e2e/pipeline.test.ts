// A whole coding task, as the agent does it through the page: from the first refused write to the last station.
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { localDate } from '../../app/common/logger';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { type Program, startProgram } from './program';

let cloud: Cloud;
let program: Program;
let page: Page;
let project: string;

const git = (...args: string[]) => execFileSync('git', ['-C', project, ...args], { encoding: 'utf8' });

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  project = join(program.home, 'shop');
  mkdirSync(join(project, 'src'), { recursive: true });
  writeFileSync(join(project, 'src', 'price.js'), 'exports.total = sum => sum;\n');
  writeFileSync(
    join(project, 'src', 'cart.js'),
    "const { total } = require('./price');\nconsole.log(total(100));\n",
  );
  git('init', '-q');
  git('config', 'user.name', 'Developer');
  git('config', 'user.email', 'developer@example.com');
  git('add', '.');
  git('commit', '-qm', 'shop');

  page = await program.page('/chat?desktop=1');
  await page.click('.access-bar > button');
  await page.fill('.folder-panel input', project);
  await page.press('.folder-panel input', 'Enter');
  await page.getByTitle('任务类型').selectOption('编程');
  await page.getByText('改用 JSON').click();
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

interface Result {
  success: boolean;
  output?: string;
  error?: { code: string };
  [field: string]: unknown;
}

const results = () =>
  cloud.received
    .filter(({ path }) => path === '/api/desktop/execute-result')
    .map(({ body }) => (body as { tool_results: { raw: Result }[] }).tool_results[0]!.raw);

/** Runs one step from the page and answers what the cloud is told of it. */
async function run(tool: string, params: object): Promise<Result> {
  const before = results().length;
  await page.click('.tool-button');
  await page.fill('.tool-picker input', tool);
  await page.press('.tool-picker input', 'Enter');
  await page.fill('textarea.json', JSON.stringify(params));
  await page.click('.send');
  return vi.waitFor(() => {
    const result = results()[before];
    if (!result) throw new Error(`${tool} is still running`);
    return result;
  });
}

const done = (step: string, evidence: string, more = {}) =>
  run('pipeline_step_done', { step, evidence, ...more });
const commit = () => spawnSync('git', ['-C', project, 'commit', '-m', '打九折'], { encoding: 'utf8' });

it('walks through the stations', async () => {
  const change = {
    file_path: join(project, 'src', 'price.js'),
    old_string: 'sum => sum',
    new_string: 'sum => sum * 0.9',
  };
  expect(await run('edit', change)).toMatchObject({
    error: { code: 'PIPELINE_PRECONDITION' },
    missing: ['2_skill', '3_memory', '4_preflight', '1_lock'],
  });
  const begun = await run('pipeline_status', {});
  expect(begun).toMatchObject({ success: true, pipeline: { done: 2 } });
  expect(begun.output).toContain('🔒 **Git 提交闸门已装上**');
  expect(existsSync(join(project, '.vqr', 'memory', 'L4-rules.md'))).toBe(true);

  // The plan
  const scan = await run('pipeline_preflight', { file: 'src/price.js', symbol: 'total' });
  expect(scan).toMatchObject({ refs: ['src/cart.js'] });
  const today = localDate('-');
  const logs = join(project, '开发文档', '01-变更日志');
  const plan =
    '调用链：cart.js 引用 total()，共 1 处\n修复策略：在 total() 里乘 0.9\n验证方案：运行 cart.js\n';
  expect(await run('write', { file_path: join(logs, `${today}.打折.3qa.md`), content: plan })).toMatchObject({
    success: true,
  });
  expect(await done('4_preflight', '已完成')).toMatchObject({ error: { code: 'EVIDENCE_TOO_SHORT' } });
  expect(await done('4_preflight', '查了 total() 的引用方：1 处，cart.js')).toMatchObject({ success: true });
  expect(await done('1_lock', '只改 price.js 一个文件', { files: ['src/price.js'] })).toMatchObject({
    success: true,
  });

  // Another conversation wants the same file, and the page is loaded again before it begins.
  await page.click('.new-task');
  await page.reload();
  await page.locator('.conversation', { hasText: '新任务' }).click();
  await page.getByText('改用 JSON').click();
  expect(await run('edit', change)).toMatchObject({ error: { code: 'PIPELINE_PRECONDITION' } });
  await run('pipeline_status', {});
  await run('pipeline_preflight', { file: 'src/price.js', symbol: 'total' });
  await done('4_preflight', '查了 total() 的引用方：1 处，cart.js');
  const conflict = await done('1_lock', '也要改 price.js 这个文件', { files: ['src/price.js'] });
  expect(conflict.output).toContain('正在改 src/price.js');
  await page.locator('.conversation', { hasText: '桌面助手' }).click();

  // The change
  await run('read', { path: change.file_path });
  expect(await run('edit', change)).toMatchObject({ success: true });
  expect(readFileSync(change.file_path, 'utf8')).toContain('0.9');
  await done('5_code', 'price.js 的 total() 乘了 0.9');
  await done('6_quality', '核对了 1 个引用方 cart.js，不用改');
  expect(await run('pwsh', { command: 'git commit -m x' })).toMatchObject({ success: false });
  await done('7_selfcheck', '运行 cart.js，输出 90，1 项通过 0 失败');

  // The commit: the hook wants every changed file in the day's change log.
  git('add', '.');
  expect(commit()).toMatchObject({
    status: 1,
    stderr: expect.stringContaining('变更日志里没有写：src/price.js'),
  });
  const log = { file_path: join(logs, `变更日志-${today}.md`), content: '- src/price.js：打九折\n' };
  expect(await run('write', log)).toMatchObject({ success: true });
  await done('8_changelog', `写进了变更日志-${today}.md，1 个文件`);
  git('add', '.');
  expect(commit()).toMatchObject({ status: 0, stderr: expect.stringContaining('[闸门] 通过') });

  await done('9_docs', '没有文档提到价格，不用改', { skip: true });
  expect(await done('10_growth', '记下了改价格的规矩，1 条')).toMatchObject({
    error: { code: 'GROWTH_NOT_SEDIMENTED' },
  });
  await run('sediment', { type: 'rule', content: '改价格前先看 cart.js 怎么用它' });
  expect(await done('10_growth', '记下了改价格的规矩，1 条')).toMatchObject({ success: true });
  // The pipeline counts commits of its own tool only.
  expect(await done('11_commit', '在终端里提交了 price.js')).toMatchObject({
    error: { code: 'COMMIT_NOT_CALLED' },
  });
  expect(await run('git_commit', { message: '记下改价格的规矩' })).toMatchObject({ success: true });
  expect(git('status', '--porcelain', 'src', '.vqr/memory')).toBe('');
  await done('11_commit', '提交了 L4-rules.md，1 条规矩');
  expect(await done('12', '没有可部署的东西，跳过部署', { skip: true })).toMatchObject({ done: true });
  expect((await run('pipeline_status', {})).output).toContain('🎉 **12 站全部完成**');
});
