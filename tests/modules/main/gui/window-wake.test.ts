// Linux only: there the desktop is simulated.
import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { beforeEach, expect, it, vi } from 'vitest';
import { prepareWindow } from '../../../../app/modules/main/gui/window-prepare';
import { wakeWindow } from '../../../../app/modules/main/gui/window-wake';
import {
  changeDesktop,
  type DesktopWindow,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';

const TRICKY = `it's ‘"a"’ $(exit) \`b\`\n| c`;

beforeEach(() => {
  const rect = { x: 10, y: 20, width: 300, height: 200 };
  const window = (hwnd: number, title: string, differences: Partial<DesktopWindow> = {}): DesktopWindow => ({
    ...{ hwnd, title, className: 'Window', pid: hwnd, process: 'program', rect },
    ...differences,
  });
  setDesktop({
    windows: [
      window(1, 'upper Notes'),
      window(2, ' lower Notes '),
      window(3, TRICKY, { state: 'minimized' }),
      window(4, 'Dialog', { pid: 5, owner: 5 }),
      window(5, 'hidden', { isHidden: true }),
      window(6, 'main', { pid: 5 }),
    ],
    // The program's own window, which gives it the right to bring up others.
    foreground: 0,
  });
});

it.each([
  [{ hwnd: 2 }, 2],
  [{ hwnd: '5' }, 5],
  [{ title: 'Notes' }, 1],
  [{ title: TRICKY }, 3],
  [{ pid: 5, title: 'Notes' }, 6],
  [{ pid: 0, hwnd: '0', title: 'lower Notes' }, 2],
])('wakes for %o window %i', (target, hwnd) => {
  expect(wakeWindow(target)).toBe(true);
  const { foreground, windows } = readDesktop();
  expect([foreground, windows[0]!.hwnd, windows[0]!.state]).toEqual([hwnd, hwnd, undefined]);
  expect(readdirSync(tmpdir()).filter(name => name.startsWith('vqr-wake-'))).toEqual([]);
});

it.each([{ hwnd: 99 }, { pid: 99, hwnd: 1 }, { title: 'notes' }, { title: 'hidden' }])(
  'finds for %o no window',
  target => {
    expect(wakeWindow(target)).toBe(false);
    expect(readDesktop().events).toEqual([]);
  },
);

it('starts nothing without a sensible target', () => {
  putPrograms({ powershell: 'echo WAKE_OK' });
  expect(wakeWindow({ hwnd: 1 })).toBe(true);
  for (const target of [{}, { title: '' }, { hwnd: '0x1', title: 'Notes' }, { pid: 1.5 }]) {
    expect(wakeWindow(target)).toBe(false);
  }
  vi.unstubAllEnvs();
});

it('a maximised window stays as large as it was seen', () => {
  const rect = { x: 0, y: 0, width: 1920, height: 1080 };
  changeDesktop(({ windows }) => {
    const smallRect = windows[1]!.rect;
    Object.assign(windows[1]!, { rect, smallRect, state: 'maximized' });
  });
  wakeWindow({ hwnd: 2 });
  expect(readDesktop().windows[0]).toMatchObject({ hwnd: 2, rect, state: 'maximized' });
});

it('prepares the very window that is named, and says where it is and whether Windows let it come up', async () => {
  const settleMs = 0;
  const prepared = {
    window: { hwnd: '3', pid: 3, title: expect.any(String), rect: { x: 10, y: 20, width: 300, height: 200 } },
    activated: true,
    error: '',
    hintSuffix: expect.stringMatching(/^ 目标窗口「.*」位置 \(10,20\)，大小 300×200。$/),
  };
  expect(await prepareWindow({ hwnd: '3' }, { settleMs })).toEqual(prepared);
  expect(readDesktop().foreground).toBe(3);
  expect(await prepareWindow({ hwnd: '2' }, { settleMs })).toMatchObject({ activated: false, error: '' });
});

it('leaves a title that is gone to the caller, but not a closed window', async () => {
  const none = { window: null, activated: null, error: '', hintSuffix: '' };
  expect(await prepareWindow({ hwnd: 0, windowTitle: '' })).toEqual(none);
  expect(await prepareWindow({ windowTitle: 'gone' })).toEqual({
    ...none,
    activated: false,
    error: 'WINDOW_NOT_FOUND',
    hintSuffix: expect.stringMatching(/^ \*\*目标窗口没找到（WINDOW_NOT_FOUND）/),
  });
  await expect(prepareWindow({ hwnd: 99, windowTitle: 'Notes' })).rejects.toThrow('句柄 99 不在可见窗口里');
});
