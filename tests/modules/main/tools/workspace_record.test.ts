// Linux only: there the desktop is simulated.
import sharp from 'sharp';
import { afterEach, expect, it, vi } from 'vitest';
import type { ToolResult } from '../../../../app/common/tool-types';
import { measureWindowAt } from '../../../../app/modules/main/gui/measure-window';
import { executeTool } from '../../../../app/modules/main/tools';
import { ordinaryDesktop, setDesktop } from '../../../../standin/desktop/state';
import { waitForScripts } from '../../../patient-scripts';
import { putPrograms } from '../../../programs';

const monitor = (width: number, height: number, scaleFactor = 1, x = 0) => ({
  id: 7 + x,
  name: 'A',
  bounds: { x, y: 0, width, height },
  scaleFactor,
});
const [editor] = ordinaryDesktop().windows;
const record = (x: number, y: number, members = {}) =>
  executeTool('workspace_record', { label: '输入框', mouse: { x, y }, ...members }) as Promise<ToolResult>;

waitForScripts();
afterEach(() => void vi.unstubAllEnvs());

it.each([
  ['in the middle', monitor(1920, 1080), [900, 500], [30, 15], [60, 30]],
  ['at 125 %', monitor(1920, 1080, 1.25), [1000, 700], [30, 15], [75, 38]],
  ['in the corner', monitor(1920, 1080), [1915, 1075], [55, 25], [60, 30]],
  ['on a second display', monitor(1000, 800, 1, -1000), [-990, 10], [10, 10], [60, 30]],
] as const)('takes a picture around a place %s', async (_where, display, [x, y], offset, covered) => {
  const monitors = display.bounds.x ? [monitor(1920, 1080), display] : [display];
  setDesktop({ monitors, windows: [{ ...editor!, title: '甲, 乙\r\n丙' }] });
  const result = await record(x, y);
  expect(result).toMatchObject({
    success: true,
    windowTitle: '甲, 乙  丙',
    windowHwnd: '65538',
    windowRect: { left: 200, top: 150, right: 1000, bottom: 750, width: 800, height: 600 },
    absX: x,
    relX: x - 200,
    relY: y - 150,
    label: '输入框',
    anchorWidth: 60,
    hint: expect.stringMatching(/锚图已存。.*用 write 写 .*名字\.json/),
  });
  const place = ['anchorOffX', 'anchorOffY', 'anchorPhysW', 'anchorPhysH'].map(name => result[name]);
  expect(place).toEqual([...offset, ...covered]);
  const picture = await sharp(Buffer.from(String(result['anchorBase64']), 'base64')).metadata();
  expect(picture).toMatchObject({ format: 'png', width: covered[0], height: covered[1] });
});

it('takes the pointer, and goes without a helper, without a picture, but not without a window', async () => {
  setDesktop({ cursor: { x: 300, y: 300 } });
  vi.stubEnv('VQR_NATIVE_DEBUG', '1');
  const [usual] = process.env['PATH']!.split(':');
  const run = `case "$*" in *rpa_capture*) echo FAIL;; *) exec "${usual}/powershell" "$@";; esac`;
  putPrograms({ powershell: run });
  expect(await record(0, 0, { mouse: null })).toMatchObject({ absX: 300, anchorBase64: expect.any(String) });

  putPrograms({ powershell: 'exit 1' });
  const failed = await record(0, 0);
  expect(failed).toMatchObject({ success: false, summary: '执行失败：Failed to get foreground window info' });
});

it('measures the window at a point, as far as its display shows it', async () => {
  const window = (hwnd: number, x: number, width: number, members = {}) => ({
    ...editor!,
    hwnd,
    rect: { x, y: 0, width, height: 100 },
    ...members,
  });
  const wide = { y: 200, height: 100 };
  setDesktop({
    monitors: [monitor(1920, 1080), monitor(1920, 1080, 1, 1920)],
    windows: [
      window(1, 0, 500, { pid: process.pid }),
      window(2, 600, 2200),
      window(3, -50, 3800, { rect: { x: -50, width: 3800, ...wide } }),
    ],
  });
  expect(await measureWindowAt(100, 50)).toBeNull();
  expect(await measureWindowAt(100, 900)).toBeNull();
  expect((await measureWindowAt(700.4, 50))?.rect).toMatchObject({ left: 600, right: 2800, x: 600, w: 2200 });
  expect(await measureWindowAt(2000, 250)).toMatchObject({
    hwnd: '3',
    rect: { left: 1920, right: 3750, top: 200, width: 1830, x: 1920, w: 1830, h: 100 },
  });
});
