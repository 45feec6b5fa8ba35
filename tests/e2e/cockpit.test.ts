// The cockpit as a person uses it in the development cloud's page.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { makeRepository } from '../project';
import { type Program, startProgram } from './program';

let cloud: Cloud;
let program: Program;
let page: Page;
const { root, git, write } = makeRepository('.vqr/gate', 'src/价格 表.js', 'README.md');

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  page = await program.page('/chat?desktop=1');
  await page.click('.access-bar > button');
  await page.fill('.folder-panel input', root);
  await page.press('.folder-panel input', 'Enter');
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

it('shows what goes on in the project, and changes its repository when asked', async () => {
  write('src/价格 表.js', 'README.md');
  await page.getByText('驾驶舱').click();
  const cockpit = page.locator('.cockpit');
  await cockpit.getByText('今天还没有预案：src/价格 表.js').waitFor();
  const change = (name: string) => cockpit.locator('.git-list .row', { hasText: name });
  await change('价格 表.js').getByText('对比').click();
  await cockpit.getByText('+src/价格 表.js').waitFor();

  await change('README.md').getByText('丢弃').click();
  await page.getByText('「README.md」会回到上次提交的样子').waitFor();
  await page.locator('.message-box .primary').last().click();
  await cockpit.getByText('已还原到上次提交的状态').waitFor();
  expect(git('status', '--porcelain')).toContain('src/');
  await cockpit.getByPlaceholder('说明这次改了什么').fill('涨价');
  await cockpit.getByText('提交', { exact: true }).last().click();
  await cockpit.getByText('已提交：[手动] 涨价').waitFor();
  expect(git('show', '--name-only', '--format=%s', '-z', 'HEAD')).toContain('src/价格 表.js');
  expect(git('status', '--porcelain')).toBe('');

  await change('[手动] 涨价').getByText('回滚').click();
  await page.getByText('确定', { exact: true }).click();
  await change('[手动] 回滚').waitFor();
  expect(git('diff', 'HEAD~2')).toBe('');

  // The open cockpit goes on asking.
  writeFileSync(join(root, 'new.js'), '');
  await cockpit.getByText('今天还没有预案：new.js').waitFor();
});
