import { expect, it } from 'vitest';
import { openPage } from './open-page';

it.each([
  ['sec=3.9', '3'],
  ['sec=0', '2'],
  ['sec=x', '2'],
  ['', '2'],
])('counts down from "%s"', async (query, first) => {
  const { page } = await openPage('countdown', query);
  const count = () => page.textContent('#count');
  expect(await count()).toBe(first);
  await page.clock.runFor((Number(first) - 1) * 1000);
  expect(await count()).toBe('1');
  await page.clock.runFor(5000);
  expect(await count()).toBe('📸');
});

it('names the element under the pointer, as text', async () => {
  const { page, push } = await openPage('highlight');
  const label = async () => [await page.textContent('#label'), await page.getAttribute('body', 'class')];
  await push('rpa-hl', { name: '<img src=x>', controlType: 'ControlType.Button', locked: true });
  expect(await label()).toEqual(['Button 「<img src=x>」', 'locked']);
  await push('rpa-hl', {});
  expect(await label()).toEqual(['', '']);
});

it('hands over a text as it was typed', async () => {
  const { page, sent } = await openPage('input');
  await page.keyboard.type(' 第一行');
  await page.keyboard.press('Enter');
  await page.click('text=确定');
  await page.click('text=取消');
  expect(await sent()).toEqual([['rpa-input-submit', ' 第一行\n'], ['rpa-input-cancel']]);
});

it.each([
  ['+Control +c -c -Control', 'ctrl+c'],
  ['+Control +Control -Control', 'ctrl'],
  ['+Control +Shift +V -V', 'shift+ctrl+v'],
  ['+F5 -F5', 'f5'],
  ['+CapsLock -CapsLock +Tab -Tab', 'tab'],
  ['+a -a +b 300 -b', 'a+b'],
])('records the keys %s once', async (events, combo) => {
  const { page, sent } = await openPage('keycap');
  expect(await page.isDisabled('#ok')).toBe(true);
  for (const event of events.split(' ')) {
    const key = event.slice(1);
    if (event.startsWith('+')) await page.keyboard.down(key);
    else if (event.startsWith('-')) await page.keyboard.up(key);
    else await page.clock.runFor(Number(event));
  }
  expect(await sent()).toEqual([]);
  expect(await page.textContent('#keys')).toBe(combo.toUpperCase().replaceAll('+', ' + '));
  await page.clock.runFor(200);
  await page.keyboard.press('Escape');
  await page.clock.runFor(500);
  expect(await sent()).toEqual([['rpa-keycap-submit', combo], 'closed']);
});

it('gives up the keys on Escape', async () => {
  const { page, sent } = await openPage('keycap');
  await page.keyboard.down('x');
  await page.keyboard.press('Escape');
  await page.clock.runFor(500);
  expect(await sent()).toEqual([['rpa-keycap-cancel'], 'closed']);
});

it('frames what lies between the places where Ctrl went down and up', async () => {
  const { page, push, sent } = await openPage('region-picker');
  const drag = async (from: [number, number], to: [number, number]) => {
    await page.mouse.move(...from);
    await push('rpa-region-ctrl', true);
    await page.mouse.move(200, 200);
    await push('rpa-region-ctrl', true);
    await page.mouse.move(...to);
    await push('rpa-region-ctrl', false);
  };
  await push('rpa-region-ctrl', true);
  await push('rpa-region-ctrl', false);
  await drag([10, 10], [17, 110]);
  expect(await page.isVisible('#band')).toBe(false);
  expect(await sent()).toEqual([]);
  await drag([108, 58], [100, 50]);
  expect(await page.textContent('#size')).toBe('8 × 8');
  await page.mouse.click(5, 5, { button: 'right' });
  expect(await sent()).toEqual([['rpa-region-picked', { x: 100, y: 50, w: 8, h: 8 }], ['rpa-region-cancel']]);

  const photo = { capX: 0, capY: 0, capW: 1, capH: 1 };
  await push('rpa-region-freeze', { ...photo, base64: '' });
  expect(await page.isVisible('#photo')).toBe(false);
  await push('rpa-region-freeze', { ...photo, base64: 'UE5H' });
  expect(await page.locator('#photo').boundingBox()).toEqual({ x: 0, y: 0, width: 340, height: 520 });
  expect(await page.locator('#tip b').allTextContents()).toEqual(['定格', 'Ctrl', 'Esc / 右键']);
});
