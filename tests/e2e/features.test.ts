// Every feature of the program opens from the chat page, by mouse and by keyboard.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { type Program, startProgram } from './program';

let cloud: Cloud;
let program: Program;
let page: Page;

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  page = await program.page('/chat?desktop=1');
  await page.locator('.composer').waitFor();
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

/** What each shows on a new machine. */
const FEATURES = [
  ['录制与脚本', '还没有录好的脚本'],
  ['桌面模式', '主窗口让出右边的桌面'],
  ['模型与下载', '还没有本地模型'],
  ['声音', '还没有克隆的声音'],
  ['技能', '演示文稿'],
  ['本机智能体', '这台电脑上还没有智能体'],
  ['推送白名单', '先在输入框下面选择工作区'],
  ['更新', '新版本会自动下载和安装'],
] as const;

it.each([
  [960, 600],
  [1920, 1080],
])('in a window of %i × %i', async (width, height) => {
  await page.setViewportSize({ width, height });
  const panel = page.locator('dialog.feature');
  for (const [index, [name, text]] of FEATURES.entries()) {
    await page.getByRole('button', { name: '更多功能' }).click();
    await page.locator('.feature-menu').getByText(name, { exact: true }).click();
    await panel.getByText(text).first().waitFor();
    await panel.getByTitle(`关闭${name}`).click();

    await page.getByRole('button', { name: '更多功能' }).focus();
    await page.keyboard.press('Enter');
    for (let step = 0; step < index; step++) await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await panel.getByRole('heading', { name }).waitFor();
    await page.keyboard.press('Escape');
    await panel.waitFor({ state: 'detached' });
  }
});

it('tells of each action by itself, and of an engine that is not there', async () => {
  const panel = page.locator('dialog.feature');
  await page.getByRole('button', { name: '更多功能' }).click();
  await page.locator('.feature-menu').getByText('模型与下载').click();
  await panel.getByText('启动 Ollama', { exact: true }).click();
  await panel.getByText('启动 ComfyUI', { exact: true }).click();
  await panel.locator('.failure', { hasText: '启动 Ollama：没有响应' }).waitFor();
  await panel.locator('.failure', { hasText: '启动 ComfyUI：' }).waitFor();
  await page.keyboard.press('Escape');
});

it('keeps an agent until it is deleted, and opens the recorder in its own window', async () => {
  const panel = page.locator('dialog.feature');
  const open = async (name: string) => {
    await page.getByRole('button', { name: '更多功能' }).click();
    await page.locator('.feature-menu').getByText(name, { exact: true }).click();
  };
  await open('本机智能体');
  await panel.getByText('新建…').click();
  await page.keyboard.type('小程');
  await page.keyboard.press('Enter');
  await panel.locator('.row strong', { hasText: '小程' }).waitFor();
  await panel.getByText('删除').click();
  await page.locator('.message-box .primary').click();
  await panel.getByText('这台电脑上还没有智能体').waitFor();
  await page.keyboard.press('Escape');

  await open('录制与脚本');
  await panel.getByText('打开录制面板').click();
  const recorder = await program.page('recorder/panel');
  expect(await recorder.locator('#start').isVisible()).toBe(true);
});
