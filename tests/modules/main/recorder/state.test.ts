import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import * as state from '../../../../app/modules/main/recorder/state';
import { setDesktop } from '../../../../standin/desktop/state';

const { S } = state;

function fakeWindow(members: object = {}) {
  const send = vi.fn();
  const calls: string[] = [];
  const note = (name: string) => () => void calls.push(name);
  const window = {
    isDestroyed: () => false,
    isMinimized: () => false,
    minimize: note('minimize'),
    restore: note('restore'),
    show: note('show'),
    webContents: { send },
    ...members,
  };
  return { window: window as never, send, calls };
}

beforeEach(() => {
  setScriptsDir(app.getPath('userData'));
  S._mainWindow = S._panel = S._panelBounds = null;
});

it('tells the main window and the panel, whichever of them listens', () => {
  const gone = fakeWindow({ isDestroyed: () => true });
  const broken = fakeWindow({ webContents: null });
  const panel = fakeWindow();
  state._emit('stopped', { name: 'a', count: 1 });
  S._panel = panel.window;
  for (const { window } of [gone, broken]) {
    S._mainWindow = window;
    state._emit('stopped', { name: 'a', count: 2 });
  }
  expect(gone.send).not.toHaveBeenCalled();
  const event = { event: 'stopped', data: { name: 'a', count: 2 } };
  expect(panel.send.mock.calls).toEqual([
    ['rpa-recording-event', event],
    ['rpa-recording-event', event],
  ]);
});

it('takes the main window away and brings it back, also when it was hidden', () => {
  const open = fakeWindow();
  const minimized = fakeWindow({ isMinimized: () => true });
  for (const { window } of [open, minimized]) {
    S._mainWindow = window;
    state._minimizeMainWindow();
    state._restoreMainWindow();
  }
  expect([open.calls, minimized.calls]).toEqual([
    ['minimize', 'show'],
    ['restore', 'show'],
  ]);
});

it.each([
  [-1, '4294967295'],
  ['-1', '4294967295'],
  [2n ** 64n - 5n, '4294967291'],
  [' 0x10 ', '16'],
  [undefined, ''],
  ['', ''],
  ['abc', 'abc'],
  [1.5, '1.5'],
])('compares the window handle %s as "%s"', (handle, text) => expect(state._normHwnd(handle)).toBe(text));

it('copies what names an element', () => {
  expect(state._cloneElement(null)).toBeNull();
  const rect = { x: 1, y: 2, w: 3, h: 4 };
  const path = [{ index: 1 }];
  const given = { name: '登录', path, rect: { ...rect, more: 5 }, windowTitle: '微信', extra: 1 };
  const copy = state._cloneElement(given, '');
  expect(copy).toEqual({
    name: '登录',
    controlType: '',
    processId: 0,
    hwnd: '',
    automationId: '',
    className: '',
    path,
    rect,
    windowHwnd: '',
    windowRect: null,
    windowTitle: '微信',
  });
  expect(copy!.path).not.toBe(path);
  expect(state._cloneElement({ path: 'x' as never }, '标题')).toMatchObject({
    path: [],
    windowTitle: '标题',
  });
});

describe('places on displays of different scale', () => {
  const corner = (x: number, y: number) => ({ x: x - 420, y: y - 64, width: 420, height: 64 });
  beforeEach(() =>
    setDesktop({
      monitors: [
        { id: 1, name: 'A', bounds: { x: 0, y: 0, width: 2880, height: 1620 }, scaleFactor: 1.5 },
        { id: 2, name: 'B', bounds: { x: 2880, y: 0, width: 3840, height: 2160 }, scaleFactor: 2 },
      ],
    }),
  );

  it('know the taskbar', () => {
    expect([1531, 1530].map(y => state._isTray(100, y))).toEqual([true, false]);
    expect(state._isTray(100, 5000)).toBe(false);
    expect(state._trayRegionFor(3000, 5)).toEqual(corner(6720, 2160));
    expect(state._trayRegionFor(3000, null)).toEqual(corner(2880, 1620));
    expect(state._trayRegionFor(-5000, 0)).toEqual(corner(2880, 1620));
  });

  it('know the panel, edges included', () => {
    expect(state._isInPanelPhys(100, 100)).toBe(false);
    S._panelBounds = { x: 100, y: 10, width: 340, height: 520 };
    const inside = [
      [150, 15],
      [660, 795],
      [661, 795],
      [149, 20],
    ].map(([x, y]) => state._isInPanelPhys(x!, y!));
    expect(inside).toEqual([true, true, false, false]);
    state._debugLog('一行');
    const log = readFileSync(join(app.getPath('userData'), 'rpa_debug.log'), 'utf8')
      .trim()
      .split('\n');
    expect(log.at(-1)).toMatch(/^\[[\d-]+T[\d:.]+Z\] 一行$/);
  });

  it("read the panel's handle", () => {
    const handle = Buffer.alloc(8);
    handle.writeBigInt64LE(-2n);
    S._panel = fakeWindow({ getNativeWindowHandle: () => handle }).window;
    expect(state._panelHwnd()).toBe('4294967294');
    S._panel = fakeWindow({ getNativeWindowHandle: () => Buffer.alloc(2) }).window;
    expect(state._panelHwnd()).toBeNull();
  });
});
