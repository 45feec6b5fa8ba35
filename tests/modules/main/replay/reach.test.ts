// Linux only: there the desktop is simulated.
import { beforeEach, describe, expect, it, vi } from 'vitest';
import * as sleep from '../../../../app/common/sleep';
import * as inject from '../../../../app/modules/main/gui/workspace_text_inject';
import type { Step } from '../../../../app/modules/main/replay/records';
import { type DesktopWindow, readDesktop, setDesktop } from '../../../../standin/desktop/state';
import { begin, button, chat, done, movedBy, openWindows, record, replay, SEND, WINDOW } from './scene';

beforeEach(begin);

const windowRect = { left: WINDOW.x, top: WINDOW.y, right: 1100, bottom: 800 };
const recorded = { windowTitle: '聊天', windowHwnd: '7', windowRect, delayBefore: 0 };
const click: Step = { ...recorded, action: 'click', relX: 10, relY: 50, absX: 310, absY: 250 };
const other = (members: Partial<DesktopWindow> = {}) =>
  chat({ hwnd: 8, title: '别的', pid: 80, controls: [], ...members });
const box = other({ title: '错误', className: '#32770', owner: 7, isModal: true });
const reached = () => done().map(event => 'hwnd' in event && event.hwnd);

describe('a step reaches its window', () => {
  it.each<[string, DesktopWindow[], number]>([
    ['when that is in the tray', [other(), chat({ isHidden: true })], 7],
    ['under another title', [other(), chat({ title: '聊天中' })], 7],
    ['when its handle is now that of another one', [other({ hwnd: 7 }), chat({ hwnd: 9 })], 9],
    [
      'when its handle is now that of a control',
      [other({ controls: [{ ...button('x', SEND), hwnd: 7 }] }), chat({ hwnd: 9 })],
      9,
    ],
    ['once it has opened', [], 7],
    ['once its dialog has closed', [{ ...box, rect: SEND }, chat()], 7],
    ['at its old place, of several with its title', [movedBy(chat({ hwnd: 8 }), 90), chat({ hwnd: 9 })], 9],
  ])('%s', async (_name, windows, hwnd) => {
    openWindows(...windows);
    const pause = vi.spyOn(sleep, 'pause').mockImplementation(async ms => {
      if (ms > 0) openWindows(chat());
    });
    expect(await replay(click)).toMatchObject({ success: true, steps: [{ absX: 310, absY: 250 }] });
    pause.mockRestore();
    expect(reached()).toEqual([hwnd]);
  });

  describe('of a menu, which is a new one each time,', () => {
    const place = { x: 300, y: 240, width: 90, height: 200 };
    const menu = (members: Partial<DesktopWindow> = {}) =>
      chat({ ...{ hwnd: 9, title: '', className: '#32768', controls: [], rect: place }, ...members });
    const entry: Step = {
      ...{ ...click, windowTitle: '(无标题)', windowHwnd: '55' },
      windowRect: { left: 300, top: 240, right: 390, bottom: 440 },
    };
    const elsewhere = { ...place, x: 700 };
    it.each<[string, DesktopWindow[], number | null]>([
      ['where it opens now', [menu({ rect: elsewhere }), chat()], 710],
      ['in the one window that Windows has for all menus', [menu({ hwnd: 55 }), chat()], 310],
      ['but not in that of another program', [menu({ pid: 80 }), chat()], null],
      ['nor in one with other entries', [menu({ rect: { ...place, height: 180 } }), chat()], null],
      ['nor in what lies there without it', [chat()], null],
    ])('%s', async (_name, windows, x) => {
      setDesktop({ windows, foreground: 7 });
      expect(await replay(entry)).toMatchObject({ success: x !== null });
      expect(done().flatMap(event => ('x' in event ? event.x : []))).toEqual(x === null ? [] : [x]);
    });

    it('where its picture is, if it has more entries now', async () => {
      const inMenu = (y: number) => ({ x: 310, y, width: 70, height: 24 });
      const showing = (height: number, y: number) =>
        menu({ rect: { ...place, height }, controls: [button('另存为', inMenu(y))] });
      setDesktop({ windows: [showing(200, 260), chat()], foreground: 7 });
      const { windowTitle, windowHwnd, windowRect } = entry;
      const step = await record('click', inMenu(260), { windowTitle, windowHwnd, windowRect });
      setDesktop({ windows: [showing(300, 400), chat()], foreground: 7 });
      expect(await replay(step)).toMatchObject({ success: true, steps: [{ absX: 345, absY: 412 }] });
      expect(reached()).toEqual([9]);
    });
  });

  it('and keys for no window in particular go to the one below the program', async () => {
    openWindows(other({ state: 'minimized' }), chat(), other({ hwnd: 9 }));
    expect(await replay({ action: 'key_combo', combo: 'enter', delayBefore: 0 })).toMatchObject({
      success: true,
    });
    expect(new Set(reached())).toEqual(new Set([7]));
  });
});

describe('nothing happens, and the replay ends,', () => {
  const steps: Step[] = [
    click,
    { ...recorded, action: 'type', text: 'a' },
    { ...recorded, action: 'key_combo', combo: 'enter' },
    { ...recorded, action: 'scroll', relX: 10, relY: 50 },
  ];
  /** The time until the window might have come passes at once. */
  const hurry = () => {
    let now = 0;
    vi.spyOn(performance, 'now').mockImplementation(() => {
      now += 1000;
      return now;
    });
  };

  it('off all screens, also without a window', async () => {
    hurry();
    const far = { absX: 5000, absY: 20, delayBefore: 0, action: 'click' } as const;
    for (const step of [far, { ...far, method: 'absolute' }]) {
      expect(await replay(step)).toMatchObject({ success: false, steps: [{ status: 'failed' }] });
    }
    expect(reached()).toEqual([]);
  });

  it('when its handle is now that of another program', async () => {
    hurry();
    openWindows(other({ hwnd: 7, title: '银行转账 - 网银' }));
    const { steps: results } = await replay({ ...click, windowTitle: '发票 - Excel' });
    expect(results).toMatchObject([{ error: expect.stringContaining('「发票 - Excel」不在了') }]);
    expect(reached()).toEqual([]);
  });

  it('when its control is out of view', async () => {
    const element = { name: '发送', windowTitle: '聊天' } as never;
    const below = button('发送', { ...SEND, y: WINDOW.y + 5000 });
    for (const action of ['click', 'type', 'move'] as const) {
      hurry();
      openWindows(chat({ controls: [below] }));
      const { steps: results } = await replay({ action, element, text: 'a', absX: 310, absY: 250 });
      expect(results).toMatchObject([{ error: expect.stringContaining('「发送」不在可见区域') }]);
      expect(reached()).toEqual([]);
    }
  });

  it.each<[string, DesktopWindow[], RegExp]>([
    ['when the window is gone', [other()], /录制时的窗口「聊天」不在了/],
    ['when another one covers it', [other(), chat()], /是「别的」，不是「聊天」/],
    ['when a message box of its own blocks it', [{ ...box, rect: SEND }, chat()], /自己的对话框/],
  ])('%s', async (_name, windows, reason) => {
    hurry();
    for (const step of steps) {
      setDesktop({ windows, foreground: windows[0]!.hwnd });
      const { success, steps: results } = await replay(step, { ...click, method: 'absolute' });
      expect([success, results]).toEqual([
        false,
        [expect.objectContaining({ error: expect.stringMatching(reason) })],
      ]);
      expect(readDesktop().events.filter(({ type }) => !['window', 'move'].includes(type))).toEqual([]);
    }
  });
});

describe('after a click on something that is not there', () => {
  const text: Step = { action: 'type', text: 'a', delayBefore: 0 };
  const dialog = other({ title: '查找', owner: 7, rect: { x: 0, y: 0, width: 99, height: 99 } });
  it.each<[string, DesktopWindow[], number, Step[], number | null]>([
    ['text goes to its window', [other({ rect: dialog.rect }), chat({ controls: [] })], 0, [], 7],
    ['or to a dialog of that', [dialog, chat({ controls: [] })], 8, [], 8],
    ['and nowhere when that is gone', [other()], 8, [], null],
    [
      'also after a wait in another one',
      [other({ rect: dialog.rect }), chat({ controls: [] })],
      0,
      [{ ...recorded, windowTitle: '别的', action: 'wait', ms: 1 }],
      7,
    ],
    ['unless another step has reached its own', [other()], 8, [{ ...click, windowTitle: '别的' }], 8],
  ])('%s', async (_name, windows, foreground, between, hwnd) => {
    const missed = { ...(await record('click')), scrollFindMax: 1 };
    setDesktop({ windows, foreground });
    const { steps: results } = await replay(missed, ...between, text);
    expect(results).toMatchObject([
      { reason: 'anchor_not_found' },
      ...between.map(() => ({ status: 'ok' })),
      { status: hwnd === null ? 'failed' : 'ok' },
    ]);
    const typed = readDesktop().events.flatMap(event => (event.type === 'text' ? event.hwnd : []));
    expect(typed).toEqual(hwnd === null ? [] : [hwnd]);
  });
});

it('a text that is pasted while another window comes up is no success', async () => {
  openWindows(chat(), other());
  const paste = vi
    .spyOn(inject, 'injectText')
    .mockImplementation(async () => setDesktop({ windows: [other(), chat()], foreground: 8 }));
  const result = await replay({ ...recorded, action: 'type', text: 'a' });
  paste.mockRestore();
  expect(result).toMatchObject({
    success: false,
    steps: [{ error: expect.stringContaining('文字可能没有进「聊天」') }],
  });
});
