// When the ball's window takes the mouse, how large it is, and what the pet does.
import { expect, it, test } from 'vitest';
import { startBrowser } from '../browser';
import { openBall } from './ball-page';

const browser = await startBrowser();

it('takes the mouse over what it shows, and else lets clicks through to the desktop', async () => {
  const { page, evaluate, callsOf, followSize, pointAt } = await openBall(browser, { hasClock: true });
  expect(await callsOf('ignore')).toEqual([[true]]);
  // Each row has the place, the point from the bottom right corner, the milliseconds to wait, and
  // then the expected size and whether clicks pass through. The box closes 260 ms after the
  // pointer has left, so 259 leaves it open. Reaching the box in time ends the countdown, as the
  // wait of 1000 shows.
  const steps: [string, [number, number], number, string, boolean][] = [
    ['beside the ball', [75, 75], 0, '80x80', true],
    ['on the ball', [40, 40], 0, '332x136', false],
    ['between ball and box', [40, 72], 259, '332x136', false],
    ['on the box', [200, 100], 1000, '332x136', false],
    ['beside the ball, under the box', [200, 30], 259, '332x136', false],
    ['there for longer', [201, 30], 260, '80x80', true],
    ['on the ball again', [40, 40], 0, '332x136', false],
  ];
  const seen = [];
  for (const [where, point, ms] of steps) {
    await pointAt(...point);
    await page.clock.runFor(ms);
    // The window must follow within each round, as the next point is measured in its new size.
    // Rows are collected in the form of `steps`, so a mismatch is reported together with its
    // place.
    seen.push([where, point, ms, await followSize(), (await callsOf('ignore')).at(-1)![0]]);
  }
  expect(seen).toEqual(steps);

  // A running answer holds the box open, though the pointer rests outside it for far longer than
  // 260 ms.
  await evaluate('window.__ballRunning = true');
  await pointAt(200, 30);
  await page.clock.runFor(1000);
  expect(await followSize()).toBe('332x136');
  await evaluate('window.__ballRunning = false; ballUI.openPanel()');
  expect(await followSize()).toBe('384x576');
  await pointAt(200, 30);
  expect((await callsOf('ignore')).at(-1)).toEqual([false]);
  await page.click('#abClosePanel');
  // The pointer hasn't moved to the ball, so closing the panel must at once give the mouse back to
  // the desktop.
  expect([await followSize(), (await callsOf('ignore')).at(-1)]).toEqual(['80x80', [true]]);
  await page.close();
});

it('keeps to the ball as it lies there, though it swells under the pointer', async () => {
  const { page, evaluate, followSize, pointAt } = await openBall(browser, { hasClock: true });
  await pointAt(40, 40);
  await followSize();
  await pointAt(13, 40);
  // Waits until the ball has its full swollen size. Otherwise the next point could lie outside it
  // merely because the animation had not got there yet.
  await evaluate('Promise.all(assistantBall.getAnimations().map(({ finished }) => finished))');
  await pointAt(11, 40);
  await page.clock.runFor(260);
  expect(await followSize()).toBe('80x80');
  await page.close();
});

it('keeps the box open under a pointer that rests while the window shrinks', async () => {
  const { page, evaluate, followSize, pointAt } = await openBall(browser, { hasClock: true });
  // As a reload in the middle of a chat leaves it.
  await page.setViewportSize({ width: 384, height: 576 });
  await evaluate(`document.documentElement.addEventListener('mouseleave', () => {
    window.hasLeft = true;
  })`);
  // In the window of 384x576 this is the point (344, 536). Once the window has shrunk to 332x136
  // that lies outside, so the browser reports a leave although the pointer has not moved on the
  // screen. That leave must not close the box.
  await pointAt(40, 40);
  expect(await followSize()).toBe('332x136');
  await expect.poll(() => evaluate('window.hasLeft')).toBe(true);
  await page.clock.runFor(260);
  expect(await followSize()).toBe('332x136');

  await pointAt(40, 41);
  // First a move inside the window, then one to y = 156 in a height of 136. This time the pointer
  // itself has left, and the box must close.
  await pointAt(40, -20);
  await page.clock.runFor(260);
  expect(await followSize()).toBe('80x80');
  await page.close();
});

test.each([
  [4, true],
  [5, false],
])('a press that moves by %i pixels opens the panel: %s', async (distance, opens) => {
  const { page, evaluate, callsOf } = await openBall(browser);
  await page.mouse.move(40, 40);
  await page.mouse.down();
  await page.mouse.move(40, 40 + distance);
  await page.mouse.up();
  expect(await evaluate('ballUI.isPanelOpen()')).toBe(opens);
  // One call each, without arguments, in both cases: even a press that ends as a click has already
  // begun to drag the window.
  expect([await callsOf('dragStart'), await callsOf('dragMove')]).toEqual([[[]], [[]]]);
  await page.mouse.down();
  await page.mouse.up();
  expect(await evaluate('ballUI.isPanelOpen()')).toBe(!opens);
  // If the first press opened the panel, the second closes it and begins no drag, so the count
  // stays at 1. Otherwise the second press opens it and drags once more.
  expect(await callsOf('dragStart')).toHaveLength(opens ? 1 : 2);
  await page.close();
});

test('the pet changes its state by what matters more, and rests after its work', async () => {
  const { page, evaluate } = await openBall(browser, { hasClock: true });
  const shown = async () => (await page.getAttribute('#abAvatarImg', 'src'))!.replace('data:,', '');
  const ask = async (state: string) => {
    await evaluate(`ballUI.setPetState('${state}')`);
    return shown();
  };
  const asked = ['typing', 'hover', 'idle', 'hover', 'working', 'idle', 'typing', 'done', 'working', 'idle'];
  const seen = [];
  // Asked one after another, since each result depends on the state before: typing ignores hover
  // but yields to idle, working yields to done alone, and done to none of the states asked after
  // it.
  for (const state of asked) seen.push(await ask(state));
  expect(seen).toEqual([
    ...['typing', 'typing', 'idle', 'hover', 'working'],
    ...['working', 'working', 'done', 'done', 'done'],
  ]);
  await page.clock.runFor(3999);
  // Asking for done again starts its 4000 ms anew, so it still shows after 3999 + 3999 and gives
  // way to idle one millisecond later.
  await ask('done');
  await page.clock.runFor(3999);
  expect(await shown()).toBe('done');
  await page.clock.runFor(1);
  expect(await shown()).toBe('idle');

  // Two cards take turns; a scheme without cards borrows the default one's.
  await evaluate(`{
    const card = id => ({ id, type: 'image', url: 'data:,' + id });
    ballUI.applyPetConfig({ active: 'custom', schemes: {
      default: { idle: [], hover: [card('borrowed')] },
      custom: { idle: [card('one'), card('two')], hover: [] },
    } });
  }`);
  const first = await shown();
  await page.clock.runFor(4000);
  // Which card comes first isn't fixed, so the pair is sorted: both must have appeared, one in
  // each stretch of 4000 ms.
  expect([first, await shown()].sort()).toEqual(['one', 'two']);
  expect(await ask('hover')).toBe('borrowed');
  // Neither scheme has a card for this state, so the picture must be hidden instead of keeping the
  // last one.
  await ask('working');
  expect(await page.locator('#abAvatarImg').isVisible()).toBe(false);
  await page.close();
});
