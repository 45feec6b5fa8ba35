// Linux only: there the desktop is simulated.
import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { desktopCapturer } from 'electron';
import { beforeEach, expect, it, vi } from 'vitest';
import * as listing from '../../../../app/modules/main/gui/described-controls';
import { clear, get, store } from '../../../../app/modules/main/gui/element-cache';
import * as bridge from '../../../../app/modules/main/processes/py_bridge';
import observeTool from '../../../../app/modules/main/tools/gui_observe';
import {
  type Control,
  changeDesktop,
  type DesktopWindow,
  type Rect,
  setDesktop,
} from '../../../../standin/desktop/state';
import { passShortWaits } from '../../../quick-waits';

const window = (hwnd: number, title: string, rect: Rect, controls: Control[] = []): DesktopWindow => ({
  ...{ hwnd, title, className: '', pid: hwnd, process: 'program', rect, controls },
});

/** Entries one below the other, which only a picture shows. */
const listAt = (left: number) =>
  [60, 110, 160].map((top, index) =>
    window(20 + index, '', { x: left + 40, y: top, width: 200, height: 30 }),
  );

const BUTTON = { controlType: 'Button', name: 'Save', rect: { x: 230, y: 180, width: 80, height: 30 } };
const FAR_BUTTON = { ...BUTTON, name: 'Help', rect: { x: 500, y: 300, width: 80, height: 30 } };
const LIST = { x: 20, y: 45, width: 300, height: 170 };
const editor = { windowTitle: 'Editor', bounds: LIST };

/** The engine finds these words in each picture. */
const read = (...words: [text: string, x: number, y: number][]) =>
  vi.spyOn(bridge, 'send').mockImplementation(async () => ({
    text: words.map(([text]) => text).join('\n'),
    words: words.map(([text, x, y]) => ({ text, x, y, w: 20, h: 10 })),
  }));

const show = (left = 0) =>
  setDesktop({
    monitors: [
      { id: 1, name: 'A', bounds: { x: 0, y: 0, width: 800, height: 600 }, scaleFactor: 1.25 },
      { id: 2, name: 'B', bounds: { x: 800, y: 0, width: 800, height: 600 }, scaleFactor: 2 },
    ],
    windows: [
      ...listAt(left),
      window(7, 'Editor', { x: 400, y: 0, width: 390, height: 590 }, [BUTTON, FAR_BUTTON]),
      window(8, 'List', { x: left, y: 0, width: 390, height: 590 }),
    ],
    foreground: 8,
  });

beforeEach(() => {
  vi.restoreAllMocks();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // A busy machine takes long for a picture of the screen.
  passShortWaits();
  clear();
  show();
});

it('numbers what the system lists, what a picture shows and what is written there', async () => {
  read(['Anna', 50, 25], ['12:30', 280, 160]);
  const result = await observeTool.run(editor);
  expect(result).toMatchObject({
    ...{ success: true, count: 5, totalCount: 5, truncated: false, confidence: 'high', degraded: [] },
    ...{ region: LIST, image_size: { width: 300, height: 170 }, window: { hwnd: '7' }, clickable: 5 },
    stats: { uia: 1, measure: 3, ocr: 2, fused: 5 },
    hint: expect.stringMatching(
      /^【已融合】共 5 个元素.* 窗口位置 \(400,0\)，大小 390×590。.*\{hwnd:"7"\}）/s,
    ),
  });
  expect(result).not.toHaveProperty('partial_errors');
  expect(result['elements']).toMatchObject([
    {
      element_id: 1,
      label: 'Save',
      cx: 270,
      cy: 195,
      source: 'uia',
      rect: null,
      rectNote: expect.any(String),
    },
    { element_id: 2, label: 'Anna', source: 'measure+ocr', clickable: true },
    { element_id: 3, label: '', source: 'measure' },
    { element_id: 4, label: '', source: 'measure' },
    { element_id: 5, label: '12:30', cx: 310, cy: 210, source: 'ocr', clickable: false },
  ]);
  // A click in the middle of the entry.
  const found = get(2);
  expect(
    found.ok && [found.item.name, Math.abs(found.item.cx - 140) < 5, Math.abs(found.item.cy - 75) < 5],
  ).toEqual([...['Anna', true, true]]);
  expect(readdirSync(tmpdir()).filter(name => name.startsWith('vqr-observe-'))).toEqual([]);
});

it.each([{}, { areNameless: true, areReversed: true }])(
  'looks at the display on which the region lies, with %o',
  async screenSources => {
    show(800);
    changeDesktop(desktop => Object.assign(desktop, { screenSources }));
    const { elements } = await observeTool.run({ bounds: { ...LIST, x: 820 }, skipOcr: true });
    const centres = (elements as { cx: number; cy: number }[]).map(({ cx, cy }) => [cx, cy]);
    expect(centres).toEqual([75, 125, 175].map(y => [expect.closeTo(940, -1), expect.closeTo(y, -1)]));
  },
);

it('gives as many elements as were asked for', async () => {
  read(
    ...Array.from({ length: 50 }, (_, index): [string, number, number] => [`${index}`, 10, 10 + index * 11]),
  );
  const countFor = async (maxElements?: number) => {
    const { count, truncated } = await observeTool.run({ maxElements, skipMeasure: true });
    return [count, truncated];
  };
  expect(await countFor()).toEqual([40, true]);
  expect(await countFor(-1)).toEqual([40, true]);
  expect(await countFor(2.7)).toEqual([2, true]);
  expect(await countFor(0.5)).toEqual([0, true]);
  expect(await countFor(60)).toEqual([50, false]);
});

it('goes by the list of the system when there is no picture', async () => {
  vi.spyOn(desktopCapturer, 'getSources').mockResolvedValue([]);
  expect(await observeTool.run(editor)).toMatchObject({
    ...{ success: true, count: 1, confidence: 'medium', clickable: 1 },
    elements: [{ id: 1, label: 'Save', cx: 270, cy: 195 }],
    partial_errors: ['screenshot:未找到屏幕源'],
    hint: expect.stringMatching(/^【仅 UIA】截图失败.*共 1 个标准控件/),
  });
  expect(get(1)).toMatchObject({ ok: true, item: { name: 'Save' } });
  expect(await observeTool.run({ bounds: LIST })).toMatchObject({
    success: false,
    error: { code: 'NO_IMAGE', message: '截图失败且无 UIA 结果', retryable: true },
  });
});

it('waits for no source for ever, and keeps the numbers when nothing is found', async () => {
  store([{ name: 'before', cx: 1, cy: 1 }]);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const list = vi.spyOn(listing, 'describeControls').mockReturnValue(new Promise(() => {}));
  const observation = observeTool.run({ ...editor, skipOcr: true, skipMeasure: true });
  await vi.waitFor(() => expect(list).toHaveBeenCalled());
  vi.advanceTimersByTime(8000);
  expect(await observation).toMatchObject({
    ...{ success: true, count: 0, clickable: 0, confidence: 'low', partial_errors: ['uia:timeout(8000ms)'] },
  });
  vi.useRealTimers();
  expect(get(1)).toMatchObject({ ok: true, item: { name: 'before' } });
});
