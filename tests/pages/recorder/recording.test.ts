// A whole recording: mouse and keys drive the recorder and its real pages on the simulated desktop.
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow } from 'electron';
import { beforeAll, expect, it, vi } from 'vitest';
import type { RecorderPage } from '../../../app/channels/recorder-pages';
import type { RecordedScript } from '../../../app/common/recorded-script';
import { setScriptsDir } from '../../../app/modules/main/data/rpa-paths';
import { register } from '../../../app/modules/main/ipc/rpa';
import { S } from '../../../app/modules/main/recorder/state';
import { executeTool } from '../../../app/modules/main/tools';
import { click, pressKey } from '../../../standin/desktop/input';
import { readDesktop, setDesktop } from '../../../standin/desktop/state';
import { channels, request } from '../../channels';
import { waitForScripts } from '../../patient-scripts';

const folder = mkdtempSync(join(tmpdir(), 'recordings-'));
const mainWindow = new BrowserWindow({ show: false });

waitForScripts();
beforeAll(() => {
  setScriptsDir(folder);
  const button = { controlType: 'Button', name: '发送', rect: { x: 300, y: 300, width: 120, height: 40 } };
  const rect = { x: 200, y: 100, width: 1000, height: 800 };
  const window = { hwnd: 4242, title: '朋友圈 <b>&', className: 'Chat', pid: 70, process: 'chat', rect };
  setDesktop({ windows: [{ ...window, color: 'beige', controls: [button] }], foreground: 4242 });
  register({ channels, mainWindow } as never);
});

/** Runs a script in the recorder's page of this name. */
async function inPage(name: RecorderPage, script: string): Promise<unknown> {
  const isWanted = (window: BrowserWindow) => window.webContents.getURL().includes(`recorder/${name}/`);
  const window = BrowserWindow.getAllWindows().find(isWanted);
  if (!window) throw new Error(`${name} is not open`);
  return window.webContents.executeJavaScript(script);
}
const shows = (name: RecorderPage, script: string, value: unknown) =>
  vi.waitFor(async () => expect(await inPage(name, script)).toEqual(value));
const tip = (text: string) =>
  vi.waitFor(async () => expect(await inPage('panel', 'tip.textContent')).toContain(text));
const status = (text: string) => shows('panel', 'document.getElementById("status").textContent', text);
const pressButton = (id: string) => inPage('panel', `document.getElementById('${id}').click()`);
const stepCount = (count: number) => shows('panel', 'document.querySelectorAll("#steps li").length', count);
const press = (key: string) => pressKey(key, []);

/** Locks the window at a place once the red frame has followed the pointer there, and then the place in it. */
async function confirmPlace(x: number, y: number) {
  await tip('自定义步 1/3');
  S._currentHoverElement = null;
  await vi.waitFor(() => {
    click(x, y, 'move');
    expect(S._currentHoverElement).not.toBeNull();
  });
  press('Control');
  await tip('绿框已锁定「朋友圈 <b>&」');
  press('Control');
}

/** Goes down from the menu's first entry, which tells that the right menu is open. */
async function choose(first: string, down = 0) {
  const active = 'document.querySelector(".active .label")?.textContent.split("（")[0]';
  await shows('ctrl-menu', active, first);
  for (let step = 0; step < down; step++) press('ArrowDown');
  press('Enter');
}

/** Draws a frame on the photo of the screen: the pointer is the page's, Ctrl comes through the hook. */
async function frame(x: number, y: number, width: number, height: number) {
  await shows('region-picker', 'photo.hidden', false);
  // The browser's own pointer rests in the corner, and says so when a window has come up late.
  const ignoreStray = 'event => event.isTrusted && event.stopImmediatePropagation()';
  await inPage('region-picker', `addEventListener('mousemove', ${ignoreStray}, true)`);
  const moveTo = (clientX: number, clientY: number) => {
    const place = JSON.stringify({ clientX, clientY });
    return inPage('region-picker', `dispatchEvent(new MouseEvent('mousemove', ${place})) && !band.hidden`);
  };
  await moveTo(x, y);
  pressKey('Control', [], 'down');
  await vi.waitFor(async () => expect(await moveTo(x, y)).toBe(true));
  await moveTo(x + width, y + height);
  pressKey('Control', [], 'up');
}

const tool = (row: number, action: string) =>
  inPage('panel', `document.querySelector('#steps li:nth-child(${row}) [value=${action}]').click()`);
const fill = (values: Record<string, string>) =>
  inPage(
    'panel',
    `for (const [id, value] of ${JSON.stringify(Object.entries(values))}) document.getElementById(id).value = value`,
  );

async function save(values: Record<string, string>) {
  await pressButton('save');
  await fill(values);
  await inPage('panel', 'form.requestSubmit()');
  await vi.waitFor(() => expect(S._panel).toBeNull());
  const script: RecordedScript = JSON.parse(readFileSync(join(folder, '点赞.json'), 'utf8'));
  return { script, files: readdirSync(folder).filter(file => file.startsWith('点赞')) };
}

it('records a script step by step, changes, tries, saves and opens it, and saves it again', async () => {
  await request('rpa-open-panel');
  expect(mainWindow.isMinimized()).toBe(true);
  await status('未开始');
  await pressButton('start');
  await vi.waitFor(() => expect(S._session?.ready).toBe(true));

  await confirmPlace(350, 320);
  await choose('相对坐标');
  await choose('单击');
  await stepCount(1);

  await confirmPlace(350, 320);
  await choose('相对坐标', 1);
  await frame(300, 300, 120, 40);
  await choose('点这里', 1);
  await stepCount(2);

  await confirmPlace(350, 320);
  await choose('相对坐标', 4);
  await frame(250, 250, 400, 300);
  await tip('第②框');
  await frame(300, 300, 120, 40);
  await choose('滚动');
  await shows('ctrl-menu', 'Boolean(window.wtimes)', true);
  press('ArrowRight');
  press('Control');
  await choose('单击它');
  await stepCount(3);

  await pressButton('stop');
  await status('✓ 录制完成');
  await pressButton('keys');
  await shows('keycap', 'ok.disabled', true);
  for (const type of ['keydown', 'keyup'])
    await inPage('keycap', `dispatchEvent(new KeyboardEvent('${type}', { key: 'F4' }))`);
  await stepCount(4);

  await tool(4, 'up');
  await shows('panel', 'document.querySelector("#steps li:nth-child(3) .kind").textContent', '按键');
  await tool(1, 'delay');
  await inPage('panel', 'document.querySelector("#steps input").value = "0.3"');
  await tool(1, 'confirm');
  await shows('panel', 'document.querySelector("#steps .delay").textContent', '+0.3s');
  expect(await request('rpa-test-run-session')).toMatchObject({ success: true, ok: 4, total: 4 });

  const first = await save({ name: '点赞', description: '给第一条点赞' });
  expect(mainWindow.isMinimized()).toBe(false);
  expect(first.files).toEqual(['点赞.anchor2.png', '点赞.anchor4.png', '点赞.json']);
  const target = { windowTitle: '朋友圈 <b>&', windowHwnd: '4242', relX: 160, relY: 220 };
  const picture = { width: 120, height: 40, offsetX: 60, offsetY: 20, physW: 120, physH: 40 };
  expect(first.script).toMatchObject({
    name: '点赞',
    description: '给第一条点赞',
    steps: [
      { action: 'click', ...target, relX: 150, anchor: null, delayBefore: 300 },
      {
        action: 'doubleclick',
        ...target,
        customAnchor: true,
        anchor: { imageFile: '点赞.anchor2.png', ...picture },
      },
      { action: 'key_combo', combo: 'f4' },
      {
        action: 'wait_element',
        ...target,
        anchor: { imageFile: '点赞.anchor4.png', ...picture },
        waitRegion: { x: 50, y: 150, width: 400, height: 300 },
        waitAct: { type: 'scroll', dir: 'down', amount: 2 },
        scrollFindMax: 20,
        appearAct: 'click',
      },
    ],
  });

  await request('rpa-edit-session', '点赞.json');
  await stepCount(4);
  await tool(1, 'delete');
  await stepCount(3);
  const second = await save({});
  expect(second.files).toEqual(['点赞.anchor1.png', '点赞.anchor3.png', '点赞.json']);
  const [, ...rest] = first.script.steps;
  const renumbered = JSON.stringify(rest).replace('anchor2', 'anchor1').replace('anchor4', 'anchor3');
  expect(second.script).toEqual({ ...first.script, steps: JSON.parse(renumbered) });

  // The agent replays it, wherever the window is by then.
  const [window] = readDesktop().windows;
  const moved = { x: 320, y: 140, width: 1000, height: 800 };
  const button = { ...window!.controls![0]!, rect: { x: 420, y: 340, width: 120, height: 40 } };
  setDesktop({ windows: [{ ...window!, rect: moved, controls: [button] }] });
  const result = await executeTool('workspace_replay', { scriptName: '点赞' });
  expect(result).toMatchObject({ success: true, failed: 0 });
  const acts = readDesktop().events.filter(({ type }) => type === 'click' || type === 'key');
  expect(acts).toMatchObject([
    { button: 'double', x: 480, y: 360, hwnd: 4242 },
    { key: 'F4', change: 'down' },
    { key: 'F4', change: 'up' },
    { button: 'left', x: 480, y: 360 },
  ]);
});
