// The local pages for floating chat and group chat, over the development cloud's front end.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { DEVELOPMENT_CLOUD_URL } from '../../app/settings';
import { startCloud } from '../../standin/cloud/server';
import { startBrowser, stopClock } from './browser';

const renderer = join(import.meta.dirname, '..', '..', 'dist', 'app', 'renderer');
const cloud = await startCloud();
afterAll(() => cloud.close());
const browser = await startBrowser();

/** The pages name the development cloud's fixed port; here it has another one. */
async function open(name: string, script = ''): Promise<Page> {
  const page = await browser.newPage();
  await page.route(`${DEVELOPMENT_CLOUD_URL}/**`, async route => {
    const url = route.request().url().replace(DEVELOPMENT_CLOUD_URL, cloud.url);
    await route.fulfill({ response: await route.fetch({ url }) });
  });
  await page.addInitScript(script);
  await page.goto(`${pathToFileURL(join(renderer, name, 'index.html'))}?id=desktop`);
  return page;
}

const evaluate = (page: Page, script: string) => page.evaluate(script);

test('closing a conversation says what it erases, and erases only when confirmed', async () => {
  const page = await open('chat');
  await evaluate(
    page,
    `conversations.push({ id: 't', type: 'task', name: '<b>报表</b>' }, { id: 'x', type: 'toString', name: '闲聊' })`,
  );
  const modal = page.locator('#confirmModal');
  const ask = (id: string) => evaluate(page, `confirmRemoveConversation('${id}')`);

  await ask('unknown');
  expect(await modal.isVisible()).toBe(false);

  await ask('t');
  expect(await page.textContent('#confirmBody h3')).toBe('关闭「<b>报表</b>」');
  expect(await page.locator('#confirmBody li').allTextContents()).toEqual([
    '该任务的全部对话历史记录',
    '沙盒中的运行时产物（产出文件、截图、脚本等）',
  ]);
  await page.click('#confirmTitle');
  expect(await modal.isVisible()).toBe(true);
  await modal.click({ position: { x: 5, y: 5 } });
  expect(await modal.isVisible()).toBe(false);

  await ask('x');
  expect(await page.textContent('.confirm-kind')).toBe('对话');
  await page.keyboard.press('Escape');
  expect(await modal.isVisible()).toBe(false);
  await ask('t');
  await page.click('#btnConfirmOk');
  expect(await evaluate(page, 'conversations.map(({ id }) => id)')).toEqual(['x']);
  await page.close();
});

test('a mention is completed from the members that fit', async () => {
  const page = await open('group-chat');
  await page.locator('#msgList article').first().waitFor();
  // The input gets the focus a moment later, which would leave the list of names again.
  await page.locator('#input:focus').waitFor();
  const names = () => page.locator('.mention-list button:visible').allTextContents();
  await page.fill('#input', '你好 @');
  expect(await names()).toEqual(['🤖 林老师 文件整理', '🤖 小程 编程', '🤖 阿影 视频剪辑']);
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  expect(await page.inputValue('#input')).toBe('你好 @小程 ');
  await page.fill('#input', '你好@林老师@编');
  await page.click('.mention-list button');
  expect(await page.inputValue('#input')).toBe('你好@林老师@小程 ');
  expect(await names()).toEqual([]);
  await page.press('#input', 'Enter');
  await page.getByText('收到。关于编程').waitFor();
  await page.close();
});

test('a quiet group is asked less often until something comes', async () => {
  const page = await open(
    'group-chat',
    `Object.assign(window, { polls: [], news: false });
     Object.defineProperty(window, 'loadMessages', { set() {}, get: () => async polling => {
       if (polling) polls.push(Date.now());
       return news;
     } });`,
  );
  await stopClock(page);
  await page.reload();
  const polls = () => evaluate(page, 'polls.length') as Promise<number>;
  await expect.poll(polls).toBe(1);
  for (let poll = 2; poll <= 6; poll++) {
    await page.clock.runFor(1000);
    await expect.poll(polls).toBe(poll);
  }
  await page.clock.runFor(4000);
  expect(await polls()).toBe(6);
  await evaluate(page, 'window.news = true');
  await page.clock.runFor(1000);
  await expect.poll(polls).toBe(7);
  await page.clock.runFor(1000);
  await expect.poll(polls).toBe(8);
  await page.close();
});
