import { describe, expect, it } from 'vitest';
import type { Picture } from '../../../../app/modules/main/gui/pixels';
import {
  type MeasureOptions,
  measureElements,
  splitSegments,
} from '../../../../app/modules/main/gui/rpa_measure';
import { autoSkipBorders, findBgColor } from '../../../../app/modules/main/gui/rpa_measure-core';
import { draw, rect, THEMES, type Theme, text } from './pictures';

const measure = ({ raw, width, height }: Picture, options?: MeasureOptions) =>
  measureElements(raw, width, height, options);

/** Sharp shapes only, so that every pixel is known. */
const drawBoxes = (width: number, height: number, boxes: number[][], more = '') =>
  draw(
    width,
    height,
    `<g shape-rendering="crispEdges">${rect(0, 0, width, height, '#fff')}${boxes.map(([x, y, w, h]) => rect(x!, y!, w!, h!, '#333')).join('')}${more}</g>`,
  );

const SCREENS = (['light', 'dark'] as const).flatMap(theme =>
  [1, 1.25, 1.5, 2].map(scale => [theme, scale] as const),
);

describe.each(SCREENS)('on a %s screen at scale %d', (theme, scale) => {
  const { page, text: ink, accent } = THEMES[theme as Theme];
  const places = [0, 1, 2, 3, 4].map(index => 20 + 50 * index);
  const drawItems = (item: (at: number) => string) =>
    draw(300, 300, rect(0, 0, 300, 300, page) + places.map(item).join(''), scale);

  it('measures the items of a list, each with its icon, title and subtitle', async () => {
    const list = await drawItems(
      y =>
        rect(20, y, 30, 30, accent) + text(60, y + 12, 'Title 标题', ink) + text(60, y + 28, 'Subtitle', ink),
    );
    const { reliable, boxes } = measure(list);
    expect(reliable).toBe(true);
    expect(boxes).toHaveLength(5);
    boxes.forEach(({ x0, y0, h }, index) => {
      expect(Math.abs(x0 - 20 * scale)).toBeLessThanOrEqual(1);
      expect(Math.abs(y0 - places[index]! * scale)).toBeLessThanOrEqual(1);
      expect(Math.abs(h - 30 * scale)).toBeLessThanOrEqual(2);
    });
  });

  it('measures the buttons of a bar from left to right', async () => {
    const bar = await drawItems(x => rect(x, 100, 30, 24, accent));
    const { boxes } = measure(bar, { axis: 'horizontal' });
    expect(boxes.map(({ cx }) => Math.round(cx / scale))).toEqual(places.map(x => x + 15));
    expect(boxes.every(({ cy }) => Math.abs(cy - 112 * scale) <= 1)).toBe(true);
  });
});

describe('measureElements', () => {
  it('measures to the pixel, inside the region and up to the number asked for', async () => {
    const picture = await drawBoxes(200, 200, [
      [20, 20, 50, 10],
      [30, 60, 5, 10],
      [30, 100, 6, 8],
      [30, 140, 6, 7],
      [40, 170, 61, 11],
    ]);
    const first = { x0: 20, y0: 20, x1: 69, y1: 29, w: 50, h: 10, cx: 45, cy: 25 };
    const second = { x0: 30, y0: 100, x1: 35, y1: 107, w: 6, h: 8, cx: 33, cy: 104 };
    const third = { x0: 40, y0: 170, x1: 100, y1: 180, w: 61, h: 11, cx: 70, cy: 175 };
    expect(measure(picture)).toEqual({
      bg: [255, 255, 255],
      bgRatio: expect.closeTo(0.96, 1),
      reliable: true,
      count: 3,
      boxes: [first, second, third],
    });
    expect(measure(picture, { y0: 60, x1: 80 }).boxes).toEqual([second, { ...third, x1: 74, w: 35, cx: 57 }]);
    expect(measure(picture, { maxCount: 2.9 }).boxes).toEqual([first, second]);
    expect(measure(picture, { maxCount: 0 })).toMatchObject({ reliable: true, count: 0, boxes: [] });
    expect(measure(picture, { bgColor: [250, 250, 250] })).toMatchObject({ bg: [250, 250, 250], bgRatio: 1 });
    expect(measure(picture, { bgColor: [0, 0, 0, 0] }).bg).toEqual([255, 255, 255]);
  });

  it('looks past the borders of a window', async () => {
    const rows = [30, 60, 90].map(y => [40, y, 50, 12]);
    const bordered = await drawBoxes(300, 130, [...rows, [0, 0, 13, 130]]);
    const { boxes, skippedBorders } = measure(bordered);
    expect(boxes.map(({ x0, y0 }) => [x0, y0])).toEqual([
      [40, 30],
      [40, 60],
      [40, 90],
    ]);
    expect(skippedBorders).toEqual({ left: 7, top: 0, right: 0, bottom: 0 });
    const { diagnosis } = measure(bordered, { autoSkipBorder: false });
    expect(diagnosis!.problem).toBe('找到 1 个高 118px 的元素（占区域高 91%）—— 把整个区域当成一个元素了');
    expect(diagnosis!.actions).toHaveLength(4);
  });

  it('refuses what would give wrong places, and says why', async () => {
    const noise = {
      raw: Buffer.from(Array.from({ length: 30_000 }, (_, i) => (i * 7919) % 251)),
      width: 100,
      height: 100,
    };
    expect(measure(noise)).toMatchObject({
      reliable: false,
      boxes: [],
      diagnosis: { problem: expect.stringMatching(/^背景色只占 \d+%（低于 15% 门槛）/) },
    });
    const uneven = (height: number) =>
      drawBoxes(100, 300, [
        [20, 20, 40, 10],
        [20, 60, 40, 10],
        [20, 100, 40, height],
      ]).then(measure);
    expect(await uneven(50)).toMatchObject({ reliable: true, count: 3 });
    expect((await uneven(51)).diagnosis!.problem).toBe(
      '3 个元素里有一个高 51px（是其他元素中位高度 10px 的 5.1 倍）—— 它吞掉了好几个元素',
    );
    const blank = measure(await drawBoxes(100, 80, []), { x0: 10, x1: 59 });
    expect(blank).toMatchObject({ reliable: true, count: 0, skippedBorders: null });
    expect(blank.diagnosis!.actions[1]).toContain('当前区域 50x80 ');
    expect(measureElements(null, 10, 10)).toMatchObject({
      reliable: false,
      bg: [0, 0, 0],
      diagnosis: { likelyCause: '调用参数错误' },
    });
  });
});

it('joins rows that belong together', () => {
  const profile = (...runs: number[]) =>
    runs.flatMap((length, index) => Array(length).fill(index % 2 ? 0 : 4)).map((n, y) => ({ y, n }));
  const heights = (...runs: number[]) => splitSegments(profile(...runs)).map(({ h }) => h);
  // Seven empty rows are a gap within an element 20 rows high, eight are one between two elements.
  expect(heights(20, 7, 20, 8, 20)).toEqual([47, 20]);
  expect(heights(8, 5, 7)).toEqual([8]);
  // The median of four is the upper of both middle ones.
  expect(heights(10, 20, 10, 7, 20, 20, 20)).toEqual([10, 37, 20]);
});

it('finds the colour that most pixels share', async () => {
  const halves = await drawBoxes(32, 22, [[0, 0, 16, 22]]);
  // Of equals the first one counts.
  expect(findBgColor(halves.raw, 32, 22)).toEqual({ bg: [51, 51, 51], ratio: 0.5 });
  expect(findBgColor(halves.raw, 32, 22, { x0: 31 })).toEqual({ bg: [0, 0, 0], ratio: 0 });
});

it('takes a column for a border from 80 % on', async () => {
  const skippedWith = async (length: number) => {
    const { raw } = await drawBoxes(60, 112, [[6, 6, 1, length]]);
    return autoSkipBorders(raw, 60, 112, [255, 255, 255]).skipped.left;
  };
  expect([await skippedWith(79), await skippedWith(80)]).toEqual([0, 1]);
});
