// Linux only: there the desktop is simulated.
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { desktopCapturer } from 'electron';
import sharp from 'sharp';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import * as bridge from '../../../../app/modules/main/processes/py_bridge';
import screenshotTool from '../../../../app/modules/main/tools/workspace_screenshot';
import scrollTool from '../../../../app/modules/main/tools/workspace_scroll_capture';
import {
  changeDesktop,
  type DesktopWindow,
  type Monitor,
  type Rect,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { passShortWaits } from '../../../quick-waits';

const monitor = (id: number, bounds: Rect, scaleFactor = 1): Monitor => ({
  ...{ id, name: `${id}`, bounds, scaleFactor },
});
const window = (rect: Rect) => ({
  ...{ hwnd: 7, title: 'Chat', className: '', pid: 70, process: 'chat', rect, color: 'coral' },
});

/** What the engine reads, picture by picture; a text that begins with an exclamation mark is a failure. */
function readTexts(...texts: string[]): void {
  vi.spyOn(bridge, 'send').mockImplementation(async () => {
    const text = texts.shift() ?? '';
    return text.startsWith('!') ? { error: text } : { text, words: [] };
  });
}

beforeEach(() => {
  vi.restoreAllMocks();
  passShortWaits();
  setDesktop({
    monitors: [
      monitor(1, { x: 0, y: 0, width: 2400, height: 1000 }, 1.25),
      monitor(2, { x: -800, y: -600, width: 800, height: 600 }),
    ],
    windows: [window({ x: 100, y: 100, width: 400, height: 300 })],
  });
});

const pixelsOf = ({ base64 }: Record<string, unknown>) =>
  sharp(Buffer.from(String(base64), 'base64'))
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });

describe('a screenshot', () => {
  it('of the whole screen is narrowed for the model and kept as it was', async () => {
    const first = await screenshotTool.run({});
    expect(first).toMatchObject({
      ...{ success: true, mime: 'image/png', attachmentDir: 'store', attachmentDeduped: false },
      bounds: { x: 0, y: 0, width: 2400, height: 1000 },
      screenPhysicalSize: { width: 2400, height: 1000 },
      image_size: { width: 1920, height: 800 },
      image_scale: 1.25,
      coord_formula: '屏幕X = 0 + 图内x × 1.25；屏幕Y = 0 + 图内y × 1.25',
      hint: expect.stringMatching(/^截图已返回（全屏 2400x1000）。 看图即可判断"当前屏幕是什么"；/),
    });
    expect((await pixelsOf(first)).info).toMatchObject({ width: 1920, height: 800 });
    expect((await sharp(String(first['tempPath'])).metadata()).width).toBe(2400);
    const { attachmentId } = first;
    expect(await screenshotTool.run({})).toMatchObject({ attachmentId, attachmentDeduped: true });
  });

  it.each<[string, Rect, Rect]>([
    [
      'inside the screen',
      { x: 120, y: 150, width: 80, height: 60 },
      { x: 120, y: 150, width: 80, height: 60 },
    ],
    [
      'on another screen',
      { x: -500, y: -400, width: 90, height: 80 },
      { x: -500, y: -400, width: 90, height: 80 },
    ],
    [
      'over the edge',
      { x: 2300, y: 900, width: 300, height: 300 },
      { x: 2300, y: 900, width: 100, height: 100 },
    ],
  ])('of a region %s shows what there is', async (_name, region, bounds) => {
    const result = await screenshotTool.run({ bounds: region });
    const { width, height } = bounds;
    expect(result).toMatchObject({ bounds, image_size: { width, height }, image_scale: 1 });
    const { data } = await pixelsOf(result);
    expect([...data.subarray(0, 3)]).toEqual(bounds.x === 120 ? [255, 127, 80] : [0x2b, 0x57, 0x9a]);
  });

  it('of a window goes before a region, and converts by what is seen of the window', async () => {
    readTexts('你好');
    const bounds = { x: -200, y: 100, width: 400, height: 300 };
    setDesktop({ ...readDesktop(), windows: [window(bounds)] });
    const result = await screenshotTool.run({
      ...{ hwnd: '7', ocr: true, bounds: { x: 0, y: 0, width: 9, height: 9 } },
    });
    expect(result).toMatchObject({
      ...{ captured: true, bounds, window: { hwnd: '7' }, fallback: '', ocr: { text: '你好' } },
      image_size: { width: 200, height: 300 },
      image_scale: 1,
      coord_formula: '屏幕X = 0 + 图内x × 1；屏幕Y = 100 + 图内y × 1',
      attachmentPath: expect.stringContaining('attachments'),
    });
    expect(result['image_base64']).toBe(result['base64']);
    setDesktop({ ...readDesktop(), windows: [window({ x: 0, y: 0, width: 2400, height: 1000 })] });
    const wide = await screenshotTool.run({ hwnd: '7' });
    expect(wide).toMatchObject({ image_size: { width: 1920, height: 800 }, image_scale: 1.25 });
    expect((await pixelsOf(wide)).info).toMatchObject({ width: 1920, height: 800 });
    expect(await screenshotTool.run({ windowTitle: 'none' })).toMatchObject({
      ...{ success: false, captured: false, window: null },
      error: { code: 'WINDOW_NOT_FOUND' },
    });
  });

  it('measures what is arranged in a column, by places on the screen', async () => {
    const entry = (top: number) => window({ x: 240, y: top, width: 200, height: 30 });
    const list = { ...window({ x: 200, y: 0, width: 400, height: 600 }), color: 'white' };
    setDesktop({ ...readDesktop(), windows: [entry(60), entry(110), list] });
    const bounds = { x: 220, y: 40, width: 300, height: 150 };
    const result = await screenshotTool.run({ bounds, measure: {} });
    expect(result).toMatchObject({
      measured: {
        ...{ reliable: true, bg: [255, 255, 255], count: 2 },
        elements: [{ screenCx: 339, screenCy: 74 }, { screenCy: 124 }],
      },
      hint: expect.stringContaining('**已含 measure 测量**（2 个元素框，可直接用坐标点）'),
    });
    const besideThem = await screenshotTool.run({ bounds, measure: { x0: 235 } });
    expect(besideThem['measured']).toMatchObject({
      elements: [],
      diagnosis: { problem: expect.any(String) },
    });
    expect(besideThem.hint).not.toContain('measure');
  });

  it('goes where it can be written, and is read from there', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'out-'));
    readTexts('文字', '!坏了');
    const bounds = { x: 0, y: 0, width: 50, height: 50 };
    const kept = await screenshotTool.run({ bounds, outputDir: '.', ocr: true }, { workspaceDir: folder });
    expect(kept).toMatchObject({ attachmentDir: 'outputDir', attachmentId: '', attachmentSha: '' });
    expect(kept.hint).toContain('**已含 OCR 文字**');
    expect(readdirSync(join(folder, 'screenshots'))).toEqual([
      expect.stringMatching(/^scr_\d+_[0-9a-z]{4}\.png$/),
    ]);

    const file = join(folder, 'file');
    writeFileSync(file, '');
    const elsewhere = await screenshotTool.run({ bounds, outputDir: file, ocr: true });
    expect(elsewhere).toMatchObject({ attachmentDir: 'fallback', ocr: { success: false } });
    expect(existsSync(String(elsewhere['tempPath']))).toBe(true);
    expect(elsewhere.hint).not.toContain('OCR');
    expect(readFileSync(String(elsewhere['tempPath']))).toEqual(readFileSync(String(kept['tempPath'])));
  });

  it('fails in words where there is nothing to see', async () => {
    expect(await screenshotTool.run({ bounds: { x: 9000, y: 0, width: 5, height: 5 } })).toMatchObject({
      summary: '执行失败：截图失败: 这个区域不在任何屏幕上',
    });
    vi.spyOn(desktopCapturer, 'getSources').mockResolvedValue([]);
    expect((await screenshotTool.run({})).summary).toBe('执行失败：截图失败: 未找到屏幕源');
  });
});

describe('a scroll capture', () => {
  const region = { x: 100, y: 100, width: 400, height: 301 };
  const wheel = () => readDesktop().events.flatMap(event => (event.type === 'wheel' ? event.amount : []));

  it('takes one picture after the other while it scrolls', async () => {
    readTexts('A', 'B', 'B');
    const progress = vi.fn();
    const result = await scrollTool.run({ region, scroll_amount: 2, hwnd: 'none' }, { progress });
    expect(result).toMatchObject({
      ...{ success: true, count: 3, direction: 'down', unchangedScreens: 1 },
      screenPhysicalSize: { width: 2400, height: 1000 },
      hint: expect.stringMatching(/^【已拍 3 屏，但其中 1 屏与前一张相同】/),
    });
    expect(result['screens']).toMatchObject([
      { index: 1, ocr: { text: 'A' }, bounds: region, tempPath: expect.any(String), mime: 'image/png' },
      { index: 2, ocr: { text: 'B' } },
      { index: 3, ocr: { text: 'B' } },
    ]);
    expect(result['images']).toHaveLength(3);
    expect(progress).toHaveBeenLastCalledWith({
      ...{ tool: 'workspace_scroll_capture', phase: 'progress', step: 3, total: 3 },
    });
    expect(readDesktop().events[0]).toEqual({ type: 'move', x: 300, y: 251 });
    expect(wheel()).toEqual([-120, -120, -120, -120]);
  });

  it('follows a window, and leaves out what it could not see', async () => {
    readTexts('', '');
    const [chat] = readDesktop().windows as [DesktopWindow];
    const ball = { ...chat, hwnd: 8, pid: 8, title: 'Ball', rect: { x: 100, y: 100, width: 90, height: 90 } };
    changeDesktop(desktop => void Object.assign(desktop, { windows: [ball, chat], foreground: 7 }));
    const { getSources } = desktopCapturer;
    let asked = 0;
    vi.spyOn(desktopCapturer, 'getSources').mockImplementation(async options =>
      asked++ < 6 ? [] : getSources(options),
    );
    const result = await scrollTool.run({
      windowTitle: 'chat',
      direction: 'up',
      scroll_amount: 15,
      count: 2.6,
    });
    expect(result).toMatchObject({
      count: 2,
      unchangedScreens: 1,
      screenPhysicalSize: { width: 0, height: 0 },
      hint: expect.stringMatching(
        /^【窗口被挡住】.*「Ball」.*【已拍 2 屏，但其中 1 屏与前一张相同】.*要滚的是另一栏/,
      ),
    });
    expect(result['screens']).toMatchObject([{ index: 2, tempPath: null }, { index: 3 }]);
    expect(wheel()).toEqual(Array(20).fill(120));
  });

  it.each([
    [{}, '滚动连拍必须给 region'],
    [{ region: { ...region, width: 0 } }, '滚动连拍必须给 region'],
    [{ windowTitle: 'none' }, '传了窗口但没找到它（WINDOW_NOT_FOUND）'],
    [{ region: { ...region, x: 9000 } }, '滚动连拍未拍到任何截图'],
  ])('of %o fails', async (params, message) => {
    expect((await scrollTool.run({ ...params, count: 1 })).summary).toContain(message);
    expect(wheel()).toEqual([]);
  });
});
