import { beforeEach, expect, it, vi } from 'vitest';
import type { UiaElement } from '../../../../app/common/recorded-script';
import { placeOf } from '../../../../app/modules/main/gui/measure-window';
import type { WindowLock } from '../../../../app/modules/main/recorder/records';
import * as mode from '../../../../app/modules/main/recorder/rpa-custom-mode';

const rect = { x: 10, y: 20, w: 800, h: 600 };
const element = (members: Partial<UiaElement> = {}) =>
  ({ name: '发送', hwnd: 5, rect: { x: 50, y: 60, w: 80, h: 30 }, ...members }) as UiaElement;
const chat = element({ windowHwnd: 77, windowTitle: 'A <b> & B', windowRect: rect });
const measured: WindowLock = {
  hwnd: '99',
  title: '',
  rect: placeOf({ x: 0, y: 0, width: 300, height: 200 }),
};

const tips: string[] = [];
/** What the mode did to the recorder, without its tips and log. */
const calls: unknown[] = [];
const note =
  (name: string) =>
  (...args: unknown[]) =>
    void calls.push([name, ...args]);
const sources = {
  getHoverElement: vi.fn((): UiaElement | null => chat),
  queryElementAt: vi.fn(async (): Promise<UiaElement | null> => null),
  measureWindowAt: vi.fn(async (): Promise<WindowLock | null> => null),
  placeOfWindow: vi.fn((): WindowLock['rect'] | null => null),
};

mode.init({
  ...sources,
  isFullScreenRect: ({ w }) => w > 1000,
  lockWindowHighlight: (_rect, title) => note('lock')(title),
  unlockWindowHighlight: () => {},
  isInPanel: x => x > 1500,
  tip: html => void tips.push(html),
  openPickMenu: note('menu'),
  closeActionMenu: () => {
    throw new Error('no menu');
  },
  waitChainClick: note('click'),
  waitChainCtrl: note('ctrl'),
  waitChainBack: note('back'),
  abortWaitChain: note('abort'),
  debugLog: () => {},
});

/** How far the guide is: the number in its latest tip, 0 when it is off. */
const step = () => Number(/自定义步 (\d)/.exec(tips.at(-1)!)?.[1] ?? 0);
const settled = () => new Promise(resolve => setImmediate(resolve));
async function ctrl(x = 100, y = 100) {
  mode.onCtrlConfirm(x, y);
  await settled();
}

beforeEach(() => {
  vi.resetAllMocks();
  sources.getHoverElement.mockReturnValue(chat);
  mode.enter();
  calls.length = 0;
});

it('leads from the window over the place to the menu, and back', async () => {
  await ctrl(1600);
  expect(step()).toBe(1);
  await ctrl();
  expect([step(), mode.isPickingWindow()]).toEqual([2, false]);
  expect(tips.at(-1)).toContain('「A &lt;b&gt; &amp; B」');
  await ctrl(1600);
  await ctrl(120, 130);
  expect([step(), mode.getSelection()]).toEqual([
    3,
    {
      win: { hwnd: '77', title: 'A <b> & B', rect: placeOf({ x: 10, y: 20, width: 800, height: 600 }) },
      x: 120,
      y: 130,
    },
  ]);
  await ctrl();
  mode.onClick('left', 1, 1);
  expect(calls).toEqual([
    ['lock', 'A <b> & B'],
    ['menu', 120, 130],
  ]);

  mode.markMenuPhase();
  mode.backStep();
  expect([step(), mode.getSelection().win?.hwnd]).toEqual([2, '77']);
  mode.backStep();
  expect([step(), mode.getSelection()]).toEqual([1, { win: null, x: 0, y: 0 }]);
  mode.backStep();
  mode.onEsc();
  expect([step(), mode.isActive()]).toEqual([0, false]);
});

it('counts the place from where the window lies by then', async () => {
  const rect = placeOf({ x: 500, y: 300, width: 800, height: 600 });
  await ctrl();
  sources.placeOfWindow.mockReturnValue(rect);
  await ctrl(520, 330);
  expect(mode.getSelection().win).toMatchObject({ hwnd: '77', rect });
});

it.each([
  ['the element under the pointer', chat, null, null, 'A <b> & B'],
  ['its own place without a window', element(), null, null, '发送'],
  ['a question, when nothing is under it', null, chat, null, 'A <b> & B'],
  [
    'a question, for an untitled sheet over the screen',
    element({ name: '', windowRect: { ...rect, w: 1920 } }),
    chat,
    null,
    'A <b> & B',
  ],
  [
    'a titled window as large',
    element({ windowTitle: 'B', windowRect: { ...rect, w: 1920 } }),
    chat,
    null,
    'B',
  ],
  ['the measured window at last', element({ rect: { x: 0, y: 0, w: 0, h: 9 } }), null, measured, '(无标题)'],
  ['nothing', null, null, { ...measured, rect: { ...measured.rect, w: 1920 } }, undefined],
] as const)('finds the window by %s', async (_how, hover, asked, found, title) => {
  sources.getHoverElement.mockReturnValue(hover);
  sources.queryElementAt.mockResolvedValue(asked);
  sources.measureWindowAt.mockResolvedValue(found);
  await ctrl();
  expect(calls).toEqual(title ? [['lock', title]] : []);
  if (!title) expect(tips.at(-1)).toContain('没认出这个窗口');
});

it('goes on when a source fails, and drops what it finds too late', async () => {
  sources.getHoverElement.mockImplementation(() => {
    throw new Error('gone');
  });
  let answer = (_element: UiaElement) => {};
  sources.queryElementAt.mockImplementation(() => new Promise(resolve => (answer = resolve)));
  await ctrl();
  await ctrl();
  expect(sources.queryElementAt).toHaveBeenCalledOnce();
  mode.onEsc();
  answer(chat);
  await settled();
  expect([mode.isActive(), calls]).toEqual([false, []]);
});

it('starts at once where Ctrl was pressed, unless that is the panel', async () => {
  expect(mode.enter(1, 1)).toEqual({ success: false, error: '已在自定义模式' });
  mode.exit();
  mode.startWaitChain();
  expect(mode.isActive()).toBe(false);
  mode.enter(1600, 1);
  expect(tips.at(-1)).toContain('光标在录制面板上');
  mode.exit();
  mode.enter(0, 0);
  await settled();
  expect(calls).toEqual([['lock', 'A <b> & B']]);
});

it('hands everything to the wait chain while that asks', async () => {
  await ctrl();
  mode.startWaitChain();
  calls.length = 0;
  await ctrl(3, 4);
  mode.onClick('right', 1, 1);
  mode.onClick('left', 5, 6);
  mode.backStep();
  mode.onEsc();
  expect(calls).toEqual([['ctrl', 3, 4], ['click', 5, 6], ['back'], ['abort']]);
});
