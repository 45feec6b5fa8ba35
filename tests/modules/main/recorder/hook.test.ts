import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import * as native from '../../../../app/modules/main/gui/native-host';
import * as recorder from '../../../../app/modules/main/recorder';
import { _queryCursorSync, _queryElementAsync } from '../../../../app/modules/main/recorder/point-probe';
import * as countdown from '../../../../app/modules/main/recorder/rpa-countdown';
import * as customMode from '../../../../app/modules/main/recorder/rpa-custom-mode';
import * as picker from '../../../../app/modules/main/recorder/rpa-region-picker';
import { S } from '../../../../app/modules/main/recorder/state';
import { setDesktop } from '../../../../standin/desktop/state';

function fakeHelper() {
  const stdout = new EventEmitter();
  const asked: string[] = [];
  const ask = (line: string) => void asked.push(line.trimEnd());
  return Object.assign(new EventEmitter(), {
    stdin: { write: ask, end: ask },
    stdout,
    stderr: { resume() {} },
    kill: vi.fn(),
    /** The questions since the last look. */
    asked: () => asked.splice(0),
    say: (...lines: string[]) =>
      void stdout.emit('data', Buffer.from(lines.map(line => `${line}\n`).join(''))),
  });
}
type Helper = ReturnType<typeof fakeHelper>;

let hook: Helper;
let probes: Helper[];
/** The latest helper that names elements. */
const probe = () => probes.at(-1)!;

function fakeWindow(handle = 0n) {
  const buffer = Buffer.alloc(8);
  buffer.writeBigInt64LE(handle);
  return {
    isDestroyed: () => false,
    isVisible: () => true,
    destroy: vi.fn(),
    hide: vi.fn(),
    setBounds: vi.fn(),
    setAlwaysOnTop: () => {},
    isFocused: () => false,
    getNativeWindowHandle: () => buffer,
    webContents: { send: vi.fn() },
  };
}
let highlight: ReturnType<typeof fakeWindow>;
const keysInMenu = (window: ReturnType<typeof fakeWindow>) =>
  window.webContents.send.mock.calls.map(([, key]) => key);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  setDesktop();
  probes = [];
  hook = fakeHelper();
  vi.spyOn(native, 'spawnHook').mockReturnValue(hook as never);
  vi.spyOn(native, 'spawnUia').mockImplementation(() => {
    probes.push(fakeHelper());
    return probe() as never;
  });
  vi.spyOn(countdown, 'open').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  highlight = fakeWindow();
  S._highlightWin = highlight as never;
  recorder.start();
  highlight.hide.mockClear();
  vi.advanceTimersByTime(700);
});
afterEach(async () => {
  S._keycapWin = S._panel = null;
  const stopped = recorder.stop();
  await vi.runAllTimersAsync();
  await stopped;
  recorder.cancelPending();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const element = (members: object = {}) =>
  `ELEM|${JSON.stringify({ name: '发送', processId: 7, hwnd: 0, rect: { x: 5, y: 6, w: 70, h: 20 }, ...members })}`;

describe('the frame', () => {
  it('follows the pointer with one question at a time, and ends where the pointer does', () => {
    hook.say('HOOK_READY', 'MOVE|10');
    hook.stdout.emit('data', Buffer.from('MOVE|1'));
    hook.say('0,20\r', 'MOVE|11,20', 'MOVE|-12,20');
    expect(probe().asked()).toEqual(['POINT 10 20']);
    probe().say(element());
    expect(probe().asked()).toEqual(['POINT -12 20']);
    expect(highlight.setBounds).toHaveBeenCalledWith({ x: 5, y: 6, width: 70, height: 20 });
    probe().say(element({ rect: { x: 5, y: 6, w: 0, h: 20 } }));
    expect(highlight.setBounds).toHaveBeenLastCalledWith({ x: 5, y: 6, width: 1, height: 20 });
    expect(probe().asked()).toEqual([]);
    expect(S._currentHoverElement?.name).toBe('发送');
  });

  it.each([
    ['the panel, by its handle', element({ windowHwnd: -2 })],
    ['the program itself', element({ processId: process.pid })],
    ['the whole screen', element({ rect: { x: 0, y: 0, w: 1920, h: 1030 } })],
    ['nothing, three times', 'ELEM|', 'ELEM|{', element({ rect: { x: 0, y: 0, w: 0, h: 0 } })],
  ])('leaves %s alone', (_what, ...answers) => {
    S._panel = fakeWindow(-2n) as never;
    for (const answer of answers) {
      expect(highlight.hide).not.toHaveBeenCalled();
      probe().say(answer);
    }
    expect(highlight.hide).toHaveBeenCalledOnce();
    expect(highlight.setBounds).not.toHaveBeenCalled();
  });

  it('stays on the chosen window, whatever answer is still to come', async () => {
    probe().say(element({ windowTitle: '聊天', windowRect: { x: 0, y: 0, w: 900, h: 700 } }));
    hook.say('MOVE|10,20', 'CTRL|down|10|20', 'CTRL|up');
    await vi.waitFor(() => expect(customMode.isPickingWindow()).toBe(false));
    const frames = highlight.setBounds.mock.calls.length;
    probe().say(element());
    expect(highlight.setBounds).toHaveBeenCalledTimes(frames);
  });

  it('comes back with a new helper when the old one hangs, but not at every move', () => {
    const move = (after: number) => {
      vi.advanceTimersByTime(after);
      hook.say('MOVE|1,1');
    };
    move(0);
    move(3999);
    expect(probe().kill).not.toHaveBeenCalled();
    move(1);
    expect(probes[0]!.kill).toHaveBeenCalledOnce();
    expect(probes).toHaveLength(2);
    probe().emit('exit');
    move(999);
    expect(probes).toHaveLength(2);
    move(1);
    expect(probes).toHaveLength(3);
  });
});

describe('Escape', () => {
  it('goes to the open menu, like its other keys', () => {
    const menu = fakeWindow();
    Object.assign(S, { _menuOpen: true, _ctrlMenuWin: menu });
    hook.say('KEY|40', 'KEY|65', 'KEY|13', 'KEY|27');
    expect(keysInMenu(menu)).toEqual(['ArrowDown', 'Enter', 'Escape']);
    expect(customMode.isActive()).toBe(true);
  });

  it('leaves the guide, then the pick, then the recording, one at a time', () => {
    S._keycapWin = fakeWindow() as never;
    hook.say('KEY|27');
    expect(customMode.isActive()).toBe(true);
    S._keycapWin = null;
    hook.say('KEY|27');
    expect(customMode.isActive()).toBe(false);
    picker.begin({ delaySec: 5 });
    const panel = fakeWindow();
    S._panel = panel as never;
    hook.say('KEY|27');
    expect([picker.isPicking(), recorder.isRecording()]).toEqual([false, true]);
    // The panel no longer says that Escape cancels the pick.
    const noTip = { event: 'custom-tip', data: { html: '' } };
    expect(panel.webContents.send).toHaveBeenCalledExactlyOnceWith('rpa-recording-event', noTip);
    hook.say('KEY|27');
    expect(recorder.isRecording()).toBe(false);
  });
});

describe('Ctrl', () => {
  it('counts once while it is held, and belongs to the popup while one is open', () => {
    const confirm = vi.spyOn(customMode, 'onCtrlConfirm').mockImplementation(() => {});
    hook.say('CTRL|down|64|48', 'CTRL|down|64|48', 'CTRL|up', 'CTRL|down|1|2', 'CTRL|up');
    expect(confirm.mock.calls).toEqual([
      [64, 48],
      [1, 2],
    ]);
    S._keycapWin = fakeWindow() as never;
    hook.say('CTRL|down|1|2');
    S._keycapWin = null;
    S._inputWinOpen = true;
    hook.say('CTRL|down|1|2');
    S._inputWinOpen = false;
    expect(confirm).toHaveBeenCalledTimes(2);
  });

  it('is free again after a pick that began while it was held', () => {
    const confirm = vi.spyOn(customMode, 'onCtrlConfirm').mockImplementation(() => {});
    hook.say('CTRL|down|1|2');
    picker.begin({ delaySec: 5 });
    hook.say('CTRL|up');
    picker.cancel();
    hook.say('CTRL|down|3|4');
    expect(confirm).toHaveBeenCalledTimes(2);
  });

  it('leaves a menu open that belongs to no guide', () => {
    customMode.exit();
    const enter = vi.spyOn(customMode, 'enter').mockReturnValue({ success: true });
    S._menuOpen = true;
    hook.say('CTRL|down|1|2', 'KEY|40', 'CTRL|up');
    expect(enter).not.toHaveBeenCalled();
    S._menuOpen = false;
    hook.say('CTRL|down|1|2');
    expect(enter).toHaveBeenCalledExactlyOnceWith(1, 2);
  });

  it('confirms settings', () => {
    const menu = fakeWindow();
    Object.assign(S, { _menuOpen: true, _ctrlMenuWin: menu, _scrollCfgOpen: true });
    hook.say('CTRL|down|1|2');
    expect(keysInMenu(menu)).toEqual(['Ctrl']);
  });

  it('confirms a text when it is let go alone', () => {
    const menu = fakeWindow();
    Object.assign(S, { _menuOpen: true, _ctrlMenuWin: menu, _notifyCfgOpen: true });
    hook.say('CTRL|down|1|2', 'KEY|86', 'CTRL|up');
    expect(keysInMenu(menu)).toEqual([]);
    hook.say('CTRL|down|1|2', 'MOVE|5,5', 'CTRL|up');
    expect(keysInMenu(menu)).toEqual(['Ctrl']);
  });
});

it('leaves all keys to a text that is being written', () => {
  const menu = { ...fakeWindow(), isFocused: () => true };
  const back = vi.spyOn(customMode, 'backStep').mockImplementation(() => {});
  Object.assign(S, { _menuOpen: true, _ctrlMenuWin: menu, _notifyCfgOpen: true });
  hook.say('SHIFT|down', 'SHIFT|up', 'KEY|13', 'KEY|27');
  expect(keysInMenu(menu)).toEqual([]);
  expect(back).not.toHaveBeenCalled();
  expect(customMode.isActive()).toBe(true);
});

it.each([
  [['SHIFT|down', 'MOVE|5,5', 'SHIFT|up'], 1],
  [['SHIFT|down', 'KEY|65', 'CHAR|A', 'SHIFT|up'], 0],
  [['SHIFT|down', 'MOUSE|left|1,1|false|true', 'SHIFT|up'], 0],
  [['SHIFT|up'], 0],
])('after %j steps back %i times', (lines, times) => {
  const back = vi.spyOn(customMode, 'backStep').mockImplementation(() => {});
  hook.say(...lines);
  expect(back).toHaveBeenCalledTimes(times);
});

it('passes clicks to the guide, but for the one that started the recording', () => {
  const click = vi.spyOn(customMode, 'onClick').mockImplementation(() => {});
  S._session!.startTime = Date.now() - 699;
  hook.say('MOUSE|left|100,200|false|false');
  expect(click).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  hook.say('MOUSE|left|100,200|false|false', 'MOUSE|left|x|false|false', 'nonsense');
  expect(click.mock.calls).toEqual([['left', 100, 200]]);
});

it('asks once for an element and for the pointer, and does not wait for ever', async () => {
  const found = _queryElementAsync(10.4, 20.6);
  expect(probe().asked()).toEqual(['POINT 10 21']);
  probe().say('ELEM|', element());
  expect(await found).toMatchObject({ name: '发送' });
  expect(probe().kill).toHaveBeenCalled();
  const none = _queryElementAsync(1, 1);
  vi.advanceTimersByTime(700);
  expect(await none).toBeNull();

  const resident = probes[0]!;
  const point = _queryCursorSync();
  expect(resident.asked()).toEqual(['CUR']);
  resident.say('CUR|12|34');
  expect(await point).toEqual({ x: 12, y: 34 });
  const broken = _queryCursorSync();
  resident.say('CUR|a|b');
  expect(await broken).toBeNull();
});
