import { describe, expect, it } from 'vitest';
import { buildHint, fuse, iou } from '../../../../app/modules/main/gui/gui-fuse';

const control = (name: string, cx: number, cy: number) => ({ name, controlType: 'Button', cx, cy });
const box = (x0: number, y0: number, w: number, h: number) => ({ x0, y0, w, h });
const word = (text: string, x: number, y: number, w = 10, h = 10) => ({ text, x, y, w, h });

describe('fuse', () => {
  it('lists controls, boxes with the words in them, and words of their own, all on the screen', () => {
    const { elements, stats, confidence, degraded } = fuse({
      uia: [control('确定', 300.5, 40), control('nowhere', 0, 0), control('off the screen', -5, 40), null],
      measure: [box(10, 20, 100, 30), box(20, 25, 30, 20), box(0, 0, 0, 9)],
      ocr: [word(' 新建 ', 25, 30), word('打开', 26, 30), word('保存', 27, 30), word(' ', 1, 1)],
      map: { scale: 2, offsetX: 100, offsetY: -10 },
      displays: [{ x: 0, y: 0, width: 800, height: 600 }],
    });
    expect(elements.map(({ id, label, cx, cy, source }) => [id, label, cx, cy, source])).toEqual([
      [1, '确定', 301, 40, 'uia'],
      // The smaller box gets the first word, the one around it the next, and the last stands for itself.
      [2, '打开', 220, 60, 'measure+ocr'],
      [3, '新建', 170, 60, 'measure+ocr'],
      [4, '保存', 164, 60, 'ocr'],
    ]);
    expect(elements.map(({ clickable }) => clickable)).toEqual([true, true, true, false]);
    expect(elements[0]!.rect).toEqual({ x: 301, y: 40, width: 1, height: 1 });
    expect(elements[1]!.rect).toEqual({ x: 120, y: 30, width: 200, height: 60 });
    expect(stats).toEqual({
      uia: 4,
      measure: 3,
      ocr: 4,
      fused: 4,
      iouDropped: 0,
      ocrAttached: 2,
      ocrOrphans: 1,
    });
    expect({ confidence, degraded }).toEqual({ confidence: 'high', degraded: [] });
  });

  it('makes each word of a menu bar an element of its own, also on a display left of the primary one', () => {
    const { elements } = fuse({
      uia: [control('Close', -10, 5)],
      measure: [box(0, 20, 300, 20), box(0, 50, 300, 20)],
      ocr: [word('File', 10, 25), word('Edit', 50, 26), word('Search', 90, 25, 40), word('Line 1', 10, 55)],
      map: { offsetX: -800, offsetY: 0 },
      displays: [{ x: -800, y: 0, width: 800, height: 600 }],
    });
    expect(elements.map(({ label, cx, cy, clickable }) => [label, cx, cy, clickable])).toEqual([
      ['Close', -10, 5, true],
      ['Line 1', -650, 60, true],
      ['File', -785, 30, true],
      ['Edit', -745, 31, true],
      ['Search', -690, 30, true],
    ]);
  });

  it('clicks a box with several rows at the word that it is named after', () => {
    const { elements } = fuse({
      measure: [box(0, 0, 200, 60), box(0, 100, 200, 60)],
      ocr: [word('第一行', 10, 8), word('第二行', 10, 40), word('单独', 10, 108)],
    });
    const rect = { x: 0, y: 0, width: 200, height: 60 };
    expect(elements.slice(0, 2)).toMatchObject([
      { label: '第一行', cx: 15, cy: 13, rect },
      { label: '单独', cx: 100, cy: 130 },
    ]);
  });

  it('drops only a tiny box on the centre of a control', () => {
    const at = (measure: object) =>
      fuse({ uia: [control('x', 52, 52)], measure: [measure] }).stats.iouDropped;
    expect(at(box(50, 50, 3, 3))).toBe(1);
    expect(at({ x: 50, y: 50, x0: 50, y0: 50, x1: 53, y1: 53 })).toBe(1);
    expect(at(box(51, 50, 2, 5))).toBe(0);
    expect(at(box(49, 50, 3, 3))).toBe(0);
  });

  it('says which source is missing and how many elements have no name', () => {
    const { degraded, confidence } = fuse({
      uia: 'none',
      measure: Array.from({ length: 3 }, (_, i) => box(1, 20 * i, 9, 9)),
      ocr: [word('a', 3, 3)],
      map: { scale: -1 },
    });
    expect(confidence).toBe('medium');
    expect(degraded.map(note => note.slice(0, 12))).toEqual(['UIA 未命中（未传 w', '只有 33% 的元素有名']);
    expect(fuse({ ocrProblem: '没有引擎' }).degraded[2]).toMatch(/^OCR 不可用（没有引擎）/);
    const nothing = fuse({});
    expect(nothing).toMatchObject({ elements: [], confidence: 'low' });
    expect(nothing.degraded).toHaveLength(3);
    expect(buildHint(nothing)).toMatch(/^【融合失败】/);
  });
});

it('measures the overlap of rectangles', () => {
  const square = { x: 0, y: 0, width: 10, height: 10 };
  expect(iou(square, { ...square, x: 5 })).toBeCloseTo(1 / 3);
  expect(iou(square, { ...square, x: 10 })).toBe(0);
  expect(iou(square, { ...square, width: 0 })).toBe(0);
  expect(iou(square, null)).toBe(0);
});

it('tells the model what it got', () => {
  const elements = [{ label: '确定' }, { label: '', clickable: false }];
  const end =
    '点第 N 个用 workspace_click({element_id: N})，**不用算坐标也不用截图确认**。请**先看 clickable=true 的**；clickable=false 的是读到的文字，可能是列表里的一项（可以点），也可能只是说明。';
  expect(buildHint({ elements, confidence: 'high' })).toBe(
    `【已融合】共 2 个元素（1 个有名字，1 个真的可点），来源：UIA 0 / measure 0 / OCR 0。置信度 high。${end}`,
  );
  const stats = { uia: 1, measure: 2, ocr: 3, fused: 2, iouDropped: 4, ocrAttached: 5, ocrOrphans: 0 };
  expect(buildHint({ elements, stats, confidence: 'low', degraded: ['一', '二'] })).toBe(
    `【已融合】共 2 个元素（1 个有名字，1 个真的可点），来源：UIA 1 / measure 2 / OCR 3（IoU 去重 4）（OCR 贴上名字 5）。置信度 low。\n⚠️ **本次降级**：\n  - 一\n  - 二\n${end}`,
  );
});
