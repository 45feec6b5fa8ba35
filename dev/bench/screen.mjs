// How long it takes to find an anchor and to measure elements in a picture of the whole screen.
import { createRequire } from 'node:module';
import sharp from 'sharp';
import { timeBest } from '../time-work.mjs';

const require = createRequire(import.meta.url);
const WIDTH = 1920;
const HEIGHT = 1080;
const RUNS = 20;

const rect = (x, y, width, height, fill, stroke = fill) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}" stroke="${stroke}"/>`;
const text = (x, y, words, fill) => `<text x="${x}" y="${y}" fill="${fill}">${words}</text>`;
const rows = (count, draw) => Array.from({ length: count }, (_, row) => draw(row)).join('');

/** What people have on their screens, and what is looked for there. */
const SCREENS = {
  'a chat': {
    shapes:
      rect(0, 0, 60, HEIGHT, '#2e2e2e') +
      rect(60, 0, 320, HEIGHT, '#f0f0f0') +
      rows(16, row => rect(72, 12 + 64 * row, 40, 40, `hsl(${row * 40} 50% 50%)`)) +
      rows(
        16,
        row =>
          text(124, 30 + 64 * row, `联系人 ${row}`, '#111') +
          text(124, 50 + 64 * row, 'last message', '#888'),
      ) +
      rows(14, row => rect(row % 2 ? 1500 : 420, 20 + 60 * row, 380, 40, row % 2 ? '#95ec69' : '#eee')) +
      rows(14, row =>
        text(row % 2 ? 1512 : 432, 45 + 60 * row, `Some words that somebody wrote, 第 ${row} 行`, '#111'),
      ),
    anchor: [110, 455, 60, 30],
  },
  'code on black': {
    shapes:
      rect(0, 0, WIDTH, HEIGHT, '#1e1e1e') +
      rows(60, row =>
        text(
          20 + 30 * (row % 4),
          16 + 18 * row,
          `const value${row} = compute(first, ${row * 7}); // 这一行的说明 ${row}`,
          '#d4d4d4',
        ),
      ),
    anchor: [140, 540, 60, 30],
  },
  'a form, for an empty box with a caret': {
    shapes:
      rect(0, 0, WIDTH, HEIGHT, '#f8f8f8') +
      rows(
        10,
        row =>
          text(200, 50 + 95 * row, `字段 ${row}`, '#111') +
          rect(200.5, 60.5 + 95 * row, 600, 34, '#fff', '#ccc'),
      ) +
      rect(208, 544, 1, 17, '#000'),
    anchor: [203, 538, 300, 30],
  },
};

const draw = shapes => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}" font-family="Noto Sans CJK SC" font-size="14">${rect(0, 0, WIDTH, HEIGHT, '#fff')}${shapes}</svg>`;
  return sharp(Buffer.from(svg)).removeAlpha();
};

/** The least of many runs: what other programs take of the machine is not what is measured. */
async function leastMs(action) {
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now();
    await action();
    times.push(performance.now() - start);
  }
  return Math.min(...times);
}

/** What Electron hands over of a 4K screen. */
async function draw4K() {
  const [width, height] = [2 * WIDTH, 2 * HEIGHT];
  const { shapes } = SCREENS['a chat'];
  const bitmap = await draw(shapes).resize(width, height).ensureAlpha().raw().toBuffer();
  return { getSize: () => ({ width, height }), toBitmap: () => Buffer.from(bitmap) };
}

async function measure4K(measureElementsAside) {
  const { encoded, rgbOf } = require('../../dist/app/modules/main/gui/display-picture.js');
  const picture = await draw4K();
  const { width, height } = picture.getSize();
  const works = {
    'a 4K screen made into a PNG': () => encoded(picture),
    'a 4K screen made smaller for the model': () => encoded(picture, WIDTH),
    'a 4K screen measured': async () => measureElementsAside(await rgbOf(picture), width, height, {}),
  };
  const result = [];
  for (const [name, work] of Object.entries(works)) {
    const { time, pause } = await timeBest(5, work);
    result.push(
      { name, value: time, unit: 'ms' },
      { name: `${name}: longest pause`, value: pause, unit: 'ms', limit: 50 },
    );
  }
  return result;
}

export async function measure() {
  require('../../dist/standin/register.js');
  const {
    matchTemplateAside,
    measureElementsAside,
  } = require('../../dist/app/modules/main/gui/pixel-work.js');
  const result = [];
  for (const [name, { shapes, anchor }] of Object.entries(SCREENS)) {
    const [left, top, width, height] = anchor;
    const screen = await draw(shapes).raw().toBuffer();
    const image = await draw(shapes).extract({ left, top, width, height }).raw().toBuffer();
    const find = () => matchTemplateAside(image, width, height, screen, WIDTH, HEIGHT);
    const { x, y } = await find();
    if (x !== left || y !== top) throw new Error(`Found at ${x}, ${y} in ${name}`);
    const isPlain = name.includes('empty');
    result.push({
      name: `${name}: anchor found`,
      value: await leastMs(find),
      unit: 'ms',
      limit: isPlain ? 80 : 20,
    });
    const measureAlong = axis => leastMs(() => measureElementsAside(screen, WIDTH, HEIGHT, { axis }));
    result.push(
      { name: `${name}: elements measured`, value: await measureAlong('vertical'), unit: 'ms', limit: 10 },
      // Half of it goes into turning the picture.
      { name: `${name}: elements beside each other`, value: await measureAlong('horizontal'), unit: 'ms' },
    );
  }
  return [...result, ...(await measure4K(measureElementsAside))];
}
