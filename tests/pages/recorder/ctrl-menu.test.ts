import { expect, it } from 'vitest';
import type { MenuKey } from '../../../app/channels/recorder';
import { openPage } from './open-page';

async function openMenu(mode: string, anchor = 'top') {
  const menu = await openPage('ctrl-menu', `mode=${mode}&anchor=${anchor}`);
  return {
    ...menu,
    async press(...keys: MenuKey[]) {
      for (const key of keys) await menu.push('rpa-ctrl-menu-key', key);
    },
    active: () => menu.page.locator('.item.active').allTextContents(),
  };
}

it('leads from the way to find a place to what is done there, in one window', async () => {
  const { page, press, active, sent } = await openMenu('action');
  expect(await active()).toEqual(['相对坐标（窗口整体漂移）']);
  await press('ArrowUp');
  expect(await active()).toEqual(['等待元素出现（守着区域等它冒出来）']);
  await press('ArrowDown', 'Ctrl', 'Enter');
  expect(await sent()).toEqual([['rpa-ctrl-menu-pick', 'rel']]);
  expect(await page.locator('.item').allTextContents()).toEqual([
    '单击',
    '双击',
    '右键',
    '移动到',
    '滚轮',
    '文字识别',
    '图片识别',
  ]);
  await press('ArrowLeft', 'ArrowRight');
  expect(await active()).toEqual(['单击']);
  await press('Escape');
  expect(await sent()).toEqual(['closed']);
  await page.click('text=滚轮', { modifiers: ['Shift'] });
  await page.click('text=滚轮', { button: 'right' });
  expect(await sent()).toEqual([]);
  await page.click('text=滚轮');
  await page.click('text=双击');
  expect(await sent()).toEqual([['rpa-ctrl-menu-action', 'scroll'], 'closed']);
});

it('asks how to click before it answers the wait chain', async () => {
  const { page, press, sent } = await openMenu('waitact');
  await page.click('text=点锚点图');
  expect(await page.textContent('#hint')).toBe('选锚点图方式 · 方向键 移动 · Enter 确认 · Esc 取消整步');
  expect(await sent()).toEqual([]);
  await press('ArrowDown', 'Enter');
  expect(await sent()).toEqual([['rpa-ctrl-menu-waitact', 'anchor_doubleclick'], 'closed']);
});

it.each([
  ['anchoract', 'rpa-ctrl-menu-anchoract', 'cancel'],
  ['waitappear', 'rpa-ctrl-menu-waitappear', 'cancel'],
  ['scrollcfg', 'rpa-ctrl-menu-scrollcfg', { cancel: true }],
  ['notifycfg', 'rpa-ctrl-menu-notifycfg', { cancel: true }],
])('tells the recorder that %s was left', async (mode, channel, answer) => {
  const { press, sent } = await openMenu(mode);
  await press('Escape', 'Escape');
  expect(await sent()).toEqual([[channel, answer], 'closed']);
});

// The main process opens each window as high as its content. Only the notify settings have a free layout.
it.each([
  ['pick', 244],
  ['anchoract', 364],
  ['waitact', 204],
  ['waitappear', 244],
  ['scrollcfg', 208],
  ['scrollcfgw', 250],
  ['notifycfg', 330],
])('is as high as the window of %s allows, and touches the point', async (mode, height) => {
  const { page } = await openMenu(mode, 'bottom');
  await page.setViewportSize({ width: mode === 'notifycfg' ? 320 : 220, height });
  const box = (await page.locator('.menu').boundingBox())!;
  expect(box.y + box.height).toBe(height);
  if (mode === 'notifycfg') expect(box.y).toBeGreaterThanOrEqual(0);
  else expect([2, 4]).toContain(box.y);
});

it.each([
  [[], { dir: 'down', amount: 1, times: 20 }],
  [['ArrowRight', 'ArrowRight', 'ArrowDown', 'ArrowLeft'], { dir: 'down', amount: 3, times: 19 }],
  [['ArrowLeft', 'ArrowUp', 'ArrowRight'], { dir: 'up', amount: 1, times: 20 }],
] as [MenuKey[], object][])('sets the scrolling by %j', async (keys, settings) => {
  const { press, sent } = await openMenu('scrollcfgw');
  await press(...keys, 'Ctrl');
  expect(await sent()).toEqual([['rpa-ctrl-menu-scrollcfg', settings], 'closed']);
});

it.each([
  ['75', 50],
  ['0', 1],
  ['', 1],
])('takes "%s" typed as a number of notches for %i', async (typed, amount) => {
  const { page, press, sent } = await openMenu('scrollcfg');
  await page.keyboard.press('Delete');
  await page.keyboard.type(typed);
  await press('Enter');
  expect(await sent()).toEqual([['rpa-ctrl-menu-scrollcfg', { dir: 'down', amount }], 'closed']);
});

it('takes no key for an answer that an input method needs', async () => {
  const { page, press, sent } = await openMenu('notifycfg');
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: 'qu', selectionStart: 2, selectionEnd: 2 });
  for (const key of ['Enter', 'Escape']) {
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key });
  }
  await press('Ctrl');
  await input.send('Input.insertText', { text: '去' });
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('看看');
  expect(await sent()).toEqual([]);
  await page.keyboard.press('Enter');
  const settings = { prompt: '去\n看看', attach: 'none', stopOnNotify: true };
  expect(await sent()).toEqual([['rpa-ctrl-menu-notifycfg', settings], 'closed']);
});

it('confirms the notice by Ctrl', async () => {
  const { page, press, sent } = await openMenu('notifycfg');
  await page.keyboard.type('去看看');
  await page.click('text=带上区域截图');
  await page.uncheck('#ns');
  await press('ArrowDown', 'Ctrl');
  const settings = { prompt: '去看看', attach: 'image', stopOnNotify: false };
  expect(await sent()).toEqual([['rpa-ctrl-menu-notifycfg', settings], 'closed']);
});
