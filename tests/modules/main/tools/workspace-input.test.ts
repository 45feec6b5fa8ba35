// Linux only: there the desktop is simulated.
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ToolResult } from '../../../../app/common/tool-types';
import { clear, observedBy, store } from '../../../../app/modules/main/gui/element-cache';
import * as input from '../../../../app/modules/main/gui/input-library';
import * as pixelDiff from '../../../../app/modules/main/gui/pixel-diff';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import clickTool from '../../../../app/modules/main/tools/workspace_click';
import dragTool from '../../../../app/modules/main/tools/workspace_drag';
import keyTool from '../../../../app/modules/main/tools/workspace_key';
import scrollTool from '../../../../app/modules/main/tools/workspace_scroll';
import typeTool from '../../../../app/modules/main/tools/workspace_type';
import {
  changeDesktop,
  type Desktop,
  type DesktopWindow,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { bringUp, close, findByHandle, minimize } from '../../../../standin/desktop/windows';
import { answerScripts } from '../../../quick-scripts';
import { passShortWaits } from '../../../quick-waits';

/**
 * At these widths window 1 covers x from 0 to 500 and window 2 from 300 to 800. So 100 lies only
 * in the first, 600 only in the second and 400 in both, which the tests below rely on. The colours
 * differ so that a comparison of pixels can tell them apart.
 */
const window = (hwnd: number, title: string, x: number): DesktopWindow => ({
  ...{ hwnd, title, className: 'Window', pid: hwnd, process: 'program' },
  rect: { x, y: 0, width: 500, height: 500 },
  color: hwnd === 1 ? 'white' : 'gray',
});
/** Whatever reached a window: the pointer may move. */
const done = () => readDesktop().events.filter(({ type }) => !['window', 'move'].includes(type));
/** Something happens as soon as the helper gets this button. */
function whenPressed(button: string, happen: (desktop: Desktop) => void): void {
  // Taken before the spy replaces it, otherwise the mock would call itself without end. The change
  // happens first and the real click follows, so the click meets the changed desktop. The button
  // may also be 'move', which stands for the pointer getting to its place.
  const { click } = host;
  vi.spyOn(host, 'click').mockImplementation(async (x, y, pressed) => {
    if (pressed === button) changeDesktop(happen);
    return click(x, y, pressed);
  });
}
/** The program may then bring up any window. */
const putOwnWindowInFront = () =>
  changeDesktop(desktop => {
    // With no window in front the simulated desktop lets a window come up, while with window 1 in
    // front it refuses. Tests that need window 2 raised call this first.
    desktop.foreground = 0;
  });

afterAll(() => host.dispose());
// Restoring comes first, as it would otherwise undo the spies set here. Numbers of observed
// elements are kept in the module between tests, so they are cleared as well.
beforeEach(() => {
  vi.restoreAllMocks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  passShortWaits();
  answerScripts();
  clear();
  setDesktop({
    monitors: [{ id: 1, name: 'A', bounds: { x: 0, y: 0, width: 800, height: 600 }, scaleFactor: 1 }],
    windows: [window(1, 'Other', 0), window(2, 'Same', 300)],
    foreground: 1,
  });
});

describe('a click', () => {
  it('tells whether the screen around it changed', async () => {
    // Window 2 has to be in front already. Otherwise the click itself would raise it, and the
    // change of pixels would prove nothing.
    changeDesktop(desktop => bringUp(desktop, findByHandle(desktop, 2)!));
    // After bringUp the first window of the list is window 2, the one under the click. Each click
    // paints it navy, so the first one changes the screen and the second, painting the same colour
    // again, does not.
    whenPressed('left', ({ windows }) => {
      windows[0]!.color = 'navy';
    });
    expect(await clickTool.run({ x: 600, y: 300 })).toMatchObject({
      ...{ success: true, x: 600, y: 300, button: 'left', double: false },
      effect: { verified: true, method: 'pixel-diff', ratio: expect.any(Number) },
      hint: expect.stringMatching(/^【已确认】点击生效了.*进行下一步。$/),
    });
    expect(await clickTool.run({ x: 600, y: 300 })).toMatchObject({
      success: true,
      effect_verified: false,
      hint: expect.stringMatching(/^【无变化】点击执行了/),
    });
  });

  // Numbers start at 1, and a number wins over coordinates given with it: the click goes to
  // (40,50), not (7,8). The second element has no centre, so it has a number but can't be clicked.
  it('goes to the centre of a numbered element, never to a guess', async () => {
    store([{ name: 'OK', controlType: 'ControlType.Button', cx: 40, cy: 50 }, { name: 'hidden' }]);
    const result = await clickTool.run({ element_id: 1, x: 7, y: 8 });
    expect(result).toMatchObject({
      ...{ x: 40, y: 50, element_id: 1, element_name: 'OK', element_type: 'ControlType.Button' },
      element_age_ms: expect.any(Number),
    });
    // A bad number is refused even when x and y are there to fall back on.
    const refusals = [
      [{ element_id: 0, x: 7, y: 8 }, 'OUT_OF_RANGE', '编号不存在'],
      [{ element_id: 2 }, 'NOT_CLICKABLE', '编号不存在'],
      [{ x: 7 }, 'MISSING_TARGET', '缺少点击目标'],
    ] as const;
    for (const [params, code, message] of refusals) {
      expect(await clickTool.run(params)).toMatchObject({
        success: false,
        error: { code, message },
        effect: { verified: null, method: 'none' },
      });
    }
    // With nothing observed the message differs from that for a wrong number, since the model must
    // observe first.
    clear();
    expect((await clickTool.run({ element_id: 1 })).error).toMatchObject({ message: '还没有可点的编号' });
    // Only the first click of this test may have reached a window; the refusals add none.
    expect(done()).toHaveLength(1);
  });

  // A double click is one event of its own kind and takes precedence over the button, although the
  // reply still repeats the button that was asked for.
  it.each([
    [{ button: 'right' }, ['right']],
    [{ button: 'right', double: true }, ['double']],
    [{ button: 'middle' }, ['middle']],
  ])('with %j presses %j', async (params, pressed) => {
    expect(await clickTool.run({ x: 9, y: 9, ...params })).toMatchObject({ success: true, ...params });
    expect(done()).toEqual(pressed.map(name => expect.objectContaining({ type: 'click', button: name })));
  });

  // The point (310,9) lies in both windows, so the event for handle 2 shows that the window was
  // raised before the click. A title that matches nothing does not stop the click, but then the
  // reply has no activate_ok and no verdict.
  it('brings up the very window that is named, and is made without it, too', async () => {
    putOwnWindowInFront();
    expect(await clickTool.run({ x: 310, y: 9, hwnd: '2' })).toMatchObject({
      window: { hwnd: '2' },
      activate_ok: true,
      hint: expect.stringMatching(/ 目标窗口「Same」位置 \(300,0\)。$/),
    });
    expect(done()).toEqual([expect.objectContaining({ hwnd: 2 })]);
    const astray = await clickTool.run({ x: 9, y: 9, windowTitle: 'gone' });
    expect(astray).toMatchObject({
      success: true,
      effect_verified: null,
      hint: expect.stringMatching(/^\*\*目标窗口没找到（WINDOW_NOT_FOUND）/),
    });
    expect(astray).not.toHaveProperty('activate_ok');
  });

  it('and a drag that nobody confirms are failures', async () => {
    // The helper seems to run but answers false to each request. The tools must report that as a
    // failure and not as a click without effect.
    vi.spyOn(host, 'isRunning').mockReturnValue(true);
    vi.spyOn(host, 'click').mockResolvedValue(false);
    vi.spyOn(host, 'drag').mockResolvedValue(false);
    const results = [
      await clickTool.run({ x: 9, y: 9 }),
      await dragTool.run({ fromX: 1, fromY: 1, toX: 9, toY: 9 }),
    ];
    vi.restoreAllMocks();
    for (const result of results) {
      expect(result).toMatchObject({
        success: false,
        summary: expect.stringMatching(/^执行失败：.*没有得到确认/),
        effect: { verified: null, method: 'none' },
      });
    }
  });
});

describe('keys', () => {
  // Names are trimmed, put in lower case and translated, so ' Ctrl' becomes control and 'win'
  // becomes command. An empty list falls back to the text. The action is compared as written:
  // 'DOWN' is not 'down', so the key is tapped.
  it.each([
    [{ keys: [' Ctrl', 'V'] }, 'control+v', { key: 'v', held: ['Control'] }],
    [{ keys: ['win'] }, 'command', { key: 'Meta' }],
    [{ keys: [], text: 'Esc' }, 'escape', { key: 'Escape' }],
    [{ keys: ['enter'], action: 'DOWN' }, 'enter', { key: 'Enter' }],
  ])('%j are tapped as %s', async (params, combo, event) => {
    expect(await keyTool.run(params)).toMatchObject({
      ...{ success: true, combo, effect_verified: false },
      hint: expect.stringMatching(/^【无变化】按键/),
    });
    expect(done()).toEqual([{ type: 'key', hwnd: 1, ...event }]);
  });

  it('tell of the window that they bring up', async () => {
    vi.spyOn(input, 'tapKeys').mockImplementationOnce(() =>
      changeDesktop(desktop => void Object.assign(desktop, { foreground: 2 })),
    );
    expect(await keyTool.run({ keys: ['enter'] })).toMatchObject({
      ...{ success: true, effect: { verified: true, method: 'foreground-check' } },
      hint: expect.stringContaining('最前面的窗口换成了「Same」（hwnd:"2"）'),
    });
  });

  // Holding and releasing are separate calls, and neither claims an effect that could be checked.
  it('stay down until they are released', async () => {
    putOwnWindowInFront();
    const held = { success: true, key: 'shift', effect: { verified: null, method: 'none' } };
    expect(await keyTool.run({ keys: ['shift'], action: 'down', hwnd: '2' })).toMatchObject(held);
    expect(await keyTool.run({ keys: ['shift'], action: 'up' })).toMatchObject(held);
    expect(done()).toMatchObject([
      { key: 'Shift', change: 'down', hwnd: 2 },
      { key: 'Shift', change: 'up' },
    ]);
    // Other input for a closed window is refused, but a release must go through even then, or the
    // key would stay down for whatever the user does next.
    expect(await keyTool.run({ keys: ['shift'], action: 'up', hwnd: '99' })).toMatchObject(held);
  });

  // Each of these has to be refused before the first key goes down. A combination must come as
  // separate entries, with one key besides the modifiers, and holding takes a single key.
  it.each([
    [{ keys: [] }, '缺少 keys 参数（数组，如 ["control","v"]；单键可传 text:"enter"）'],
    [{ keys: ['control', 'c'], action: 'down' }, '按住/松开(action=down/up)只支持单键'],
    [{ keys: ['ctrl+v'] }, 'Invalid key'],
    [{ keys: ['a', 'b'] }, 'Invalid key'],
  ])('%j are refused: %s', async (params, reason) => {
    expect(await keyTool.run(params)).toMatchObject({
      success: false,
      summary: expect.stringContaining(reason),
    });
    expect(done()).toEqual([]);
  });
});

/**
 * Opens window 3 on top, exactly over window 2, unless the members say otherwise. An owner makes
 * it a dialog of that window.
 */
const open = (title: string, members: Partial<DesktopWindow> = {}) =>
  changeDesktop(desktop => bringUp(desktop, { ...window(3, title, 300), ...members }));

describe('a number from an observation of a window', () => {
  // Records the desktop as it is at the moment of the call. So what is opened before it belongs to
  // the observation, and what happens after it is a change. The title matches in any case and in
  // part.
  const observe = (cx: number) =>
    store([{ name: 'OK', cx, cy: 300 }], 'same', observedBy({ windowTitle: 'same' }));

  // The last column is the window that must get the click. At x 100 there is only window 1,
  // outside the observed window, and the click still goes there.
  it.each<[string, number, () => unknown, number]>([
    ['where it lies', 600, () => {}, 2],
    ['in another one with its title', 600, () => open('The same'), 3],
    ['in a dialog that was open then', 600, () => open('Find', { owner: 2 }), 3],
    ['outside of it, whatever is there', 100, () => {}, 1],
  ])('is clicked %s', async (_name, x, prepare, hwnd) => {
    prepare();
    observe(x);
    expect(await clickTool.run({ element_id: 1 })).toMatchObject({ success: true });
    expect(done()).toMatchObject([{ type: 'click', hwnd }]);
  });

  // The counterpart of the table above: the same kinds of windows, but opened after the
  // observation. The number then stands for a place where something else may lie, so it is
  // refused, as it is after scrolling, moving or closing.
  it.each<[string, () => unknown, string]>([
    ['another one came up', () => open('Bank'), '是「Bank」，不是「Same」'],
    ['a dialog of its own came up', () => open('Pay?', { owner: 2 }), '那是它自己的对话框'],
    ['the wheel turned', () => scrollTool.run({ amount: 1 }), '滚动过'],
    [
      'it moved',
      () => changeDesktop(desktop => void Object.assign(findByHandle(desktop, 2)!.rect, { y: 90 })),
      '不在观察时的位置',
    ],
    [
      'it closed',
      () => changeDesktop(desktop => close(desktop, findByHandle(desktop, 2)!)),
      '不在观察时的位置',
    ],
  ])('is refused when %s', async (_name, happen, reason) => {
    observe(600);
    await happen();
    const result = await clickTool.run({ element_id: 1 });
    expect(result).toMatchObject({ success: false, error: { message: expect.stringContaining(reason) } });
    // The scrolling case leaves wheel events of its own, so these are left out; what counts is
    // that no click was made.
    expect(done().filter(({ type }) => type !== 'wheel')).toEqual([]);
  });
});

/**
 * Both ends lie in window 2 and outside window 1.
 */
const WAY = { fromX: 600, fromY: 300, toX: 700, toY: 300 };

it.each([
  ['click', () => clickTool.run({ hwnd: '2', x: 600, y: 300 })],
  ['drag', () => dragTool.run({ hwnd: '2', ...WAY })],
])('a %s is kept from a window that comes up until the mouse is there', async (_name, act) => {
  // The new window comes up either while the helper is being started or once the pointer is moved
  // to its place. The second is the last moment before the button goes down, so one check at the
  // beginning would not be enough.
  for (const moment of ['start', 'move']) {
    // Needed in both rounds: the newcomer of the first is still in front in the second, and window
    // 2 could not be raised past it.
    putOwnWindowInFront();
    if (moment === 'start') vi.spyOn(host, 'ensure').mockImplementationOnce(() => open('Late'));
    else whenPressed('move', desktop => bringUp(desktop, window(4, 'Later', 300)));
    expect(await act()).toMatchObject({
      success: false,
      error: { message: expect.stringMatching(/是「Later?」，不是「Same」/) },
    });
  }
  expect(done()).toEqual([]);
});

// Pixels change just because the window comes up, so the effect stays unknown. The order matters:
// the click raises window 2, which puts window 1, where the drag starts, behind it.
it('what comes up by a click or a drag proves nothing by that', async () => {
  const unknown = {
    success: true,
    effect: { verified: null },
    hint: expect.stringContaining('窗口不在最前面'),
  };
  expect(await clickTool.run({ x: 600, y: 300 })).toMatchObject(unknown);
  expect(await dragTool.run({ fromX: 9, fromY: 9, toX: 400, toY: 9 })).toMatchObject(unknown);
});

// The screen is 800×600, so its last pixel is (799,599): x 800 and y 600 are the first ones
// outside. Both ends of a drag are checked.
it.each([
  ['click', () => clickTool.run({ x: 800, y: 300 })],
  ['drag', () => dragTool.run({ ...WAY, fromY: -1 })],
  ['drag', () => dragTool.run({ ...WAY, toY: 600 })],
])('a %s off the screens is refused', async (_name, act) => {
  expect(await act()).toMatchObject({
    success: false,
    error: { message: expect.stringMatching(/不在任何屏幕上.*现有屏幕：\(0,0\) 800×600/) },
  });
  // Looks at the raw events, not at done(), because not even the pointer may have moved.
  expect(readDesktop().events).toEqual([]);
});

it.each<[string, (desktop: Desktop, window: DesktopWindow) => void, RegExp]>([
  ['is closed', close, /它已经关闭/],
  ['is minimised', minimize, /它已最小化：先用 window_mgmt\({action:"focus", hwnd:"2"}\)/],
])('a window that %s right before the click is told as such', async (_name, change, reason) => {
  // Closed or minimized when the pointer gets there, after the tool has already found the window.
  // The reason must name what happened to it instead of the window that is there now.
  whenPressed('move', desktop => change(desktop, findByHandle(desktop, 2)!));
  expect(await clickTool.run({ hwnd: '2', x: 600, y: 300 })).toMatchObject({
    success: false,
    error: { message: expect.stringMatching(reason) },
  });
});

// Runs both tests for all five tools, so they treat a lost target in the same way.
describe.each([
  ['a click', (target: object) => clickTool.run({ ...target, x: 100, y: 9 })],
  ['a drag', (target: object) => dragTool.run({ ...target, ...WAY })],
  ['keys', (target: object) => keyTool.run({ ...target, keys: ['a'] })],
  ['a text', (target: object) => typeTool.run({ ...target, text: 'a' })],
  ['the wheel', (target: object) => scrollTool.run(target)],
])('%s', (_name, act) => {
  // A handle means one window and no other, so without it nothing may be done.
  it('can not be meant for a closed window', async () => {
    expect(await act({ hwnd: '99' })).toMatchObject({
      success: false,
      error: { message: expect.stringMatching(/句柄 99 .*什么都没有做.*window_mgmt/) },
    });
    expect(done()).toEqual([]);
  });

  // A title is looser, so the input still goes to whatever is there. The lookahead makes sure that
  // no confirmation follows the warning in the hint.
  it('with a title that is gone reaches what is there, which proves nothing', async () => {
    expect(await act({ windowTitle: 'gone' })).toMatchObject({
      ...{ success: true, effect: { verified: null } },
      hint: expect.stringMatching(/^\*\*目标窗口没找到(?!.*【已)/),
    });
    expect(done()).not.toEqual([]);
  });
});

// A missing amount and 0 both mean 3. A negative amount turns the other way: down by -2 gives a
// delta of 2. The simulated windows do not scroll, so the reply says that nothing moved.
describe('the wheel', () => {
  it.each([
    [{}, { direction: 'down', amount: 3, delta: -3 }],
    [
      { direction: 'left', amount: 0 },
      { direction: 'left', amount: 3, delta: -3 },
    ],
    [
      { direction: 'up', amount: 1 },
      { direction: 'up', amount: 1, delta: 1 },
    ],
    [{ amount: -2 }, { direction: 'down', amount: -2, delta: 2 }],
  ])('turns for %j by %j', async (params, turned) => {
    expect(await scrollTool.run(params)).toMatchObject({
      ...turned,
      success: true,
      effect_verified: false,
      hint: expect.stringMatching(/^【滚不动】画面没有变化/),
    });
    const amounts = done().map(event => event.type === 'wheel' && event.amount);
    // Every step is an event of its own: a delta of -3 must give three events of -120, not one of
    // -360.
    expect(amounts).toEqual(Array(Math.abs(turned.delta)).fill(120 * Math.sign(turned.delta)));
  });

  // The pointer starts over window 1, and the wheel goes to the window under the pointer, so the
  // tool has to move it first.
  it('turns in the window that is named, wherever the pointer was', async () => {
    changeDesktop(desktop => {
      desktop.cursor = { x: 9, y: 9 };
    });
    await scrollTool.run({ hwnd: '2', amount: 1 });
    expect(done()).toMatchObject([{ type: 'wheel', hwnd: 2 }]);
  });

  it('tells when another window got a part of it', async () => {
    putOwnWindowInFront();
    // Serves as a hook, as the tool asks between the steps of the wheel. After the first step it
    // puts the pointer over window 1, and it returns false so that the failure comes from that and
    // not from a cancel.
    const isCancelled = () => {
      changeDesktop(desktop => {
        if (desktop.events.some(({ type }) => type === 'wheel')) desktop.cursor = { x: 9, y: 9 };
      });
      return false;
    };
    expect(await scrollTool.run({ hwnd: '2' }, { isCancelled })).toMatchObject({
      success: false,
      summary: expect.stringContaining('滚动中断'),
    });
  });

  // If the move is not confirmed the pointer may still be over window 1, so not a single step may
  // be turned.
  it('turns nothing when the pointer does not get there', async () => {
    changeDesktop(desktop => {
      desktop.cursor = { x: 9, y: 9 };
    });
    vi.spyOn(host, 'isRunning').mockReturnValue(true);
    vi.spyOn(host, 'click').mockResolvedValue(false);
    const result = await scrollTool.run({ hwnd: '2' });
    vi.restoreAllMocks();
    expect(result).toMatchObject({ success: false });
    expect(done()).toEqual([]);
  });
});

it('what wheel and keys do is looked for where they do it', async () => {
  // The second screen lies to the left of the first, so its coordinates are negative. Window 3 is
  // on it, from -700 to -200, with the pointer inside.
  const bounds = { x: -1000, y: 100, width: 1000, height: 500 };
  const { monitors, windows } = readDesktop();
  setDesktop({
    monitors: [...monitors, { id: 2, name: 'B', bounds, scaleFactor: 1 }],
    windows: [...windows, window(3, 'Beside', -700)],
    foreground: 1,
    cursor: { x: -500, y: 300 },
  });
  // The spy only records; the comparison itself still runs.
  const check = vi.spyOn(pixelDiff, 'withPixelVerify');
  await scrollTool.run({});
  await keyTool.run({ keys: ['enter'] });
  // Window 1 is in front until here and would keep window 3 from coming up.
  putOwnWindowInFront();
  await keyTool.run({ keys: ['enter'], hwnd: '3' });
  await keyTool.run({ keys: ['win'] });
  // In order: the window under the pointer for the wheel, the window in front for keys, the named
  // window, and a whole screen for the win key, whose effect is not bound to a window. Window
  // regions are not cut to the screen: the third starts at y 0, though that screen starts at 100.
  expect(check.mock.calls.map(([{ region }]) => region)).toMatchObject([
    { x: -700, y: 0, width: 500, height: 500 },
    { x: 0, y: 0, width: 500, height: 500 },
    { x: -700, y: 0, width: 500, height: 500 },
    bounds,
  ]);
});

// The title 'same' fits 'Same' and 'Same too' but not the dialog, hence two matches. Typing is
// allowed although window 2 is not in front, because the dialog in front belongs to it.
it('a reply names the dialog that got the keys, and says when others have the same title', async () => {
  const dialog = { ...window(3, 'Sign in', 350), owner: 2 };
  setDesktop({ windows: [dialog, window(2, 'Same', 300), window(1, 'Same too', 0)], foreground: 3 });
  expect(await typeTool.run({ windowTitle: 'same', text: 'a' })).toMatchObject({
    ...{ success: true, window: { hwnd: '2' } },
    hint: expect.stringMatching(/共 2 个匹配.*改传 hwnd。.*对话框「Sign in」（hwnd:"3"）/),
  });
});

// The cancel is there from the beginning, so each tool has to ask before its first input and
// report a failure.
it('nothing reaches the desktop after a cancel', async () => {
  const ctx = { isCancelled: () => true };
  const results = [
    await clickTool.run({ x: 9, y: 9 }, ctx),
    await dragTool.run({ fromX: 1, fromY: 1, toX: 9, toY: 9 }, ctx),
    await keyTool.run({ keys: ['enter'] }, ctx),
    await scrollTool.run({}, ctx),
  ];
  expect(results.map(({ success }) => success)).toEqual([false, false, false, false]);
  expect(done()).toEqual([]);
});

it('a drag is compared along its way and a little beside it', async () => {
  // The fraction stays in the reply, while the drag itself ends at the rounded 320.
  const way = { fromX: 600, fromY: 300, toX: 320.4, toY: 200 };
  const check = vi.spyOn(pixelDiff, 'withPixelVerify');
  expect(await dragTool.run({ ...way, button: 'right' })).toMatchObject({
    ...{ ...way, success: true, button: 'right' },
  });
  // The way spans x 320 to 600 and y 200 to 300. With 40 added on each side that gives 280, 160,
  // 280 + 80 = 360 and 100 + 80 = 180.
  expect(check.mock.lastCall![0].region).toEqual({ x: 280, y: 160, width: 360, height: 180 });
  expect(done()).toEqual([{ type: 'drag', button: 'right', from: [600, 300], to: [320, 200], hwnd: 2 }]);
});

describe('where Windows refuses to bring a window up', () => {
  const messageOf = ({ error }: ToolResult) => String((error as { message?: string }).message);

  // Window 1 is in front and covers (400,100), so input meant for window 2 would land in the wrong
  // one. All four tools refuse and name a visible spot of window 2 instead.
  it('nothing goes into the one in front, and the way out works', async () => {
    const target = { hwnd: '2' };
    const results = [
      await clickTool.run({ ...target, x: 400, y: 100 }),
      await dragTool.run({ ...target, fromX: 400, fromY: 100, toX: 700, toY: 100 }),
      await keyTool.run({ ...target, keys: ['enter'] }),
      await typeTool.run({ ...target, text: 'a' }),
    ];
    expect(done()).toEqual([]);
    for (const result of results) {
      expect(result).toMatchObject({ success: false, hint: expect.stringContaining('够不着') });
      expect(messageOf(result)).toMatch(
        /是「Other」，不是「Same」，所以什么都没有做。先点一下它露出来的地方/,
      );
    }
    // Takes the spot from the message, as a reader of the reply would; the skipped first item is
    // the whole match. Clicking there raises window 2, after which keys reach it.
    const [, x, y] = /x:(\d+), y:(\d+)/.exec(messageOf(results[0]!))!.map(Number);
    expect(await clickTool.run({ ...target, x, y })).toMatchObject({ success: true, activate_ok: true });
    expect(await keyTool.run({ ...target, keys: ['enter'] })).toMatchObject({ success: true });
    expect(done()).toMatchObject([
      { type: 'click', hwnd: 2 },
      { type: 'key', hwnd: 2 },
    ]);
  });

  it('the way out suits what is in the way', async () => {
    // Window 2 becomes the active one but the order of the windows stays, so window 1 still lies
    // on top of it between 300 and 500.
    changeDesktop(desktop => {
      desktop.foreground = 2;
    });
    const click = async (x: number) => messageOf(await clickTool.run({ hwnd: '2', x, y: 100 }));
    // At 400 the cover is window 1, so minimizing it helps. At 200 window 2 isn't there at all, as
    // it starts at 300, so only new coordinates do.
    expect(await click(400)).toMatch(/先用 window_mgmt\({action:"minimize", hwnd:"1"}\)/);
    expect(await click(200)).toMatch(/它现在位于 \(300,0\)，大小 500×500：重新取坐标/);
    expect(done()).toEqual([]);
  });
});
