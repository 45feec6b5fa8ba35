// Windows only: the helper programs use real windows, mouse and keyboard.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import koffi from 'koffi';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { messageOf } from '../../app/common/error-text';
import type * as NativeHost from '../../app/modules/main/gui/native-host';
import type * as Mouse from '../../app/modules/main/gui/rpa_click';
import type * as ReplayHost from '../../app/modules/main/gui/rpa_replay_host';
import type * as UiaWatch from '../../app/modules/main/gui/uia-watch';
import { listWindows } from '../../app/modules/main/gui/window-target';
import { injectTextHumanized } from '../../app/modules/main/gui/workspace_text_inject';
import { waitForPrograms } from '../patient-scripts';
import { realPowerShell } from '../real-powershell';
import {
  closeAll,
  hasDesktop,
  load,
  openProgram,
  openWindow,
  startSentinel,
  takeDesktop,
  until,
} from './desktop';

const native = load<typeof NativeHost>('modules/main/gui/native-host.js');
const replay = load<typeof ReplayHost>('modules/main/gui/rpa_replay_host.js');
const mouse = load<typeof Mouse>('modules/main/gui/rpa_click.js');
const sentinel = load<typeof UiaWatch>('modules/main/gui/uia-watch.js');

const windowTitled = (title: string) => until(() => replay.findWindow(title));
const TITLE = `Tests “a” 'b' "c" $(exit)`;
const BOX = { windowTitle: TITLE, automationId: '101' };
/** On the free part of the test window, of which its own area begins at (104, 123). */
const FREE = [404, 363] as const;

const PAGE = { windowTitle: 'Untitled - Notepad', controlType: 'ControlType.Edit', automationId: '0' };

/** Answers its handle. It closes however the test ends: the next one would find it in place of its own. */
async function openNotepad(): Promise<string> {
  const notepad = openProgram('notepad');
  onTestFinished(async () => {
    notepad.kill();
    await until(async () => !(await replay.findWindow(PAGE.windowTitle)));
  });
  await windowTitled(PAGE.windowTitle);
  return listWindows().find(({ title }) => title === PAGE.windowTitle)!.hwnd;
}

/** A program takes what was typed in its own time. */
const showsText = (text: string) => vi.waitFor(async () => expect(await replay.getText(PAGE)).toBe(text));

/** The last keys may have been on their way when the other window came up: on a busy machine, those of a second or two. */
const showsTyped = (text: string) =>
  vi.waitFor(async () => {
    const shown = (await replay.getText(PAGE)) ?? '';
    expect(text.slice(0, shown.length)).toBe(shown);
    expect(text.length - shown.length).toBeLessThan(30);
  });

const ENTER = 13;
const KEY_UP = 2;
function press(key: number): void {
  // The input library names keys by their place on the keyboard, which wine doesn't understand.
  const send = koffi.load('user32.dll').func('void keybd_event(uint8, uint8, uint32, uintptr)');
  send(key, 0, 0, 0);
  send(key, 0, KEY_UP, 0);
}

describe.skipIf(!hasDesktop)('on a desktop with windows', () => {
  const flags = mkdtempSync(join(tmpdir(), 'flags-'));
  let lines: string[] = [];
  let hook: NativeHost.HelperProcess;
  let giveBack: () => void;

  beforeAll(async () => {
    giveBack = await takeDesktop();
    await startSentinel();
    hook = native.spawnHook(flags);
    createInterface({ input: hook.stdout }).on('line', line => lines.push(line));
    openWindow(TITLE, 100, 100);
    await windowTitled(TITLE);
    await until(() => lines.includes('HOOK_READY'));
  });
  beforeEach(() => {
    lines = [];
  });
  afterAll(() => {
    hook.kill();
    replay.dispose();
    closeAll();
    giveBack();
  });

  it('a window is found by its title, whatever the count behind it, and by its handle', async () => {
    openWindow('Chat (5)', 600, 100);
    expect(await windowTitled('Chat (12)')).toEqual({ left: 600, top: 100, right: 1000, bottom: 400 });
    expect(await replay.findWindow('chat (5)')).toBeNull();
    openWindow('Two\nlines', 600, 100);
    await windowTitled('Two lines');
    expect(await replay.findWindow('')).toBeNull();
    expect(await replay.findWindowByHwnd(1)).toBeNull();
  });

  it.each<[string, () => Promise<unknown>, string[]]>([
    ['click 300,240', () => mouse.physicalClick(...FREE), ['MOUSE|left|404,363|false|false']],
    [
      'right click 299,240',
      () => mouse.physicalClick(403, 363, 'rightclick'),
      ['MOUSE|right|403,363|false|false'],
    ],
    [
      'double click 200,240',
      () => mouse.physicalClick(304, 363, 'doubleclick'),
      ['MOUSE|left|304,363|false|false', 'MOUSE|left|304,363|true|false'],
    ],
    ['drag by 50,-10', () => mouse.physicalDrag(354, 363, 404, 353), ['MOUSE|left|354,363|false|false']],
    ['wheel -120', () => mouse.humanizedScroll(-1), []],
  ])('a %s arrives, and the hook tells of it', async (what, act, told) => {
    await act();
    await windowTitled(`${TITLE}: ${what}`);
    const clicks = () => lines.filter(line => line.startsWith('MOUSE'));
    await until(() => clicks().length >= told.length);
    expect(clicks()).toEqual(told);
  });

  it('text is typed and pasted into Notepad and read back', async () => {
    await openNotepad();
    const typed = `Ab 你好 😀 'x' "y" \`z\` $(exit)|\r\n`;
    expect(await once(native.spawnType(typed)!, 'close')).toEqual([0, null]);
    expect(await once(native.spawnType('第二行', { paste: true })!, 'close')).toEqual([0, null]);
    await showsText(`${typed}第二行`);
    const elsewhere = native.spawnType('x', { paste: true, hwnd: listWindows().at(-1)!.hwnd })!;
    expect(await once(elsewhere, 'close')).toEqual([20, null]);
    expect(lines).toContain('CHAR|你');
  });

  it('typing ends where another window comes up, and tells how far it got', async () => {
    const hwnd = await openNotepad();
    const text = 'a\r\n'.repeat(100);
    const typing = native.outputOf(native.spawnType(text, { hwnd })!, 60_000);
    await until(async () => (await replay.getText(PAGE))?.startsWith('a\r\na'));
    openWindow('Intruder', 600, 400);
    const { code, output } = await typing;
    expect(code).toBe(20);
    await showsTyped(text.slice(0, Number(output)));
  });

  it.skipIf(!realPowerShell)('so does the script where the program is missing', async () => {
    waitForPrograms();
    vi.stubEnv('VQR_NATIVE_DEBUG', '1');
    onTestFinished(() => {
      vi.unstubAllEnvs();
      vi.restoreAllMocks();
    });
    const hwnd = await openNotepad();
    await injectTextHumanized('你😀', { hwnd });
    await showsText('你😀');
    const typing = injectTextHumanized('a'.repeat(100), { hwnd }).catch(messageOf);
    await until(async () => (await replay.getText(PAGE))?.endsWith('aa'));
    openWindow('Intruder', 600, 400);
    const [, typed] = /「Intruder」.*已输入 (\d+) 字/.exec(String(await typing)) ?? [];
    await showsTyped(`你😀${'a'.repeat(Number(typed))}`);
  });

  it('a control is listed, found again and told from its double', async () => {
    const reply = await sentinel.list({ windowTitle: 'tests “A”', includeFull: true });
    expect(reply?.['controls']).toMatchObject([
      { controlType: 'ControlType.Edit', automationId: '101', x: 114, y: 133, w: 300, h: 60 },
      { name: 'Save', cx: 174, cy: 218 },
      { name: 'Keep' },
      { name: 'Save', cx: 174, cy: 258 },
    ]);
    expect(await sentinel.list({ windowTitle: 'tests', controlType: 'edit', maxCount: 1 })).toMatchObject({
      controls: [{ className: 'Edit' }],
    });
    expect((await sentinel.list({ windowTitle: 'nowhere' }))?.['diag']).toContain('nowhere');
    // Its controls have the same names and stand elsewhere.
    const { hwnd } = listWindows().find(({ title }) => title.startsWith('Chat'))!;
    const other = await sentinel.list({ hwnd, windowTitle: 'tests', includeFull: true });
    expect(other?.['controls']).toMatchObject([{ x: 614 }, { cx: 674 }, { name: 'Keep' }, { cx: 674 }]);

    const probe = native.spawnUia();
    probe.stdin.end('POINT 174 258\nPOINT x\nCUR\n');
    const [element = '', ...others] = (await text(probe.stdout)).split('\n');
    expect(others).toEqual(['ELEM|', expect.stringMatching(/^CUR\|\d+\|\d+$/), '']);
    const found = JSON.parse(element.slice(5));
    expect(found).toMatchObject({
      name: 'Save',
      controlType: 'ControlType.Button',
      automationId: '104',
      path: [3, 0],
      rect: { x: 114, y: 243, w: 120, h: 30 },
      windowRect: { x: 100, y: 100, w: 400, h: 300 },
    });
    expect(found.windowTitle).toContain(TITLE);
    const nameless = { ...found, automationId: '' };
    expect(await replay.findElement(nameless)).toEqual({ x: 174, y: 258 });
    expect(await replay.findElement({ ...nameless, path: [1] })).toEqual({ x: 174, y: 218 });
    expect(await replay.findElement(found, [found.processId])).toBeNull();
    // It is out of view.
    expect(await replay.findElement({ ...BOX, automationId: '105' })).toBeNull();
  });

  it.each<[string, string, string[], RegExp]>([
    // The last one vanishes before anybody can go on from it.
    [
      'a password box',
      'LoginWindow',
      ['', 'Save', 'Keep', 'Save', '', 'Log in', 'Gone'],
      /^「.*没有读完.*另有 1 个/,
    ],
    [
      'a page that is described when asked for',
      'Chrome_WidgetWin_1',
      ['', 'Save', 'Keep', '', 'Save'],
      /^另有 1 个/,
    ],
    ['a refusal', 'RefusingWindow', [], /^「Trouble」没有读完.*denied/],
  ])('%s spoils no list of controls', async (_what, className, names, diagnosis) => {
    const window = openWindow('Trouble', 600, 400, 0, className);
    await windowTitled('Trouble');
    const { controls, diag } = (await sentinel.list({ windowTitle: 'Trouble', includeFull: true })) as {
      controls: { name: string; value: string }[];
      diag: string;
    };
    window.kill();
    expect(controls.map(({ name }) => name)).toEqual(names);
    expect(controls.map(({ value }) => value).join('')).toBe('');
    expect(diag).toMatch(diagnosis);
    await until(async () => !(await replay.findWindow('Trouble')));
  });

  it('a list of controls ends in time', async () => {
    openWindow('Slow', 600, 400, 40, 'SlowWindow');
    await windowTitled('Slow');
    const { controls, diag } = (await sentinel.list({ windowTitle: 'Slow' })) as Record<string, string>;
    expect(controls!.length).toBeLessThan(30);
    expect(diag).toContain('2.5 秒后停止');
  });

  it('the icons behind the arrow beside the clock are named, each with the look that it has now', async () => {
    const readTray = async () => {
      const answer = await text(spawn(native.findUiaExe() ?? '', ['TRAY']).stdout);
      return JSON.parse(answer.replace(/^TRAY\|/, ''));
    };
    expect(await readTray()).toEqual({ apps: [], count: 0, visible_count: 0, overflow_count: null });
    openWindow('Hidden icons', 600, 400, 0, 'NotifyIconOverflowWindow');
    await windowTitled('Hidden icons');
    expect(await readTray()).toEqual({
      apps: [{ name: 'Save', bitmap: expect.stringMatching(/^[0-9A-F]{40}$/) }],
      ...{ count: 1, visible_count: 0, overflow_count: 1 },
    });
  });

  it('a picture shows the window, in whole or in part', async () => {
    await windowTitled(TITLE);
    const colorsOf = async (picture: string) => {
      const image = sharp(Buffer.from(picture, 'base64')).removeAlpha();
      const { data, info } = await image.raw().toBuffer({ resolveWithObject: true });
      return [info.width, info.height, ...data.subarray(0, 3)];
    };
    const blue = [0, 128, 255];
    expect(await colorsOf((await replay.capture(...FREE, 20, 10)) ?? '')).toEqual([20, 10, ...blue]);
    const helper = native.spawnCapture({ left: FREE[0], top: FREE[1], width: 0, height: 0 });
    expect(await colorsOf(await text(helper.stdout))).toEqual([1280 - FREE[0], 800 - FREE[1], ...blue]);
    const failing = native.spawnCapture({ left: 5000, width: 0, height: 3 });
    expect(await text(failing.stdout)).toBe('FAIL\n');
  });

  it('the keys of an open menu reach the program alone', async () => {
    await windowTitled(TITLE);
    await mouse.physicalClick(200, 150);
    const before = await replay.getText(BOX);
    writeFileSync(join(flags, '.rpa_menu_open.flag'), '1');
    press(ENTER);
    await until(() => lines.includes('KEY|13'));
    rmSync(join(flags, '.rpa_menu_open.flag'));
    press(ENTER);
    await until(async () => (await replay.getText(BOX)) !== before);
    expect(await replay.getText(BOX)).toBe(`${before}\r\n`);
  });

  it('a helper ends with the program that started it, though its input was closed before', async () => {
    const script = `
      const typing = require('node:child_process').spawn(process.argv[1], ['--humanized']);
      typing.stdin.end('x'.repeat(1e5));
      console.log(typing.pid);`;
    const program = spawn(process.execPath, ['-e', script, native.findTypeExe() ?? '']);
    const [id] = (await once(program.stdout, 'data')).map(String).map(Number);
    await until(() => lines.includes('CHAR|x'));
    program.kill();
    const isGone = () => {
      try {
        return !process.kill(id ?? 0, 0);
      } catch {
        return true;
      }
    };
    await until(isGone);
  });
});
