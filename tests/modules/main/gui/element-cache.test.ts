import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { clear, get, snapshot, store, TTL_MS } from '../../../../app/modules/main/gui/element-cache';
import * as screenMap from '../../../../app/modules/main/gui/screen-map';

beforeEach(() => {
  vi.useFakeTimers();
  // One stands left of the primary one.
  vi.spyOn(screenMap, 'displayPlaces').mockReturnValue([
    { x: 0, y: 0, width: 1920, height: 1080 },
    { x: -800, y: 0, width: 800, height: 600 },
  ]);
  clear();
});
afterEach(() => void vi.useRealTimers());

const button = { name: 'OK', controlType: 'ControlType.Button', cx: 50, cy: 60 };

it.each([
  [
    { cx: 5.5, cy: 6 },
    { clickable: true, cx: 5.5, cy: 6, rect: null },
  ],
  [
    { cx: -500, cy: 200 },
    { clickable: true, cx: -500, cy: 200, rect: null },
  ],
  [
    { cx: -500, cy: 700 },
    { clickable: false, cx: 0, cy: 0, rect: null },
  ],
  [
    { cx: 0, cy: 0, rect: { x: -520, y: 190, width: 41, height: 20 } },
    { clickable: true, cx: -499, cy: 200 },
  ],
  [
    { x: 1.5, y: 2, w: 4, h: 6 },
    { clickable: true, cx: 4, cy: 5, rect: { x: 2, y: 2, width: 4, height: 6 } },
  ],
  [
    { x: 1, y: 2, w: 0, h: 6 },
    { clickable: false, rect: null },
  ],
  [
    { rect: { x: 1, y: 2, width: 'abc', height: 6 } },
    { clickable: false, rect: { x: 1, y: 2, width: 0, height: 6 } },
  ],
])('%o is clicked at its centre or the middle of its rectangle', (control, element) => {
  expect(store([control])).toBe(Number(element.clickable));
  expect(snapshot()!.items).toEqual([expect.objectContaining({ id: 1, name: '', ...element })]);
});

it('finds elements by the numbers that the model saw', () => {
  expect(store([null, { ...button, element_id: 2 }, { element_id: 3, name: 'no place' }], 'Editor')).toBe(1);
  expect(get('2')).toMatchObject({ ok: true, item: { name: 'OK', cx: 50, cy: 60 }, ageMs: 0 });
  expect(get(3)).toMatchObject({ ok: false, error: 'NOT_CLICKABLE', item: { id: 3 } });
  for (const id of [1, 'abc']) {
    expect(get(id)).toMatchObject({
      error: 'OUT_OF_RANGE',
      hint: expect.stringMatching(new RegExp(`^编号 ${id} 不存在，当前缓存里编号范围是 2~3。`)),
    });
  }
  expect(store(Array.from({ length: 350 }, () => button))).toBe(300);
  expect(get(301)).toMatchObject({ error: 'OUT_OF_RANGE', hint: expect.stringContaining('1~300') });
});

it('leads no conversation to what another one has observed', () => {
  store([button], 'Editor', undefined, 'a');
  store([{ ...button, name: 'Pay' }], 'Bank', undefined, 'b');
  expect(get(1, 'a')).toMatchObject({ item: { name: 'OK' } });
  expect(get(1, 'b')).toMatchObject({ item: { name: 'Pay' } });
  expect(get(1, 'c')).toMatchObject({ error: 'NO_CACHE' });
});

it('keeps an observation for its time, unless there is a newer one', () => {
  store([button]);
  expect(store([])).toBe(0);
  vi.advanceTimersByTime(TTL_MS);
  expect(get(1).ok).toBe(true);
  vi.advanceTimersByTime(1);
  expect(get(1)).toMatchObject({
    error: 'EXPIRED',
    hint: expect.stringContaining('（30 秒前观察的，有效期 30 秒）'),
  });
  expect(get(1)).toMatchObject({ error: 'NO_CACHE' });
  store([button]);
  store([null, undefined]);
  expect(get(1)).toMatchObject({ error: 'NO_CACHE' });
});
