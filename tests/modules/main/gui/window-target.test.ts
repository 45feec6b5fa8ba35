// Linux only: there the desktop is simulated.
import { beforeEach, describe, expect, it, vi } from 'vitest';
import {
  listMonitors,
  listWindows,
  monitorAt,
  resolveTargetWindow,
  toModelWindow,
} from '../../../../app/modules/main/gui/window-target';
import { type DesktopWindow, setDesktop } from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';

let lastHandle = 100;
const window = (title: string, differences: Partial<DesktopWindow> = {}): DesktopWindow => ({
  hwnd: ++lastHandle,
  title,
  className: 'Window',
  pid: 40,
  process: 'program',
  rect: { x: -11, y: 1440, width: 301, height: 200 },
  ...differences,
});

beforeEach(() => {
  lastHandle = 100;
  setDesktop({
    windows: [
      window(''),
      window('hidden', { isHidden: true }),
      window('Home | Site - Browser'),
      window('记事本', { state: 'minimized' }),
      window('a\r\n9|forged|Window|1|0|0|9|9|0|1'),
      window('新 - 记事本'),
    ],
    foreground: 106,
  });
});

describe('the list of windows', () => {
  it('holds the visible ones from front to back, each on one line whatever its title says', () => {
    const windows = listWindows();
    expect(windows.map(({ hwnd, title }) => [hwnd, title])).toEqual([
      ['101', ''],
      ['103', 'Home | Site - Browser'],
      ['104', '记事本'],
      ['105', 'a  9|forged|Window|1|0|0|9|9|0|1'],
      ['106', '新 - 记事本'],
    ]);
    expect(windows[1]).toEqual({
      hwnd: '103',
      title: 'Home | Site - Browser',
      className: 'Window',
      pid: 40,
      rect: { x: -11, y: 1440, width: 301, height: 200 },
      centerX: 140,
      centerY: 1540,
      isMinimized: false,
      isForeground: false,
    });
    expect(windows.filter(({ isMinimized }) => isMinimized).map(({ rect }) => rect.x)).toEqual([-32_000]);
  });

  it('is empty when PowerShell fails', () => {
    putPrograms({ powershell: 'echo "1|a|b|2|0|0|5|5|0|1"; exit 1' });
    expect([listWindows(), listMonitors(), monitorAt(0, 0)]).toEqual([[], [], null]);
    expect(resolveTargetWindow({ title: 'a' }).error).toBe('ENUM_FAILED');
    expect(resolveTargetWindow({}).error).toBe('NO_FOREGROUND');
    vi.unstubAllEnvs();
  });
});

it.each([
  [{ hwnd: ' 103 ', windowTitle: '记事本' }, '103', 'hwnd', '已定位窗口「Home | Site - Browser」(103)。'],
  [{ hwnd: 103 }, '103', 'hwnd', '(103)。'],
  [{ windowTitle: ' HOME | site ' }, '103', 'windowTitle', '(103)。'],
  [{ windowTitle: '', title: '记事本' }, '104', 'windowTitle', '(104)。（共 2 个匹配，用了第一个）'],
  [{ windowTitle: '  ' }, '106', 'foreground', '未指定窗口，使用当前前台「新 - 记事本」。'],
])('%o means window %s', (params, hwnd, source, hint) => {
  expect(resolveTargetWindow(params)).toMatchObject({
    ok: true,
    window: { hwnd },
    source,
    error: '',
    hint: expect.stringContaining(hint),
  });
});

it.each([
  [{ hwnd: '0x67', windowTitle: '记事本' }, 'HWND_NOT_FOUND', '句柄 0x67 不在可见窗口里'],
  [{ windowTitle: 'hidden' }, 'WINDOW_NOT_FOUND', '当前可见窗口：Home | Site - Browser / 记事本 / a  9|'],
  [{ hwnd: null, windowTitle: ' ' }, 'MISSING_TARGET', '需要指定 hwnd 或 windowTitle'],
])('%o means none', (params, error, hint) => {
  expect(resolveTargetWindow(params, { requireExplicit: true })).toMatchObject({
    ok: false,
    window: null,
    source: 'none',
    error,
    hint: expect.stringContaining(hint),
  });
});

it('finds the monitor of a point, which owns its left and upper edge only', () => {
  const monitor = (id: number, x: number) => ({
    id,
    name: `DISPLAY${id}`,
    bounds: { x, y: 0, width: 1000, height: 800 },
    scaleFactor: 1.5,
  });
  setDesktop({ monitors: [monitor(1, 0), monitor(2, 1000)] });
  expect(monitorAt(1000, 0)).toEqual({
    name: 'DISPLAY2',
    x: 1000,
    y: 0,
    width: 1000,
    height: 800,
    primary: false,
  });
  expect(monitorAt(2000, 0)).toBeNull();
});

it('shows the model whole numbers', () => {
  const rect = { x: -2.5, y: 2.5, width: 10, height: Number.NaN };
  expect(toModelWindow({ hwnd: '5', rect })).toEqual({
    hwnd: '5',
    pid: 0,
    title: '',
    rect: { x: -2, y: 3, width: 10, height: 0 },
  });
  expect(toModelWindow(null)).toBeNull();
});
