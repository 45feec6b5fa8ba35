// The overlay ruler's page with a window that only notes what it is asked for.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, it } from 'vitest';
import { startBrowser } from './browser';

const PAGE = pathToFileURL(
  join(import.meta.dirname, '..', '..', 'dist', 'app', 'renderer', 'overlay', 'index.html'),
).href;
const page = await (await startBrowser()).newPage();

/** Runs in the page: notes the calls, and the texts that the ruler writes with their places. */
function standIn(): void {
  const calls: unknown[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      calls.push([name, ...args]);
  const texts: unknown[] = [];
  const { fillText, clearRect } = CanvasRenderingContext2D.prototype;
  Object.assign(CanvasRenderingContext2D.prototype, {
    clearRect(this: CanvasRenderingContext2D, ...args: Parameters<typeof clearRect>) {
      texts.length = 0;
      clearRect.apply(this, args);
    },
    fillText(this: CanvasRenderingContext2D, ...args: Parameters<typeof fillText>) {
      texts.push(args);
      fillText.apply(this, args);
    },
  });
  Object.assign(window, {
    calls,
    texts,
    vqrOverlay: {
      setIgnoreMouse: note('setIgnoreMouse'),
      setPosition: note('setPosition'),
      setBounds: note('setBounds'),
      getScreenInfo: async () => ({ scaleFactor: 1.5 }),
      getBounds: async () => Promise.reject(new Error('none')),
      onBoundsChanged: (listener: unknown) => Object.assign(window, { place: listener }),
    },
  });
}
await page.addInitScript(standIn);

const run = <Result>(script: string) => page.evaluate(script) as Promise<Result>;
const calls = () => run<unknown[]>('calls.splice(0)');
const place = (x: number, y: number, width: number, height: number) =>
  run(`place(${JSON.stringify({ x, y, width, height })})`);

beforeEach(async () => {
  await page.setViewportSize({ width: 600, height: 480 });
  await page.goto(PAGE);
  await place(100, 50, 600, 480);
  await calls();
});

type Text = [text: string, x: number, y: number];
const rulerLabels = async () => {
  const texts = (await run<Text[]>('texts')).filter(([text]) => !text.includes(','));
  const columns = texts.filter(([, x]) => x >= 50);
  return {
    columns: columns.map(([text, x]) => [text, x]),
    rows: texts.slice(columns.length).map(([text]) => text),
  };
};

it('labels what lies beneath with its physical place', async () => {
  expect(await rulerLabels()).toEqual({
    columns: [
      ['300', 100],
      ['450', 200],
      ['600', 300],
      ['750', 400],
      ['900', 500],
    ],
    rows: ['225', '375', '525', '675'],
  });
  const cells = (await run<Text[]>('texts')).filter(([text]) => text.includes(','));
  expect(cells[0]!.slice(0, 3)).toEqual(['242,167', 61, 61]);

  await place(-300, -5, 300, 200);
  const { columns } = await rulerLabels();
  expect(columns.slice(0, 2)).toEqual([
    ['-375', 50],
    ['-300', 100],
  ]);
});

it('takes the mouse at its sides only', async () => {
  for (const [x, y] of [
    [3, 3],
    [300, 10],
    [310, 10],
    [300, 240],
  ] as const)
    await page.mouse.move(x, y);
  expect(await calls()).toEqual([
    ['setIgnoreMouse', false],
    ['setIgnoreMouse', false],
    ['setIgnoreMouse', true],
  ]);
});

it('is resized at its edges and stops at its least size', async () => {
  await page.mouse.move(2, 240);
  await page.mouse.down();
  await page.mouse.move(52, 250);
  await page.mouse.move(402, 240);
  await page.mouse.up();
  await page.mouse.move(300, 240);
  expect((await calls()).filter(call => (call as string[])[0] === 'setBounds')).toEqual([
    ['setBounds', 150, 50, 550, 480],
    ['setBounds', 420, 50, 280, 480],
  ]);
});

it('is moved at its strips, from where it is', async () => {
  for (const [x, expected] of [
    [100, 130],
    [130, 160],
  ] as const) {
    await page.mouse.move(300, 470);
    await page.mouse.down();
    await page.mouse.move(330, 460);
    await page.mouse.up();
    expect((await calls()).at(-1)).toEqual(['setPosition', expected, 40]);
    await place(x + 30, 50, 600, 480);
  }
});
