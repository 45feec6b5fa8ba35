import { beforeEach, describe, expect, it, vi } from 'vitest';
import { placeOf } from '../../../../app/modules/main/gui/measure-window';
import * as recorder from '../../../../app/modules/main/recorder';
import * as menu from '../../../../app/modules/main/recorder/ctrl-menu';
import type { FrameResult } from '../../../../app/modules/main/recorder/records';
import { _onRegionDone } from '../../../../app/modules/main/recorder/region-picks';
import * as customMode from '../../../../app/modules/main/recorder/rpa-custom-mode';
import * as picker from '../../../../app/modules/main/recorder/rpa-region-picker';
import { S } from '../../../../app/modules/main/recorder/state';
import { _waitChainPoint } from '../../../../app/modules/main/recorder/wait-chain';
import { setDesktop } from '../../../../standin/desktop/state';

const lock = { hwnd: '77', title: '聊天', rect: placeOf({ x: 100, y: 50, width: 800, height: 600 }) };

/** A frame over another window, which counts only where none is locked. */
const frame = (x: number, y: number, w = 60, h = 30): FrameResult => ({
  physRect: { x, y, w, h },
  centerX: x + w / 2,
  centerY: y + h / 2,
  anchorBase64: 'UE5H',
  anchorW: w,
  anchorH: h,
  windowTitle: '别的',
  windowHwnd: '88',
  windowRect: placeOf({ x: 0, y: 0, width: 50, height: 50 }),
});

/** What was asked since the last look: `pick` for a frame, else the menu's mode. */
const asked: unknown[] = [];
const steps = () => S._session!.steps;

beforeEach(() => {
  setDesktop();
  asked.length = 0;
  vi.spyOn(picker, 'begin').mockImplementation(({ delaySec = 0 } = {}) => {
    asked.push(delaySec ? `pick after ${delaySec}` : 'pick');
    return { success: true };
  });
  vi.spyOn(menu, 'forceHamburger').mockImplementation((_x, _y, mode) => {
    asked.push(mode);
    return null;
  });
  vi.spyOn(customMode, 'getSelection').mockReturnValue({ win: lock, x: 400, y: 0 });
  const ps = { kill: () => true } as never;
  S._session = { name: 'a', steps: [], order: 0, startTime: 0, ps, ready: true, baseIndex: 0 };
  S._ctrlMenuPos = { x: 7, y: 300 };
  S._pendingWait = null;
  S._highlightWin = { isDestroyed: () => false, isVisible: () => false } as never;
  customMode.enter();
});

it.each([
  [
    'click',
    { action: 'click', windowHwnd: '77', absX: 400, absY: 300, relX: 300, relY: 250, anchorBase64: null },
  ],
  ['movehere', { action: 'move' }],
])('writes a step for "%s" and waits for the next window', (choice, step) => {
  recorder.handleCtrlMenuAction(choice);
  expect(steps()).toMatchObject([step]);
  expect(customMode.isPickingWindow()).toBe(true);
});

it.each([
  [
    { dir: 'up', amount: 80 },
    { scrollDir: 'up', scrollAmount: 50 },
  ],
  [
    { dir: 'x', amount: 0 },
    { scrollDir: 'down', scrollAmount: 1 },
  ],
  [{}, { scrollDir: 'down', scrollAmount: 1 }],
  [{ cancel: true }, undefined],
])('scrolls as %j says', (settings, step) => {
  recorder.handleCtrlMenuAction('scroll');
  recorder.handleCtrlScrollCfg(settings);
  recorder.handleCtrlScrollCfg(settings);
  expect(asked).toEqual(['scrollcfg']);
  expect(steps()).toMatchObject(step ? [{ action: 'scroll', absX: 400, ...step }] : []);
});

describe('a frame', () => {
  it.each(['ocr', 'image'])('says what is to be read for "%s"', choice => {
    recorder.handleCtrlMenuAction(choice);
    _onRegionDone(frame(200, 100));
    const read = {
      action: choice,
      windowTitle: '聊天',
      anchorBase64: null,
      anchorW: 60,
      customAnchor: false,
    };
    expect(steps()).toMatchObject([{ ...read, relX: 130, relY: 65 }]);
    expect([asked, customMode.isPickingWindow()]).toEqual([['pick'], true]);
  });

  it.each([
    [
      'rightclick',
      { action: 'rightclick', anchorOffX: 30, anchorOffY: 15, anchorPhysW: 60, customAnchor: true },
    ],
    ['move_hover', { action: 'move', delayBefore: 800 }],
    ['wait_image', { action: 'wait_image', ms: 10_000, delayBefore: 0 }],
    ['cancel', undefined],
  ])('becomes an anchor for "%s"', (choice, step) => {
    recorder.handleCtrlPick('anchor_delay5');
    expect(customMode.isActive()).toBe(false);
    _onRegionDone(frame(200, 100));
    recorder.handleCtrlAnchorAct(choice);
    recorder.handleCtrlAnchorAct(choice);
    expect(asked).toEqual(['pick after 5', 'anchoract']);
    expect(steps()).toMatchObject(step ? [{ windowHwnd: '77', relX: 130, ...step }] : []);
    expect(customMode.isPickingWindow()).toBe(true);
  });

  it('can tell where another one lies, which is read', () => {
    recorder.handleCtrlPick('anchor');
    _onRegionDone(frame(200, 100));
    recorder.handleCtrlAnchorAct('ocr');
    _onRegionDone(frame(200, 80, 300, 200));
    const region = { regionOffX: 0, regionOffY: -20, regionW: 300, regionH: 200 };
    expect(steps()).toMatchObject([{ action: 'ocr', anchorBase64: 'UE5H', absX: 230, ...region }]);
    expect(asked).toEqual(['pick', 'anchoract', 'pick']);
  });

  it('in the taskbar counts from the screen, and from the window below it without a lock', () => {
    expect(recorder.beginAdhocRegion()).toEqual({ success: true });
    _onRegionDone(frame(200, 1040));
    recorder.handleCtrlAnchorAct('click');
    recorder.beginAdhocRegion();
    _onRegionDone(frame(200, 100));
    recorder.handleCtrlAnchorAct('click');
    expect(steps()).toMatchObject([
      { tray: true, relX: null, windowTitle: '别的' },
      { tray: false, relX: 230, windowHwnd: '88' },
    ]);
  });
});

describe('the wait for an element', () => {
  const begin = () => {
    recorder.handleCtrlPick('wait_element');
    _onRegionDone(frame(90, 80, 400, 300));
    _onRegionDone(frame(200, 100));
  };

  it('asks where, for what, what to do meanwhile and then', () => {
    begin();
    recorder.handleCtrlWaitAct('fix_doubleclick');
    recorder.handleCtrlWaitAct('none');
    _waitChainPoint(500, 400);
    recorder.handleCtrlWaitAppear('notify');
    recorder.handleCtrlNotifyCfg({ prompt: ' ', attach: 'x' });
    expect(asked).toEqual(['pick', 'pick', 'waitact', 'waitappear', 'notifycfg']);
    const [step] = steps();
    expect(step).toMatchObject({
      action: 'wait_element',
      windowTitle: '聊天',
      relX: 130,
      waitRegion: { x: 0, y: 30, width: 400, height: 300 },
      waitAct: { type: 'click', action: 'doubleclick', absX: 500, relX: 400, relY: 350 },
      appearAct: 'notify_llm',
      notifyPrompt: '值守的目标元素出现了，请按预设流程处理。',
      notifyAttach: 'none',
      notifyStop: true,
    });
    expect(step).not.toHaveProperty('scrollFindMax');
    expect([S._pendingWait, customMode.isPickingWindow()]).toEqual([null, true]);
  });

  it.each([
    [
      { amount: 99, dir: 'up' },
      { amount: 50, dir: 'up', times: 20 },
    ],
    [
      { amount: 3, times: 0 },
      { amount: 3, dir: 'down', times: 1 },
    ],
  ])('scrolls meanwhile as %j says', (settings, waitAct) => {
    begin();
    recorder.handleCtrlWaitAct('scroll');
    recorder.handleCtrlScrollCfg(settings);
    recorder.handleCtrlWaitAppear('click');
    const { amount: scrollFindStep, times: scrollFindMax } = waitAct;
    expect(steps()).toMatchObject([
      { waitAct: { type: 'scroll', ...waitAct }, scrollFindStep, scrollFindMax },
    ]);
  });

  it('clicks a framed button meanwhile', () => {
    begin();
    recorder.handleCtrlWaitAct('anchor_click');
    _onRegionDone(frame(300, 200));
    recorder.handleCtrlWaitAppear('none');
    const button = { type: 'anchor', action: 'click', anchorBase64: 'UE5H', relX: 230, relY: 165 };
    expect(steps()).toMatchObject([{ waitAct: button, appearAct: 'none' }]);
  });

  it('goes back question by question, and gives up at the first', () => {
    begin();
    recorder.handleCtrlWaitAct('scroll');
    const stages = ['menu', 'target', 'region', undefined].map(() => {
      customMode.backStep();
      return S._pendingWait?.stage;
    });
    expect(stages).toEqual(['menu', 'target', 'region', undefined]);
    expect(customMode.isPickingWindow()).toBe(true);
  });

  it.each([
    ['Escape', () => customMode.onEsc()],
    ['its menu', () => recorder.handleCtrlWaitAct('cancel')],
    ['its settings', () => recorder.handleCtrlNotifyCfg({ cancel: true })],
  ])('is given up by %s', (_what, cancel) => {
    begin();
    recorder.handleCtrlWaitAct('none');
    recorder.handleCtrlWaitAppear('notify');
    cancel();
    expect([S._pendingWait, steps(), customMode.isPickingWindow()]).toEqual([null, [], true]);
  });
});

it('types a text where the menu was opened', () => {
  S._inputWin = { isDestroyed: () => false, isVisible: () => true, destroy() {} } as never;
  recorder.handleCtrlMenuAction('input');
  expect([S._inputWinOpen, customMode.isActive()]).toEqual([true, false]);
  recorder.submitInput('你好');
  const element = { rect: { x: 399, y: 299, w: 2, h: 2 }, name: '' };
  expect(steps()).toMatchObject([
    { action: 'type', text: '你好', absX: 400, absY: 300, relX: null, element },
  ]);
  // The chosen window is waited for, and isn't the step's own.
  const awaited = { windowTitle: '聊天', windowHwnd: '77' };
  expect(steps()).toMatchObject([{ awaited, windowTitle: '', windowHwnd: null }]);
  expect([S._inputWinOpen, customMode.isPickingWindow()]).toEqual([false, true]);
});
