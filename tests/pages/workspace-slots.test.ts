// The slots of the workspace panel in a page like the cloud's, with and without a desktop program behind it.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { startBrowser, stopClock } from './browser';

const folder = join(import.meta.dirname, '..', '..', 'dist', 'app', 'renderer', 'workspace');
const SITE = 'http://panel.example';
/** Names that the scripts use themselves: a page may have its own. */
const PAGE = `<!doctype html><style>body { margin: 0 } #panel { width: 820px; height: 640px }</style>
<div id=panel><div id=workspaceSlots></div></div><script>const slots = 1, view = 2, desktop = 3; let _D = { IS_DESKTOP: true };</script>`;
const SCRIPTS = ['manager', 'browser', 'desktop', 'editor', 'files', 'terminal'];

const page = await (await startBrowser()).newPage();
await stopClock(page);
let streamed = '';
await page.route(`${SITE}/**`, route => {
  const isStream = route.request().url().endsWith('/api/desktop/terminal-stream');
  return route.fulfill({
    contentType: isStream ? 'text/event-stream' : 'text/html',
    body: isStream ? streamed : PAGE,
  });
});

const run = <Result>(script: string) => page.evaluate(script) as Promise<Result>;
const load = async (...names: string[]) => {
  for (const name of names)
    await page.addScriptTag({ content: readFileSync(join(folder, `slot-${name}.js`), 'utf8') });
};

beforeEach(() => page.goto(SITE));

async function openPanel(bridge = '{}') {
  await run(
    `window.vqrDesktop = ${bridge}, window.toasts = [], window.showToast = (...toast) => toasts.push(toast)`,
  );
  await load(...SCRIPTS);
  await run(`SlotManager.init()`);
}
const open = (id: string) => run(`SlotManager.activate('${id}')`);
const tabs = () => page.getByRole('tab').allTextContents();

describe('the manager', () => {
  beforeEach(async () => {
    await load('manager');
    await run(`window.log = [], window.slot = id => ({
      id, icon: '*', ...Object.fromEntries(['render', 'activate', 'deactivate'].map(name =>
        [name, () => log.push(id + ' ' + name + ' ' + SlotManager.get(id).node.hidden)])) })`);
    await run(`['browser', 'files', 'terminal', 'files'].forEach(id => SlotManager.register(slot(id)))`);
  });
  const log = () => run('log.splice(0)');
  const states = () => run(`['browser', 'files', 'terminal'].map(id => SlotManager.get(id).state)`);

  it('shows one slot at a time and builds each once', async () => {
    await run('panel.remove(), SlotManager.init()');
    expect(await tabs()).toEqual(['* browser', '* files', '* terminal']);
    expect(await run(`document.querySelector('body > #workspaceSlots > .slot-tab-bar') !== null`)).toBe(true);
    await page.getByRole('tab', { name: 'files' }).click();
    await page.getByRole('tab', { name: 'browser' }).press('Enter');
    for (const id of ['files', 'files', 'none']) await open(id);
    expect(await log()).toEqual([
      'files render true',
      'files activate false',
      'files deactivate false',
      'browser render true',
      'browser activate false',
      'browser deactivate false',
      'files activate false',
    ]);
    expect(await states()).toEqual(['suspended', 'active', 'idle']);
  });

  it('keeps to the slots of the office agent while that one speaks', async () => {
    await run('SlotManager.init()');
    await open('browser');
    await run(`SlotManager.setTabFilter('opc_office')`);
    expect([await tabs(), await states()]).toEqual([
      ['* files', '* terminal'],
      ['suspended', 'idle', 'active'],
    ]);
    await open('files');
    await run(`SlotManager.setTabFilter('opc_office')`);
    await run(`SlotManager.setTabFilter(7)`);
    expect([await tabs(), await states()]).toEqual([
      ['* browser', '* files', '* terminal'],
      ['suspended', 'active', 'suspended'],
    ]);
  });
});

it('fills the place that the page gives it, and leaves hiding it to the page', async () => {
  await openPanel();
  await run('workspaceSlots.remove(), SlotManager.init(panel)');
  await open('terminal');
  const [bar, view] = ['.slot-tab-bar', '.workspace-slot'].map(name => page.locator(`#panel > ${name}`));
  const heights = await Promise.all([bar!, view!].map(async part => (await part.boundingBox())!.height));
  expect(heights[0]! + heights[1]!).toBe(640);
  await run('panel.hidden = true');
  expect(await bar!.isVisible()).toBe(false);
});

it('reports the browser view, and shows what it is sent to', async () => {
  await openPanel('{ reportBrowserWebview: id => reported.push(id) }');
  await run('window.reported = []');
  await open('browser');
  const guest = page.locator('webview');
  expect([await guest.getAttribute('src'), await guest.getAttribute('allowpopups')]).toEqual([
    'about:blank',
    '',
  ]);
  await run(`SlotManager.get('browser').navigate('https://a.example/')`);
  // The view ignores an address that comes while it begins, and may later go on to another by itself.
  await run(`{ const guest = document.querySelector('webview');
    guest.setAttribute('src', 'ignored'); guest.dispatchEvent(new Event('dom-ready'));
    window.first = guest.getAttribute('src'); guest.setAttribute('src', 'sent on');
    guest.getWebContentsId = () => 7; guest.dispatchEvent(new Event('dom-ready')) }`);
  expect([await run('first'), await guest.getAttribute('src'), await run('reported')]).toEqual([
    'https://a.example/',
    'sent on',
    [7],
  ]);
});

it('has an address bar in an ordinary browser, where no address runs as a script of the page', async () => {
  await run('_D.IS_DESKTOP = false');
  await openPanel();
  await open('browser');
  const frame = page.locator('iframe');
  await page.getByLabel('网址').fill(`${SITE}/there`);
  await page.getByLabel('网址').press('Enter');
  expect(await frame.getAttribute('src')).toBe(`${SITE}/there`);
  await run(`SlotManager.get('browser').navigate('java\\nscript:parent.intruded = true')`);
  expect(await frame.getAttribute('src')).toBe(`${SITE}/there`);
});

it('mirrors the desktop every two seconds while it is in front', async () => {
  await openPanel(
    `{ takeScreenshot: async () => { window.asked = (window.asked ?? 0) + 1; return answers.shift()(); } }`,
  );
  await run(`window.answers = [() => null, () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1920, height: 1080 });
    return canvas.toDataURL();
  }, () => { throw new Error() }]`);
  await open('desktop');
  const status = page.locator('#screenshotStatus');
  const size = () =>
    run(`{ const { width, height } = document.querySelector('#panel canvas'); [width, height] }`);
  await page.clock.runFor(1900);
  expect(await run('window.asked')).toBeUndefined();
  await page.clock.runFor(200);
  expect([await status.textContent(), await size()]).toEqual(['就绪', [0, 0]]);
  await page.clock.runFor(2000);
  await page.waitForFunction(`document.querySelector('#screenshotStatus').textContent.includes(':')`);
  expect(await size()).toEqual([800, 450]);
  await page.clock.runFor(2000);
  await status.getByText('等待截图...').waitFor();
  await open('files');
  await page.clock.runFor(9000);
  expect(await run('asked')).toBe(3);
});

it('shows what the service reports of commands, and keeps the latest 500 entries', async () => {
  streamed = ['{"output":"one\\ntwo"}', '{"error":"bad"}', 'plain'].map(data => `data: ${data}\n\n`).join('');
  await openPanel();
  await open('terminal');
  const output = page.locator('#termOutput');
  await output.getByText('[连接断开]').waitFor();
  expect(await output.textContent()).toBe('one\ntwo\n\x1b[31mbad\x1b[0m\nplain\n[连接断开]');
  await page.keyboard.type('  ');
  await page.keyboard.press('Enter');
  await page.keyboard.type('dir ');
  await page.keyboard.press('Enter');
  expect(await output.textContent()).toMatch(/断开\]\n\$ dir\n\[终端命令需桌面端支持\]$/);
  await run('vqrDesktop.execShell = async command => ({ stdout: command }), 0');
  await run(`{ const input = document.querySelector('.slot-terminal input');
    for (let n = 0; n < 250; n++) {
      input.value = 'n' + n;
      input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
    } }`);
  const entries = (await output.textContent())!.split('\n');
  expect([entries.length, entries[0], entries.at(-1)]).toEqual([500, '$ n0', 'n249']);
});

it('edits a text beside its changes', async () => {
  await openPanel(
    '{ writeFile: async (...file) => { if (file[1] === "no") throw new Error("voll"); saved = file; } }',
  );
  await run(`window.saved = null, SlotManager.get('editor').openFile('C:\\\\work\\\\a.txt', 'old')`);
  await open('editor');
  const text = page.locator('#slotEditor');
  expect([await page.textContent('#editorFileName'), await text.inputValue()]).toEqual(['a.txt', 'old']);
  await text.fill('new');
  await page.getByText('保存').click();
  await text.fill('no');
  await page.getByText('保存').click();
  expect(await run('[saved, toasts]')).toEqual([
    ['C:\\work\\a.txt', 'new'],
    [
      ['success', '文件已保存'],
      ['error', '保存失败: voll'],
    ],
  ]);

  await run(`_editorSlot.updateDiff([{ line: 12, type: 'added', newText: '<b>' }, { line: 3, type: 'removed', oldText: 'x' },
    { line: 7, type: 'modified', oldText: 'x', newText: 'y' }])`);
  const changes = page.locator('#slotDiffPanel');
  expect(await changes.locator('div').allTextContents()).toEqual(['+ L12 <b>', '- L3 x', '~ L7 y']);
  const widths = () => run<number>(`slotDiffPanel.offsetWidth / slotEditor.offsetWidth`);
  expect(await widths()).toBeCloseTo(1, 1);
  await page.getByText('Diff').click();
  expect(await widths()).toBeCloseTo(2, 1);
  await page.getByText('Diff').click();
  expect(await changes.isVisible()).toBe(false);
  await run(`_editorSlot.openFile('')`);
  expect(await page.textContent('#editorFileName')).toBe('无文件打开');
});

it('lists the files of the agent and shows the chosen one', async () => {
  await openPanel(
    `{ revealPath: async request => { revealed = request; return { success: false, error: '文件不存在' }; } }`,
  );
  const file = (name: string, size: number) => ({
    path: `D:\\图 片\\${name}`,
    name,
    size,
    type: name.slice(name.indexOf('.')),
  });
  const files = [file('a.JPEG', 1023), file('b.md', 1536), file('<i>.bin', 1_048_576)];
  await run(`SlotManager.get('files').setFiles(${JSON.stringify(files)})`);
  await open('files');
  const add = (added: object) => run(`_filesSlot.addFile(${JSON.stringify(added)})`);
  await add({ ...files[0], size: 0 });
  await add(file('c.png', 2));
  const items = page.locator('.file-item');
  expect(await items.allTextContents()).toEqual(['🖼️c.png2B', '📄a.JPEG', '📝b.md1.5KB', '📄<i>.bin1.0MB']);
  expect(await page.locator('.slot-files header span').textContent()).toBe('📄 产出物 (4)');

  const preview = page.locator('#slotFilePreview');
  await items.nth(3).click();
  expect(await preview.innerText()).toMatch(/^📄\s+<i>\.bin\s+1\.0MB$/);
  await items.nth(2).click();
  expect(await preview.textContent()).toBe('文本预览需桌面端支持');
  const asked = page.waitForRequest(/^localfile:/).catch(() => undefined);
  await items.nth(1).click();
  await preview.getByText('无法加载图片').waitFor();
  void asked;
  expect(await page.locator('.file-item.selected').getAttribute('data-path')).toBe(files[0]!.path);

  await page.getByText('打开外部').click();
  expect(await run('[revealed, toasts]')).toEqual([{ path: files[0]!.path }, [['error', '文件不存在']]]);
  await items.nth(2).focus();
  await add(file(`${'long '.repeat(20)}.txt`, 2));
  expect(await page.locator(':focus').getAttribute('data-path')).toBe(files[1]!.path);
  expect((await page.locator('.slot-files aside').boundingBox())!.width).toBe(220);
});
