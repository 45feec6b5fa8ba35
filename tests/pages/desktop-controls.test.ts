// The preload script in front of pages of every kind, with a main process that answers nothing but the start-up data.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBrowser, stopClock } from './browser';

const preload = readFileSync(
  join(import.meta.dirname, '..', '..', 'dist', 'app', 'desktop.preload.js'),
  'utf8',
);
const electron = `
  const process = { env: {} };
  const ask = () => {
    const request = new XMLHttpRequest();
    request.open('GET', '/start-up-data', false);
    request.send();
    return JSON.parse(request.responseText);
  };
  const require = () => ({
    contextBridge: { exposeInMainWorld: (name, api) => { window[name] = api; } },
    ipcRenderer: { sendSync: channel => channel === 'has-bridge' || ask(), on() {}, invoke: async () => {} },
  });`;
const CLOUD = 'http://cloud.test';

/** What the next page is made of. */
let body = '';
let startUpData: object | null;

const page = await (await startBrowser()).newPage();
await stopClock(page);
await page.addInitScript(`{ ${electron} ((module, exports) => { ${preload} })({}, {}); }`);
await page.route(`${CLOUD}/**`, route => {
  if (route.request().url().endsWith('/start-up-data')) return route.fulfill({ json: startUpData });
  const isPage = route.request().resourceType() === 'document';
  return route.fulfill(isPage ? { contentType: 'text/html', body } : { body: '' });
});

async function open(address: string, content: string, data: object | null = null): Promise<void> {
  body = content;
  startUpData = data;
  await page.goto(CLOUD + address);
}

const globals = () =>
  page.evaluate(() =>
    Object.keys(window).filter(name => /^(vqr(Desktop|Ball|Overlay)|_preloadedData)$/.test(name)),
  );

test.each([
  ['/chat?desktop=1', ['_preloadedData', 'vqrDesktop']],
  ['/index.html?floating=1&taskId=a', ['_preloadedData', 'vqrDesktop']],
  ['/index.html?ball=1', ['vqrBall', 'vqrDesktop']],
  ['/index.html?football=1', ['vqrBall', 'vqrDesktop']],
  ['/index.html?ball=1&overlay=1', ['vqrOverlay']],
])('%s gets its own set', async (address, expected) => {
  await open(address, '<header class="header"></header>', { gpu: 'none' });
  await page.clock.runFor(300);
  expect(await globals()).toEqual(expected);
  const hasControls = expected.includes('_preloadedData');
  expect(await page.locator('body.vqr-desktop-mode #vqrWorkspaceBtn').count()).toBe(hasControls ? 1 : 0);
});

test('without start-up data there is no global for it', async () => {
  await open('/chat', '');
  expect(await globals()).toEqual(['vqrDesktop']);
});

test('the page gets the scripts that it lacks, and a button that drives its panel', async () => {
  await open(
    '/team/chat',
    `<script src="/js/workspace-panel.js?v=3"></script>
     <script>const vqrWorkspace = { toggle() { document.title = 'toggled'; } };</script>`,
  );
  expect(await page.$$eval('script[src]', all => all.map(script => script.getAttribute('src')))).toEqual([
    '/js/workspace-panel.js?v=3',
    '/team/js/agent-timeline.js',
  ]);
  await page.clock.runFor(3000);
  await page.evaluate(() =>
    document.body.insertAdjacentHTML('beforeend', '<i class="dialog-header">标题</i>'),
  );
  await page.clock.runFor(200);
  expect(await page.textContent('.dialog-header')).toBe('🖥️ 工作区标题');
  await page.click('#vqrWorkspaceBtn');
  expect(await page.title()).toBe('toggled');
});

test('a title bar that comes after five seconds gets no button', async () => {
  await open('/chat', '');
  await page.clock.runFor(5100);
  await page.evaluate(() => document.body.insertAdjacentHTML('beforeend', '<i class="app-header"></i>'));
  await page.clock.runFor(1000);
  expect(await page.locator('#vqrWorkspaceBtn').count()).toBe(0);
});
