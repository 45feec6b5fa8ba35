// Linux only: there the desktop is simulated.
import { beforeEach, expect, it, vi } from 'vitest';
import windowTool from '../../../../app/modules/main/tools/window_mgmt';
import { type DesktopWindow, readDesktop, setDesktop } from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';

/**
 * The odd width shows how the centre is rounded: 10 + 301 / 2 is 160.5, and the list gives centerX
 * as 161.
 */
const rect = { x: 10, y: 20, width: 301, height: 200 };

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The differences are spread last, so they win over the defaults. A pid is ten times the handle,
  // which keeps the two apart in expectations: window 3 has pid 30.
  const window = (hwnd: number, title: string, differences: Partial<DesktopWindow> = {}): DesktopWindow => ({
    ...{ hwnd, title, className: 'Window', pid: hwnd * 10, process: `program${hwnd}`, rect },
    ...differences,
  });
  // The titles are awkward on purpose: an empty one, one with quotes and $(a) that a shell would
  // expand, and one with a tab and outer spaces. Window 2 is in front, which decides what focus
  // can do below.
  setDesktop({
    windows: [window(1, ''), window(2, 'Notepad "$(a)"'), window(3, ' Editor\tb ', { state: 'minimized' })],
    foreground: 2,
  });
});

// An empty action counts as list. The window without a title is listed and counted too, and
// handles come back as strings although the desktop holds numbers.
it('lists the windows with their programs', async () => {
  const list = await windowTool.run({ action: '' });
  expect(list).toMatchObject({ action: 'list', count: 3, success: true, outcome: 'ok_inferred' });
  expect(list['windows']).toEqual([
    expect.objectContaining({ hwnd: '1', process: 'program1', title: '', rect, centerX: 161 }),
    expect.objectContaining({ hwnd: '2', process: 'program2', isForeground: true }),
    expect.objectContaining({ hwnd: '3', pid: 30, isMinimized: true }),
  ]);
  expect(list.hint).toContain(
    '共 3 个可见窗口，每个都有真实标题、hwnd 和**窗口矩形 rect**。当前前台是「Notepad "$(a)"」。要操作',
  );
});

// A failing script must not look like an empty desktop, so the reply carries an error code along
// with the count of 0.
it('fails to list windows when Windows can not be asked: there always are some', async () => {
  putPrograms({ powershell: 'exit 1' });
  expect(await windowTool.run({ action: 'list' })).toMatchObject({
    ...{ success: false, error: { code: 'ENUM_FAILED' }, count: 0 },
  });
  // Has to come after the last call that needs the failing powershell, so that the tests below get
  // the simulated desktop again.
  vi.unstubAllEnvs();
});

// For state the handle may have spaces around it and the title may differ in case, so ' 3 ' and
// 'NOTEPAD' are both found. A minimized window reports an x of -32000 instead of its place in the
// desktop above.
it('tells how a window stands', async () => {
  expect(await windowTool.run({ action: 'state', hwnd: ' 3 ' })).toMatchObject({
    window: { hwnd: '3', pid: 30, rect: { x: -32_000 } },
    source: 'hwnd',
    isMinimized: true,
    isForeground: false,
    className: 'Window',
    hint: expect.stringMatching(
      /，不在前台（要操作先 focus），\*\*已最小化\*\*（先 focus 还原）。要截这个窗口传 .*"3"/,
    ),
  });
  expect(await windowTool.run({ action: 'state', title: 'NOTEPAD' })).toMatchObject({
    source: 'windowTitle',
  });
  expect(await windowTool.run({ action: 'state' })).toMatchObject({
    success: false,
    error: { code: 'MISSING_TARGET' },
    result: expect.stringContaining('需要指定 hwnd'),
  });
});

// The target contradicts itself: handle 2 is Notepad, while the title belongs to window 3. The
// handle has to win each time.
it('changes the window that is meant', async () => {
  // Reads the desktop anew at each call, since a window kept from before would not show what the
  // tool did meanwhile.
  const state = () => readDesktop().windows.find(({ hwnd }) => hwnd === 2)!;
  const target = { hwnd: '2', title: 'Editor' };
  expect(await windowTool.run({ action: 'minimize', ...target })).toMatchObject({
    success: true,
    title: 'Notepad "$(a)"',
    hwnd: '2',
  });
  expect(state().state).toBe('minimized');
  // Goes by title alone, so the quotes and $(a) must reach the script as plain characters or no
  // window would match.
  await windowTool.run({ action: 'maximize', title: 'Notepad "$(a)"' });
  expect(state().state).toBe('maximized');
  await windowTool.run({ action: 'restore', ...target });
  expect(state().state).toBeUndefined();
  // The height is left out and becomes 600. The reply repeats x as -5.5, while the window ends up
  // at -5.
  const place = { x: -5.5, y: 7, width: 640 };
  expect(await windowTool.run({ action: 'resize', ...target, ...place })).toMatchObject({
    ...place,
    ...{ height: 600, effect_verified: true },
  });
  expect(state().rect).toEqual({ x: -5, y: 7, width: 640, height: 600 });
  // Minimized first, to show that a resize also restores the window. Without any measures it goes
  // to (0,0) with 800×600.
  await windowTool.run({ action: 'minimize', ...target });
  expect(await windowTool.run({ action: 'resize', ...target })).toMatchObject({
    effect_verified: true,
    hint: expect.stringContaining('现在位于 (0,0)，大小 800×600'),
  });
  expect(state().state).toBeUndefined();
});

// With window 2 in front the simulated desktop does not let the Editor come up, so the first reply
// is unverified.
it('brings a window up and looks whether Windows did it', async () => {
  const focus = () => windowTool.run({ action: 'focus', title: 'Editor' });
  expect(await focus()).toMatchObject({
    effect: { verified: false },
    hint: expect.stringContaining('【可能没抢到前台】'),
  });
  // With no window in front, the same call succeeds and the look at the foreground confirms it.
  setDesktop({ windows: readDesktop().windows, foreground: 0 });
  expect(await focus()).toMatchObject({
    success: true,
    title: 'Editor\tb',
    foreground_title: 'Editor\tb',
    effect: { verified: true, method: 'foreground-check' },
    hint: expect.stringContaining('【已确认到前台】当前前台就是「Editor'),
  });

  // Of the tool's scripts only the look-up and the look at the foreground print something.
  const answer = (title: string) =>
    putPrograms({
      powershell: `case $VQR_ACTION in find) printf '9\\t1\\tp\\tMine' ;; foreground) printf '5\\t5\\t${title}' ;; esac`,
    });
  // The window in front has another handle (5, not 9) and another title, so the focus counts as
  // failed.
  answer('Other');
  expect(await windowTool.run({ action: 'focus', hwnd: '9' })).toMatchObject({
    success: false,
    result: '激活失败（窗口可能已关闭）',
    effect_verified: false,
  });
  // Now the title agrees but the handle is still 5 instead of 9. An equal title alone must not
  // count as verified.
  answer('Mine');
  expect(await windowTool.run({ action: 'focus', hwnd: '9' })).toMatchObject({ effect_verified: false });
  vi.unstubAllEnvs();
});

// A missing target is reported before an unknown action. Unlike state, focus takes case and spaces
// as they are: 'notepad' and ' 2' match nothing, and a handle that fails does not fall back to the
// title. Window 1 is not found even by its handle, having no title.
it.each([
  [{ action: 'nonsense' }, '需要指定窗口标题（title）或窗口句柄（hwnd）'],
  [{ action: 'nonsense', title: 'Notepad' }, '未知操作: nonsense'],
  [{ action: 'focus', title: 'notepad' }, '未找到窗口: notepad'],
  [{ action: 'focus', hwnd: ' 2', title: 'Notepad' }, '未找到窗口:  2'],
  [{ action: 'focus', hwnd: '1' }, '未找到窗口: 1'],
])('%o fails: %s', async (params, result) => {
  expect(await windowTool.run(params)).toMatchObject({ action: params.action, success: false, result });
});
