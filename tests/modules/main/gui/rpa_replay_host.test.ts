// Linux only: scripts stand in for the helper programs.
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import { putPowershell } from './fake-powershell';

beforeEach(() => {
  vi.stubEnv('VQR_NATIVE_DEBUG', '1');
});
afterEach(() => {
  host.dispose();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const element = { windowTitle: 'a "b"', controlType: 'ControlType.Edit', name: 'n', path: [3, 'a"|b'] };

it('asks in the words of the protocol and takes only what belongs to the question', async () => {
  const { asked, starts } = putPowershell({
    start: 'noise',
    'FINDWIN|A|B': 'warning\nWINDOW\r\nWIN|1,2,3,4,5\r',
    'FINDWIN|': 'WIN|1,2,x,4',
    'FINDWIN|short': 'WIN|1,2,3',
    FINDHWND: 'WIN|-32000,-32000,-31840,-31972',
    'FINDEL|a ""b""|ControlType.Edit|n|7,8||[3,""a\\""|b""]': 'FOUND|12,-3',
    'FINDEL|||||id|[]': 'FOUND|12,x',
    'GETTEXT||||id|[]': 'TEXT|',
    'GETTEXT||||other|[]': `TEXT|${Buffer.from('中文').toString('base64')}`,
    'GETTEXT||||third|[]': 'OK',
    'CLICK|11|-3|double': 'OK\nOK once more',
    'CLICK|1|2|left': 'ERR|no',
    'DRAG|1|2|3|4|left': 'OK',
    'CAP|-1|0|3|4': `IMG|${'x'.repeat(3_000_000)}`,
  });
  expect(await host.findWindow('A|B')).toEqual({ left: 1, top: 2, right: 3, bottom: 4 });
  expect(await host.findWindow()).toBeNull();
  expect(await host.findWindow('short')).toBeNull();
  expect(await host.findWindowByHwnd(' 1')).toBeNull();
  expect(await host.findWindowByHwnd(0)).toBeNull();
  expect(await host.findWindowByHwnd('77')).toMatchObject({ left: -32_000 });
  expect(await host.findElement(element, [7, 8])).toEqual({ x: 12, y: -3 });
  expect(await host.findElement({ automationId: 'id' })).toBeNull();
  expect(await host.findElement({ controlType: 'ControlType.Edit' })).toBeNull();
  expect(await host.getText({ automationId: 'id' })).toBe('');
  expect(await host.getText({ automationId: 'other' })).toBe('中文');
  expect(await host.getText({ automationId: 'third' })).toBeNull();
  expect(await host.click(10.5, -3.5, 'double')).toBe(true);
  expect(await host.click(1, 2)).toBe(false);
  expect(await host.drag(1, 2, 3, 4)).toBe(true);
  expect(await host.capture(-1, 0, 3, 4)).toHaveLength(3_000_000);
  const before = asked().length;
  expect(await host.findElement({ name: 'a|b' })).toBeNull();
  expect(await host.findWindow('a\nCLICK|1|1|left')).toBeNull();
  expect(asked()).toHaveLength(before);
  expect(starts()).toHaveLength(1);
});

it('serves one request after the other, each with its own reply', async () => {
  const answers = Object.fromEntries(
    Array.from({ length: 30 }, (_, index) => [`FINDWIN|${index}`, `WIN|${index},0,0,0`]),
  );
  putPowershell(answers);
  const found = await Promise.all(Array.from({ length: 30 }, (_, index) => host.findWindow(`${index}`)));
  expect(found.map(edges => edges?.left)).toEqual(Array.from({ length: 30 }, (_, index) => index));
});

it('kills a helper that does not answer and asks a fresh one next', async () => {
  const { asked, starts } = putPowershell({ 'FINDWIN|next': 'WIN|1,2,3,4' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const silent = host.findWindow('silent');
  while (asked().length === 0) await sleep(10);
  vi.advanceTimersByTime(15_000);
  expect(await silent).toBeNull();
  expect(await host.findWindow('next')).toMatchObject({ left: 1 });
  expect(starts()).toHaveLength(2);
});

it('gives nothing for a helper that dies or is disposed of, and is well afterwards', async () => {
  const { asked } = putPowershell({ 'FINDWIN|a': 'dies', 'FINDWIN|b': 'WIN|1,2,3,4' });
  expect(await host.findWindow('a')).toBeNull();
  expect(host.isRunning()).toBe(false);
  const silent = host.findWindow('silent');
  while (asked().length < 2) await sleep(10);
  host.dispose();
  expect(host.isRunning()).toBe(false);
  expect(await silent).toBeNull();
  expect(await host.findWindow('b')).toMatchObject({ left: 1 });
});

it('gives up for good when no helper ever answers', async () => {
  const path = require.resolve('../../../../dist/app/modules/main/gui/rpa_replay_host.js');
  delete require.cache[path];
  const fresh = require(path) as typeof host;
  const { setAnswers, starts } = putPowershell({ start: 'dies' });
  // An end that the client has caused tells nothing about the helper.
  fresh.ensure();
  fresh.dispose();
  expect(await fresh.findWindow('a')).toBeNull();
  const before = starts().length;
  setAnswers({ FINDWIN: 'WIN|1,2,3,4' });
  fresh.ensure();
  expect(fresh.isRunning()).toBe(false);
  expect(await fresh.findWindow('a')).toBeNull();
  expect(starts()).toHaveLength(before);
});
