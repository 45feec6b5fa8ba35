// Linux only: there the desktop is simulated.
import { type DesktopCapturerSource, desktopCapturer, screen } from 'electron';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import * as helper from '../../../../app/modules/main/gui/helper-picture';
import { captureWindow, type WindowCapture } from '../../../../app/modules/main/gui/window-capture';
import { changeDesktop, type Monitor, type Rect, setDesktop } from '../../../../standin/desktop/state';
import { answerScripts } from '../../../quick-scripts';

const monitor = (id: number, bounds: Rect, scaleFactor = 1): Monitor => ({
  ...{ id, name: `DISPLAY${id}`, bounds, scaleFactor },
});

/** The primary display, a large one above, and an upright one on its left, each with its own scale. */
const MONITORS = [
  monitor(1, { x: 0, y: 0, width: 800, height: 600 }, 1.25),
  monitor(2, { x: 0, y: -1200, width: 1600, height: 1200 }, 2),
  monitor(3, { x: -300, y: 0, width: 300, height: 500 }),
];

const show = (rect: Rect, monitors = MONITORS, state?: 'minimized') =>
  setDesktop({
    monitors,
    windows: [
      {
        ...{ hwnd: 7, title: 'A "b"', className: '', pid: 70, process: 'p', rect, color: 'coral' },
        ...(state && { state }),
      },
    ],
  });

const CORAL = [255, 127, 80];

async function middleOf({ buf }: WindowCapture): Promise<number[]> {
  const { data, info } = await sharp(buf!).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const middle = (Math.floor(info.height / 2) * info.width + Math.floor(info.width / 2)) * 3;
  return [...data.subarray(middle, middle + 3)];
}

beforeEach(() => {
  vi.restoreAllMocks();
  answerScripts();
});

it.each<[string, Rect, Rect]>([
  [
    'on the primary display',
    { x: 100, y: 50, width: 400, height: 300 },
    { x: 100, y: 50, width: 400, height: 300 },
  ],
  // Its picture is as wide as the primary display.
  [
    'on a display above',
    { x: 200, y: -1000, width: 800, height: 400 },
    { x: 100, y: 100, width: 400, height: 200 },
  ],
  [
    'on an upright display',
    { x: -250, y: 50, width: 200, height: 300 },
    { x: 60, y: 60, width: 240, height: 360 },
  ],
  [
    'that reaches over the left edge',
    { x: -100, y: 100, width: 300, height: 200 },
    { x: 0, y: 100, width: 200, height: 200 },
  ],
  ['that is maximised', { x: -8, y: -8, width: 816, height: 616 }, { x: 0, y: 0, width: 800, height: 600 }],
])('shows a window %s', async (_name, rect, imageBounds) => {
  show(rect);
  const capture = await captureWindow({ hwnd: '7' });
  expect(capture).toMatchObject({ ok: true, bounds: rect, image_bounds: imageBounds, fallback: '' });
  const { width, height } = imageBounds;
  expect(capture.ok && capture.size).toEqual({ width, height });
  expect(await middleOf(capture)).toEqual(CORAL);
});

it('shows the whole display for a window without a size, and a part of the primary one for one that lies nowhere', async () => {
  show({ x: 100, y: -500, width: 0, height: 20 });
  expect(await captureWindow({ windowTitle: 'a' })).toMatchObject({
    fallback: 'full-screen',
    bounds: { x: 0, y: -1200, width: 1600, height: 1200 },
    image_bounds: { x: 0, y: 0, width: 800, height: 600 },
    hint: expect.stringMatching(/^【窗口矩形无效，已退回全屏截图】窗口「A "b"」rect 是空的。 🔴 /),
  });
  show({ x: 780, y: 580, width: 900, height: 900 });
  expect(await captureWindow({ hwnd: '7' })).toMatchObject({
    ok: true,
    image_bounds: { x: 780, y: 580, width: 20, height: 20 },
    diagDisplay: { mode: 'NOMATCH', count: 3, winCenter: { x: 1230, y: 1030 } },
    hint: expect.stringMatching(/\[屏:NOMATCH id=null 源=3个\]$/),
  });
});

const WANTED = { x: 100, y: 50, width: 400, height: 300 };
const ABOVE = { x: 100, y: -1000, width: 800, height: 600 };

it.each<[string, Rect, Rect | undefined, number, RegExp]>([
  ['all of it', WANTED, undefined, 7, /^【已截到窗口】.*图里已经能看到整个窗口/],
  ['all of a maximised one', { x: -10, y: -10, width: 820, height: 620 }, undefined, 7, /^【已截到窗口】/],
  ['all of a tiny one', { x: 100, y: 50, width: 90, height: 20 }, undefined, 7, /^【已截到窗口】/],
  // What lies behind is seen through the border.
  ['all within borders that are scaled', ABOVE, { ...ABOVE, width: 20 }, 7, /^【已截到窗口】/],
  ['it behind another one', WANTED, { ...WANTED, x: 300 }, 8, /^【窗口被挡住】.*「Bank」.*focus", hwnd:"7"/],
  ['it below what stays on top', WANTED, { ...WANTED, x: 300 }, 7, /^【窗口被挡住】.*minimize", hwnd:"8"/],
  [
    'the half that is on the screen',
    { ...WANTED, x: -200 },
    undefined,
    7,
    /^【只截到一部分】.*resize", hwnd:"7"/,
  ],
])('says whether the picture shows %s', async (_name, rect, cover, foreground, hint) => {
  show(rect);
  changeDesktop(desktop => {
    const [window] = desktop.windows;
    const bank = cover && { ...window!, hwnd: 8, pid: 8, title: 'Bank', rect: cover };
    if (bank) desktop.windows.unshift(bank);
    desktop.foreground = foreground;
  });
  expect((await captureWindow({ hwnd: '7' })).hint).toMatch(hint);
});

it('says why there is no picture', async () => {
  const codeOf = async (params: object) => {
    const { ok, error, window, buf } = await captureWindow(params);
    return [ok, error, window?.title, buf];
  };
  show({ x: 0, y: 0, width: 100, height: 100 }, MONITORS, 'minimized');
  expect(await codeOf({ hwnd: '7' })).toEqual([false, 'WINDOW_MINIMIZED', 'A "b"', null]);
  expect((await captureWindow({ hwnd: '7' })).hint).toContain('workspace_activate({hwnd:"7"})');
  expect(await codeOf({})).toEqual([false, 'MISSING_TARGET', undefined, null]);
  show({ x: 797, y: 100, width: 2, height: 100 });
  expect(await captureWindow({ hwnd: '7' })).toMatchObject({
    error: 'CAPTURE_DEGENERATE',
    diag: { finalSize: { width: 2, height: 100 }, crop: { x: 797, y: 100, w: 2, h: 100 } },
    hint: expect.stringMatching(
      /^截图退化（2×100）。诊断：捕获图 800×600，屏幕原点 \{"x":0,"y":0,"w":800,"h":600\}，/,
    ),
  });
  vi.spyOn(screen, 'getPrimaryDisplay').mockImplementation(() => {
    throw new Error('not ready');
  });
  expect((await captureWindow({ hwnd: '7' })).hint).toBe(
    '截屏失败（screen-not-ready）。截图模块还没就绪，重试一次通常就好。',
  );
});

/** Changes what Electron delivers. */
function deliver(change: (source: DesktopCapturerSource, request: number) => Partial<DesktopCapturerSource>) {
  const { getSources } = desktopCapturer;
  let requests = 0;
  return vi.spyOn(desktopCapturer, 'getSources').mockImplementation(async options => {
    const request = requests++;
    return (await getSources(options)).map(source => ({ ...source, ...change(source, request) }));
  });
}

it('asks for other sizes while only strips come back', async () => {
  show({ x: 100, y: 50, width: 400, height: 300 }, MONITORS.slice(0, 1));
  const strip = ({ thumbnail }: DesktopCapturerSource) => ({
    thumbnail: thumbnail.crop({ x: 0, y: 0, width: 100, height: 2 }),
  });
  const asked = deliver((source, request) => (request < 2 ? strip(source) : {}));
  expect(await captureWindow({ hwnd: '7' })).toMatchObject({
    ok: true,
    size: { width: 1440, height: 1080 },
  });
  expect(asked.mock.calls.map(([{ thumbnailSize }]) => thumbnailSize?.width)).toEqual([800, 801, 3840]);

  asked.mockRestore();
  deliver(strip);
  expect((await captureWindow({ hwnd: '7' })).hint).toContain('（thumbnail-too-small(100x2,need>=512)）');
});

it.each([{ areReversed: true }, { areReversed: true, areNameless: true }])(
  'tells displays of the same size apart when their pictures come with %o',
  async screenSources => {
    const equal = [0, 800].map((x, index) => monitor(index + 1, { x, y: 0, width: 800, height: 600 }));
    for (const x of [100, 900]) {
      show({ x, y: 50, width: 400, height: 300 }, equal);
      changeDesktop(desktop => Object.assign(desktop, { screenSources }));
      const capture = await captureWindow({ hwnd: '7' });
      expect(capture).toMatchObject({ ok: true, image_bounds: { x: 100, y: 50, width: 400, height: 300 } });
      expect(await middleOf(capture)).toEqual(CORAL);
    }
  },
);

it('takes the one picture for the one display, and none rather than that of another', async () => {
  vi.spyOn(helper, 'pictureOf').mockResolvedValue(undefined);
  show({ x: 100, y: 50, width: 400, height: 300 }, MONITORS.slice(0, 1));
  deliver(() => ({ display_id: '' }));
  expect(await captureWindow({ hwnd: '7' })).toMatchObject({ ok: true });
  show({ x: 100, y: 50, width: 400, height: 300 });
  expect((await captureWindow({ hwnd: '7' })).hint).toContain('（display-not-captured）');
});
