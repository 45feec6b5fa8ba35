import { expect, it } from 'vitest';
import type { Picture } from '../../../../app/modules/main/gui/pixels';
import { arbitrateByProximity, matchTemplate } from '../../../../app/modules/main/gui/rpa_template_match';
import { cut, draw, rect, THEMES, type Theme, text } from './pictures';
import { plainScan } from './plain-scan';

const match = (anchor: Picture, search: Picture) =>
  matchTemplate(anchor.raw, anchor.width, anchor.height, search.raw, search.width, search.height);

const tick = (x: number, y: number, color: string) =>
  `<path d="M${x + 4} ${y + 10} l5 5 l8 -10" fill="none" stroke="${color}" stroke-width="2.5"/>`;

/** A small window: a bar of equal buttons, a list, an input box with a caret, and blank space. */
function drawWindow(theme: Theme, scale = 1) {
  const { page, bar, line, text: ink, accent } = THEMES[theme];
  const buttons = [10, 40, 70].map(x => rect(x, 5, 22, 22, accent, 'rx="3"') + tick(x, 5, page));
  const rows = ['新建 folder', '设置 settings', '退出 quit'].map((words, row) =>
    text(12, 60 + 24 * row, words, ink),
  );
  const input = rect(120.5, 50.5, 90, 24, page, `stroke="${line}"`) + rect(126, 55, 1, 15, ink);
  const shapes = [rect(0, 0, 240, 140, page), rect(0, 0, 240, 32, bar), ...buttons, ...rows, input];
  return draw(240, 140, shapes.join(''), scale);
}

it.each(
  (['light', 'dark'] as const).flatMap(theme => [1, 1.25, 1.5, 2].map(scale => [theme, scale] as const)),
)('finds each thing of a %s window at scale %d where it is drawn', async (theme, scale) => {
  const window = await drawWindow(theme, scale);
  for (const [x, y, width, height] of [
    [8, 44, 70, 20],
    [8, 68, 90, 20],
    [116, 46, 40, 30],
  ].map(place => place.map(value => Math.round(value * scale)))) {
    const found = match(cut(window, x!, y!, width!, height!), window);
    expect(found).toMatchObject({ x, y, score: 1 });
  }
});

it('answers what a plain scan answers, candidates and all', async () => {
  const light = await drawWindow('light');
  const dark = await drawWindow('dark');
  // Its best place for a caret comes last, after very many blank ones.
  const blank = await draw(
    260,
    130,
    rect(0, 0, 260, 130, '#f8f8f8') + rect(40, 20, 150, 80, '#fff') + rect(30, 113, 1, 14, '#111'),
  );
  const anchors = {
    button: cut(light, 38, 3, 26, 26),
    'button without its bar': cut(light, 40, 5, 22, 22),
    'row of text': cut(light, 8, 46, 60, 18),
    'input box with a caret': cut(light, 122, 52, 24, 20),
    'plain area': cut(light, 100, 90, 50, 30),
    'corner of two colours': cut(light, 200, 20, 30, 30),
    'dark text': cut(dark, 8, 70, 40, 18),
    'whole picture': light,
  };
  for (const [name, anchor] of Object.entries(anchors)) {
    for (const search of [light, dark, blank]) {
      const isLarger = anchor.width > search.width || anchor.height > search.height;
      const expected = isLarger ? NOTHING : plainScan(anchor, search);
      expect(match(anchor, search), name).toEqual(expected);
    }
  }

  // All of its probes lie on its border, which resembles the page.
  const framed = rect(130.5, 90.5, 99, 39, '#fff', 'stroke="#333"');
  const button = cut(await draw(240, 140, rect(0, 0, 240, 140, '#06c') + framed), 120, 80, 120, 60);
  const night = await draw(240, 140, rect(0, 0, 240, 140, '#1e1e1e') + framed);
  expect(match(button, night)).toEqual(plainScan(button, night));
});

it('finds nothing where an icon and its background would be one colour', async () => {
  const icon = await draw(32, 32, rect(0, 0, 32, 32, '#0067c0') + rect(7, 7, 18, 18, '#fff', 'rx="6"'));
  const words = text(20, 60, 'A white page with some words 文字', '#222');
  const page = rect(0, 0, 300, 120, '#fff') + words;
  expect(match(icon, await draw(300, 120, page)).score).toBe(0);
  expect(
    match(
      icon,
      await draw(
        300,
        120,
        `${page}${rect(200, 80, 32, 32, '#777')}${rect(207, 87, 18, 18, '#fff', 'rx="6"')}`,
      ),
    ),
  ).toMatchObject({ x: 200, y: 80 });

  // The words on a white tab still tell it from a bar that has turned white.
  const tab = rect(4, 4, 72, 24, '#fff') + text(12, 21, '设置 Tab', '#111');
  const selected = await draw(80, 32, rect(0, 0, 80, 32, '#0067c0') + tab);
  const inactive = await draw(300, 120, `${page}<g transform="translate(150 70)">${tab}</g>`);
  expect(match(selected, inactive)).toMatchObject({ x: 150, y: 70, score: 1 });
});

it('finds no framed button where it is gone, in the corner of a window or the end of an input box', async () => {
  const frame = (x: number, y: number, width: number, height: number) =>
    rect(x + 0.5, y + 0.5, width - 1, height - 1, '#fff', 'stroke="#999"');
  const label = (words: string) => text(150, 47, words, '#111');
  const window = frame(0, 0, 240, 140) + frame(10, 30, 110, 26);
  const before = await draw(240, 140, window + frame(140, 30, 60, 26) + label('确定'));
  const button = cut(before, 140, 30, 60, 26);
  expect(match(button, before)).toMatchObject({ x: 140, y: 30, score: 1 });
  expect(match(button, await draw(240, 140, window)).score).toBe(0);
  const renamed = await draw(240, 140, window + frame(140, 30, 60, 26) + label('完成'));
  expect(match(button, renamed)).toMatchObject({ x: 140, y: 30 });
});

const NOTHING = { x: 0, y: 0, score: 0, candidates: [], fg: 0 };

it('refuses an anchor that is missing, cut short or larger than the picture', () => {
  const pixels = Buffer.alloc(300);
  expect(matchTemplate(null, 10, 10, pixels, 10, 10)).toEqual(NOTHING);
  expect(matchTemplate(pixels, 0, 10, pixels, 10, 10)).toEqual(NOTHING);
  expect(matchTemplate(pixels, 10, 11, pixels, 10, 10)).toEqual(NOTHING);
  expect(matchTemplate(pixels, 10, 5, pixels, 5, 20)).toEqual(NOTHING);
});

it('takes the nearest of nearly equal places', async () => {
  const window = await drawWindow('light');
  const { candidates, score } = match(cut(window, 38, 3, 26, 26), window);
  const nearest = (x?: number | null, y?: number, band?: number) =>
    arbitrateByProximity(candidates, score, x, y, band);
  expect([nearest(0, 0), nearest(45, 5), nearest(300, 300)].map(place => place?.x)).toEqual([8, 38, 68]);
  expect([
    nearest(null, 0),
    nearest(0, NaN),
    arbitrateByProximity(candidates.slice(1, 2), score, 0, 0),
  ]).toEqual([null, null, null]);

  const places = [0.86, 0.84, 0.82, 0.86].map((score, x) => ({ x: 10 * x, y: 0, score }));
  expect(arbitrateByProximity(places, 0.86, 11, 0)).toBe(places[1]);
  expect(arbitrateByProximity(places, 0.86, 20, 0)).toBe(places[1]);
  expect(arbitrateByProximity(places, 0.86, 11, 0, 0)).toBe(places[0]);
});
