// Linux only: it opens pages in the installed browser.
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { BrowserWindow } from 'electron';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { setActiveWebviewId } from '../../../../app/modules/main/own-windows/workspace_browser_state';
import browserTool from '../../../../app/modules/main/tools/workspace_browser';

const PAGE = `<!doctype html><title>Form</title><body>
<input id=name value=old><textarea placeholder="Say it"></textarea>
<a href="#x">Other "page"</a><button onclick="done = event.isTrusted">Send</button>
<select><option value=1>One<option value=2>Two</select><div><button>Not yet</button><button>Later</button></div><h1>Form</h1>
<div contenteditable=true><p> Send it </p></div>
<script>seen = []; for (const name of ['input', 'change']) addEventListener(name, e => seen.push([name, e.target.value]))</script>`;

const run = (action: string, params: object = {}) => browserTool.run({ action, ...params } as never);

let site: Server;
let address: string;
let view: BrowserWindow;

beforeAll(async () => {
  site = createServer(({ url }, reply) => {
    if (url === '/away') return reply.writeHead(302, { location: '/' }).end();
    reply.setHeader('content-type', 'text/html').end(PAGE);
  }).listen(0);
  await new Promise(resolve => site.once('listening', resolve));
  address = `http://localhost:${(site.address() as AddressInfo).port}`;
  view = new BrowserWindow();
});
afterAll(() => void site.close());
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  setActiveWebviewId(view.webContents.id);
});

it('goes to an address and says whether it has arrived', async () => {
  const progress = vi.fn();
  const url = address.toUpperCase();
  expect(await browserTool.run({ action: 'navigate', url }, { progress })).toMatchObject({
    ...{ success: true, url, actualUrl: `${address}/`, stillLoading: false, count: 1 },
    hint: '已到达目标页，可以继续 exec/screenshot。',
  });
  const event = { tool: 'workspace_browser', url };
  expect(progress.mock.calls).toEqual([
    [{ ...event, phase: 'start' }],
    [{ ...event, phase: 'done', ok: true }],
  ]);

  expect(await run('navigate', { url: `${address}/搜索?q=天 气` })).toMatchObject({ success: true });
  expect(await run('navigate', { url: `${address}/away` })).toMatchObject({
    success: false,
    actualUrl: `${address}/`,
    error: { code: 'NAVIGATE_FAILED', message: '未到达目标页' },
    hint: expect.stringMatching(`^网站转到了「${address}/」，那个页面已经打开`),
  });
  vi.spyOn(view.webContents, 'getURL').mockReturnValueOnce(address.replace('http', 'https'));
  expect(await run('navigate', { url: address })).toMatchObject({ success: true });
  expect(await run('navigate', { url: address.replace('http://', '') })).toMatchObject({
    summary: expect.stringMatching(/^执行失败：网址要写完整/),
  });
  const nobody = createServer().listen(0);
  await once(nobody, 'listening');
  const { port } = nobody.address() as AddressInfo;
  await new Promise(closed => nobody.close(closed));
  // Chromium gives the page that says so the address that was asked for.
  expect(await run('navigate', { url: `http://localhost:${port}/` })).toMatchObject({
    success: false,
    error: { code: 'NAVIGATE_FAILED', message: expect.stringContaining('ERR_CONNECTION_REFUSED') },
    hint: expect.stringMatching(/^域名解析\/连接失败/),
  });
});

it('forgives the end of the load that it has stopped itself', async () => {
  await run('navigate', { url: address });
  vi.spyOn(view.webContents, 'loadURL').mockRejectedValue(new Error('ERR_ABORTED (-3)'));
  expect(await run('navigate', { url: address })).toMatchObject({
    success: true,
    hint: expect.stringMatching(/（忽略了一次 ERR_ABORTED：.*）$/),
  });
  expect((await run('navigate', { url: `${address}/b` })).hint).toContain(`且当前页仍是「${address}/」`);
  vi.restoreAllMocks();
});

it('reads, fills and clicks what is on the page', async () => {
  await run('navigate', { url: address });
  expect(await run('type', { selector: '#name', text: '`"new"\\' })).toMatchObject({ ok: true });
  expect(await run('type', { selector: '#name', text: '' })).toMatchObject({ ok: true });
  const typed = ['`"new"\\', ''].flatMap(text => ['input', 'change'].map(name => [name, text]));
  expect(await run('exec', { code: '[seen, document.activeElement.id]' })).toMatchObject({
    result: [typed, 'name'],
  });
  expect(await run('click', { selector: 'button' })).toMatchObject({ ok: true });
  expect(await run('exec', { code: 'Promise.resolve(done)' })).toMatchObject({ result: false });
  expect(await run('click', { selector: '#none' })).toMatchObject({ ok: false, err: 'not found' });

  expect(await run('extract', { selector: 'a', truncate: 5 })).toMatchObject({ text: 'Other', length: 12 });
  expect(await run('extract', { selector: '#none' })).toMatchObject({ text: '', outcome: 'not_found' });
  expect((await run('extract'))['text']).toContain('Send it');

  expect(await run('find_by_text', { text: 'Send' })).toMatchObject({ selector: 'button', text: 'Send' });
  expect(await run('find_by_text', { text: 'Say it' })).toMatchObject({ tag: 'textarea', text: '' });
  expect(await run('find_by_text', { text: 'send' })).toMatchObject({ found: false });
  const { selector } = await run('find_by_text', { text: 'Later' });
  expect(await run('extract', { selector })).toMatchObject({ text: 'Later' });
  expect(await run('type', { selector: 'select', text: 'Two' })).toMatchObject({ ok: true });
  expect(await run('type', { selector: 'select', text: 'Three' })).toMatchObject({ ok: false });
  expect(await run('exec', { code: 'document.querySelector("select").value' })).toMatchObject({
    result: '2',
  });
  expect(await run('type', { selector: 'h1', text: 'a' })).toMatchObject({
    ok: false,
    error: { message: expect.stringContaining('不能输入文字') },
  });
  const editor = { selector: '[contenteditable]' };
  for (const text of ['', '你好 <b>']) {
    expect(await run('type', { ...editor, text })).toMatchObject({ ok: true });
    expect(String((await run('extract', editor))['text']).trim()).toBe(text);
  }
  expect((await run('exec', { code: 'none.none' })).summary).toMatch(/^执行失败：页面脚本执行失败: .*none/);
});

it('takes a picture of the page', async () => {
  await run('navigate', { url: address });
  const { base64, mime } = await run('screenshot');
  expect(mime).toBe('image/png');
  expect((await sharp(Buffer.from(String(base64), 'base64')).metadata()).width).toBeGreaterThan(100);
  vi.spyOn(view.webContents, 'capturePage').mockResolvedValue({
    toDataURL: () => 'data:image/png;base64,',
  } as never);
  expect(await run('screenshot')).toMatchObject({ success: false, hint: '等页面加载完成后重试' });
});

it('says what is missing', async () => {
  const summaries = async (...actions: string[]) =>
    Promise.all(actions.map(async action => (await run(action, { selector: '' })).summary));
  expect(await summaries('navigate', 'exec', 'click', 'type', 'find_by_text')).toEqual([
    '执行失败：navigate 需要 url',
    '执行失败：exec 需要 code',
    '执行失败：click 需要 selector',
    '执行失败：type 需要 selector 和 text',
    '执行失败：find_by_text 需要 text',
  ]);
  setActiveWebviewId(999);
  expect(await summaries('extract')).toEqual([expect.stringContaining('webview 已失效')]);
  setActiveWebviewId(null);
  const progress = vi.fn();
  expect(await browserTool.run({ action: 'navigate', url: address }, { progress })).toMatchObject({
    summary: expect.stringContaining('工作区浏览器未打开'),
  });
  expect(progress).toHaveBeenCalledTimes(1);
});
