// Linux only: there the desktop is simulated.
import { beforeEach, describe, expect, it, vi } from 'vitest';
import * as inject from '../../../../app/modules/main/gui/workspace_text_inject';
import type { Step } from '../../../../app/modules/main/replay/records';
import { type DesktopWindow, readDesktop, setDesktop } from '../../../../standin/desktop/state';
import { begin, button, chat, done, movedBy, openWindows, replay, SEND, WINDOW } from './scene';

beforeEach(begin);

const windowRect = { left: WINDOW.x, top: WINDOW.y, right: 1100, bottom: 800 };
const recorded = { windowTitle: '聊天', windowHwnd: '7', windowRect, delayBefore: 0 };
const click: Step = { ...recorded, action: 'click', relX: 10, relY: 50, absX: 310, absY: 250 };
const other = (members: Partial<DesktopWindow> = {}) =>
  chat({ hwnd: 8, title: '别的', pid: 80, controls: [], ...members });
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
    ['at its old place, of several with its title', [movedBy(chat({ hwnd: 8 }), 90), chat({ hwnd: 9 })], 9],
  ])('%s', async (_name, windows, hwnd) => {
    openWindows(...windows);
    expect(await replay(click)).toMatchObject({ success: true, steps: [{ absX: 310, absY: 250 }] });
    expect(reached()).toEqual([hwnd]);
  });

  it('of a menu, which is a new one each time', async () => {
    const menu = {
      ...other({ title: '', className: '#32768' }),
      rect: { x: 300, y: 240, width: 90, height: 200 },
    };
    const entry = { ...click, windowTitle: '(无标题)', windowHwnd: '55' };
    openWindows(menu, chat());
    expect(await replay(entry)).toMatchObject({ success: true });
    openWindows(chat());
    expect(await replay(entry)).toMatchObject({ success: false });
    expect(reached()).toEqual([]);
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
  const box = other({ title: '错误', className: '#32770', owner: 7, isModal: true });

  it.each<[string, DesktopWindow[], RegExp]>([
    ['when the window is gone', [other()], /录制时的窗口「聊天」不在了/],
    ['when another one covers it', [other(), chat()], /是「别的」，不是「聊天」/],
    ['when a message box of its own blocks it', [{ ...box, rect: SEND }, chat()], /自己的对话框/],
  ])('%s', async (_name, windows, reason) => {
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

it('a text that is pasted while another window comes up is no success', async () => {
  openWindows(chat(), other());
  const paste = vi
    .spyOn(inject, 'injectText')
    .mockImplementation(() => setDesktop({ windows: [other(), chat()], foreground: 8 }));
  const result = await replay({ ...recorded, action: 'type', text: 'a' });
  paste.mockRestore();
  expect(result).toMatchObject({
    success: false,
    steps: [{ error: expect.stringContaining('文字可能没有进「聊天」') }],
  });
});
