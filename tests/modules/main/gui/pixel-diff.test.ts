// Linux only: there the desktop is simulated.
import { desktopCapturer, screen } from 'electron';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import {
  buildHint,
  grabRegion,
  receiptOf,
  withPixelVerify,
} from '../../../../app/modules/main/gui/pixel-diff';
import { changeDesktop, type DesktopWindow, setDesktop } from '../../../../standin/desktop/state';

const monitor = (id: number, x: number, y: number, scaleFactor = 1) => ({
  ...{ id, name: `${id}`, scaleFactor },
  bounds: { x, y, width: 400, height: 300 },
});
const window = (hwnd: number, x: number, width: number, color: string): DesktopWindow => ({
  ...{ hwnd, title: '', className: '', pid: hwnd, process: 'p', color },
  // The title bar is out of sight.
  rect: { x, y: -40, width, height: 400 },
});

beforeEach(() => {
  vi.restoreAllMocks();
  setDesktop({ monitors: [monitor(1, 0, 0)], windows: [] });
});

/** Something covers a part of the screen while the check runs. */
const check = (added?: DesktopWindow, region = { x: 0, y: 0, width: 100, height: 200 }) =>
  withPixelVerify({
    region,
    settleMs: 1,
    async action() {
      if (added) changeDesktop(({ windows }) => windows.unshift(added));
      return 'done';
    },
  });

describe('a look at the screen before and after an action', () => {
  it('tells a change from none', async () => {
    const changed = await check(window(1, 50, 200, 'coral'));
    expect(changed).toMatchObject({ verified: true, before_ok: true, after_ok: true, actionResult: 'done' });
    expect(changed.ratio).toBeCloseTo(0.5, 1);
    expect(changed.reason).toMatch(/^画面已变化（\d\d\.\d\d% 像素不同，判定阈值 0\.60%）$/);
    expect(receiptOf(changed, '点击')).toMatchObject({
      effect_verified: true,
      effect_method: 'pixel-diff',
      hint: expect.stringContaining('【已确认】点击生效了'),
    });
    expect(await check()).toMatchObject({
      verified: false,
      ratio: 0,
      reason: '画面几乎无变化（仅 0.00%，低于最低阈值 0.15%）',
    });
  });

  it('counts the thresholds themselves as reached', async () => {
    const judged = async (opts: object) => {
      setDesktop({ monitors: [monitor(1, 0, 0)], windows: [] });
      const action = async () => changeDesktop(({ windows }) => windows.push(window(1, 10, 1, 'coral')));
      return withPixelVerify({
        region: { x: 0, y: 0, width: 100, height: 100 },
        action,
        settleMs: 1,
        ...opts,
      });
    };
    const share = (await judged({})).ratio!;
    expect(share).toBeGreaterThan(0);
    expect((await judged({ diffRatio: share })).verified).toBe(true);
    expect((await judged({ diffRatio: 1, lowFloor: share })).verified).toBeNull();
    expect((await judged({ diffRatio: 1, lowFloor: share + 0.0001 })).verified).toBe(false);
  });

  it('cannot tell when the region is blank before or after', async () => {
    const gone = await check(window(1, -10, 500, 'white'));
    expect(gone).toMatchObject({ verified: null, ratio: null, before_ok: true, after_ok: false });
    expect(buildHint(gone)).toMatch(/^【无法确认】操作已执行，但截图对比不可用（操作后目标区域变成空白/);
    setDesktop({ monitors: [monitor(1, 0, 0)], windows: [window(1, -10, 500, 'yellow')] });
    expect(await check()).toMatchObject({
      verified: null,
      before_ok: false,
      reason: 'before-grab-failed:blank-frame(avg=0)',
      actionResult: 'done',
    });
  });

  it('looks at a white page, too', async () => {
    const line = { ...window(1, 0, 100, 'gray'), rect: { x: 0, y: 100, width: 100, height: 2 } };
    setDesktop({ monitors: [monitor(1, 0, 0)], windows: [line, window(2, -10, 500, 'white')] });
    expect(await check()).toMatchObject({ verified: false, before_ok: true });
  });

  it('judges a screen that never rests all the same', async () => {
    const { getSources } = desktopCapturer;
    let pictures = 0;
    vi.spyOn(desktopCapturer, 'getSources').mockImplementation(options => {
      setDesktop({ monitors: [monitor(1, 0, 0)], windows: [window(1, 0, 10 * pictures++, 'coral')] });
      return getSources(options);
    });
    const { verified, reason } = await check();
    expect(verified).toBe(true);
    expect(reason).toMatch(/ · 未能等到画面稳定（已连拍 3 次）$/);
  });

  it('lets the action run before Electron is ready, and its failure through', async () => {
    vi.spyOn(screen, 'getPrimaryDisplay').mockImplementation(() => {
      throw new Error('not ready');
    });
    expect(await check()).toMatchObject({
      reason: 'before-grab-failed:screen-not-ready',
      actionResult: 'done',
    });
    await expect(withPixelVerify({ action: () => Promise.reject(new Error('no mouse')) })).rejects.toThrow(
      'no mouse',
    );
  });
});

it.each([
  ['reaches over the left edge: moved inside', { x: -100, y: 10, width: 320, height: 40 }, [320, 40]],
  ['lies right of every display: one column', { x: 5000, y: 0, width: 320, height: 400 }, [1, 300]],
  ['is not given: the whole display', undefined, [400, 300]],
])('looks at a region that %s', async (_name, region, size) => {
  const frame = await grabRegion(region);
  expect(frame.ok && [frame.w, frame.h]).toEqual(size);
});

it('looks at the display on which the region lies', async () => {
  const second = { ...monitor(2, -400, -300, 2) };
  // Electron lists the displays in any order.
  setDesktop({ monitors: [monitor(1, 0, 0), second], windows: [window(1, 0, 400, 'coral')] });
  const { getSources } = desktopCapturer;
  vi.spyOn(desktopCapturer, 'getSources').mockImplementation(async o => (await getSources(o)).toReversed());
  const colorAt = async (x: number, y: number) => {
    const frame = await grabRegion({ x, y, width: 20, height: 20 });
    return frame.ok && [...frame.buf.subarray(0, 3)].toReversed();
  };
  expect(await colorAt(10, 10)).toEqual([255, 127, 80]);
  expect(await colorAt(-300, -200)).toEqual([0x2b, 0x57, 0x9a]);
});
