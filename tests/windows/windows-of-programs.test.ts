// Windows only: real windows, which Windows itself and the scripts must describe alike.
import koffi from 'koffi';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { _getCursorPos } from '../../app/modules/main/gui/cursor';
import { measureForeground, measureWindowAt, windowsUnder } from '../../app/modules/main/gui/measure-window';
import * as calls from '../../app/modules/main/gui/system-calls';
import {
  findWindow,
  forceToFront,
  foregroundWindow,
  moveWindow,
  showWindow,
} from '../../app/modules/main/gui/window-actions';
import { listMonitors, listWindows } from '../../app/modules/main/gui/window-target';
import { wakeWindow } from '../../app/modules/main/gui/window-wake';
import * as processes from '../../app/modules/main/processes/run-child';
import windowTool from '../../app/modules/main/tools/window_mgmt';
import { closeAll, hasDesktop, openWindow, takeDesktop, until } from './desktop';

const ALL_RIGHTS = 0x1f0fff;
const openProcess = koffi.load('kernel32.dll').func('intptr_t OpenProcess(uint32, int, uint32)');
const enable = koffi.load('user32.dll').func('int EnableWindow(intptr_t, int)');
const ntdll = koffi.load('ntdll.dll');
const suspend = ntdll.func('int NtSuspendProcess(intptr_t)');
const resume = ntdll.func('int NtResumeProcess(intptr_t)');
const HIDDEN = 0 as calls.ShowCommand;

const TITLE = `窗口 “a” 'b' "c" $(exit) \`d\` | e`;
const { directly } = calls;
let isByScript = false;

/** Asked directly in any case, which is quicker. */
function own() {
  const wasByScript = isByScript;
  isByScript = false;
  const windows = listWindows().filter(({ title }) => title === TITLE);
  isByScript = wasByScript;
  return windows;
}
const byHandle = (hwnd: string) => own().find(window => window.hwnd === hwnd)!;

describe.skipIf(!hasDesktop)('windows of one title', () => {
  let leaveDesktop: () => void;
  let [first, second, third] = ['', '', ''];

  beforeAll(async () => {
    leaveDesktop = await takeDesktop();
    const open = async (left: number) => {
      openWindow(TITLE, left, 50);
      return (await until(() => own().find(({ rect }) => rect.x === left))).hwnd;
    };
    first = await open(0);
    second = await open(200);
    third = await open(400);
  });
  afterAll(() => {
    closeAll();
    leaveDesktop();
  });

  it('are listed with their program, wherever they are', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await showWindow(first, 'minimize');
    await moveWindow(second, { x: -700, y: -300, width: 401, height: 300 });
    await until(() => byHandle(first).isMinimized && byHandle(second).rect.x === -700);
    const { windows } = (await windowTool.run({ action: 'list' })) as unknown as { windows: unknown[] };
    const common = { title: TITLE, process: 'window' };
    for (const window of [
      { hwnd: first, isMinimized: true },
      {
        hwnd: second,
        isMinimized: false,
        rect: { x: -700, y: -300, width: 401, height: 300 },
        centerX: -499,
      },
      { hwnd: third, isMinimized: false, rect: { x: 400, y: 50, width: 400, height: 300 } },
    ]) {
      expect(windows).toContainEqual(expect.objectContaining({ ...common, ...window }));
    }
    const directly = listWindows();
    vi.spyOn(calls, 'directly').mockReturnValue(undefined);
    expect(listWindows()).toEqual(directly);
    vi.restoreAllMocks();
  });

  describe.each(['by Windows itself', 'by a script'])('%s', way => {
    beforeEach(() => {
      isByScript = way === 'by a script';
      vi.spyOn(calls, 'directly').mockImplementation(ask => (isByScript ? undefined : directly(ask)));
    });
    afterEach(() => {
      isByScript = false;
      vi.restoreAllMocks();
    });

    it('the one that is meant comes up, out of the task bar too', async () => {
      const isUp = (hwnd: string) =>
        until(() => own().some(window => window.hwnd === hwnd && !window.isMinimized && window.isForeground));
      await showWindow(first, 'minimize');
      await until(() => byHandle(first).isMinimized);
      expect(wakeWindow({ hwnd: first, title: 'none' })).toBe(true);
      await isUp(first);
      expect(wakeWindow({ pid: byHandle(third).pid })).toBe(true);
      await isUp(third);
      expect(foregroundWindow()).toEqual({ title: TITLE, handles: [third, third] });
      expect(await forceToFront(second)).toBe(true);
      await isUp(second);
      directly(system => system.show(BigInt(first), HIDDEN));
      await until(() => !byHandle(first));
      expect(wakeWindow({ hwnd: first })).toBe(true);
      await isUp(first);
      expect(wakeWindow({ title: TITLE.slice(3) })).toBe(true);
      const none = [{ title: TITLE.toUpperCase() }, { hwnd: 1 }, { pid: 1 }];
      expect(none.map(wakeWindow)).toEqual([false, false, false]);
      expect(await forceToFront('1')).toBe(false);
    });

    it('it is found, and goes where it is put', async () => {
      const { pid } = byHandle(third);
      expect(findWindow(third, 'other')).toEqual({ hwnd: third, pid, process: 'window', title: TITLE });
      expect([first, second, third]).toContain(findWindow('', `“a” 'b' "c" $(exit)`)?.hwnd);
      expect([findWindow('1', TITLE), findWindow('', 'no such')]).toEqual([undefined, undefined]);

      const isAt = (x: number, width: number) =>
        until(() => byHandle(third).rect.x === x && byHandle(third).rect.width === width);
      await moveWindow(third, { x: 30.5, y: -20, width: 500, height: 250 });
      await isAt(31, 500);
      await showWindow(third, 'maximize');
      await until(() => byHandle(third).rect.width > 1000);
      expect(wakeWindow({ hwnd: third })).toBe(true);
      expect(byHandle(third).rect.width).toBeGreaterThan(1000);
      await showWindow(third, 'restore');
      await isAt(31, 500);
      expect(byHandle(third).rect).toEqual({ x: 31, y: -20, width: 500, height: 250 });
    });

    it('nobody waits for one that hangs', async () => {
      const program = openProcess(ALL_RIGHTS, 0, byHandle(third).pid);
      suspend(program);
      const place = { x: 60, y: 60, width: 400, height: 300 };
      const asked = [
        await showWindow(third, 'minimize'),
        await moveWindow(third, place),
        wakeWindow({ hwnd: third }),
        await forceToFront(third),
      ];
      resume(program);
      expect(asked).toEqual([true, true, true, true]);
      await until(() => byHandle(third).rect.x === place.x);
    });
  });

  it('are measured alike at a place and in front', async () => {
    expect(await forceToFront(third)).toBe(true);
    await until(() => byHandle(third).isForeground);
    const { x, y, width, height } = byHandle(third).rect;
    const edges = { left: x, top: y, right: x + width, bottom: y + height };
    const window = {
      hwnd: third,
      title: TITLE,
      rect: { ...edges, x, y, w: width, h: height, width, height },
    };
    const measure = () =>
      Promise.all([
        measureWindowAt(x + 50, y + height - 20),
        measureForeground(),
        _getCursorPos(),
        windowsUnder([
          { x: x + 50, y: y + height - 20 },
          { x: -1, y: -1 },
        ]),
      ]);
    const directly = await measure();
    expect(directly).toMatchObject([window, window, { x: expect.any(Number) }, [window, null]]);
    vi.spyOn(calls, 'directly').mockReturnValue(undefined);
    // PowerShell takes longer to start here than it would on a user's machine.
    const { runChild } = processes;
    vi.spyOn(processes, 'runChild').mockImplementation((program, args, options) =>
      runChild(program, args, { ...options, timeoutMs: 60_000 }),
    );
    expect(await measure()).toEqual(directly);
    vi.restoreAllMocks();
  });

  it('tell when they take no input', async () => {
    const point = { x: byHandle(third).rect.x + 50, y: byHandle(third).rect.y + 60 };
    const blocker = async () => (await windowsUnder([point]))[0]?.blocker;
    expect(await blocker()).toBe('0');
    enable(BigInt(third), 0);
    expect(await blocker()).toBe(third);
    enable(BigInt(third), 1);
  });

  it('lie on a monitor of the size of the screen', () => {
    expect(listMonitors()).toEqual([
      { name: expect.stringContaining('DISPLAY'), x: 0, y: 0, width: 1280, height: 800, primary: true },
    ]);
  });
});
