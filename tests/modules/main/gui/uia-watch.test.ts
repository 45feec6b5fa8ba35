// Linux only: scripts stand in for the helper programs.
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type * as UiaWatch from '../../../../app/modules/main/gui/uia-watch';
import { putPowershell } from './fake-powershell';

const path = require.resolve('../../../../dist/app/modules/main/gui/uia-watch.js');
const ANSWER = 'LISTOK|{"controls":[{"name":"a"}],"diag":""}';

let watch: typeof UiaWatch;
let log: string[];
beforeEach(() => {
  log = [];
  vi.spyOn(console, 'log').mockImplementation(
    line => void log.push(String(line).replace('[uia-watch] ', '')),
  );
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] });
  delete require.cache[path];
  watch = require(path);
});
afterEach(() => {
  const own = process.listeners('exit').at(-1);
  own?.call(process, 0);
  expect(watch.ensureAlive()).toBe(false);
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const until = async (isSo: () => boolean) => {
  while (!isSo()) await sleep(5);
};

it('lists through one process that stays', async () => {
  const { asked, starts } = putPowershell({ start: 'WATCH_READY', LIST: ANSWER });
  const first = watch.list({ windowTitle: "it's", maxCount: 12.7, includeFull: true });
  expect(await watch.list({ windowTitle: 'meanwhile' })).toBeNull();
  expect(await first).toEqual({ controls: [{ name: 'a' }], diag: '' });
  await watch.list({ controlType: 'Edit', maxCount: 0 });
  expect(asked()).toEqual(["LIST|it's||12|1", 'LIST||Edit|150|0']);
  expect(starts()).toHaveLength(1);
});

it('answers null for what the sentinel cannot tell, and keeps it', async () => {
  const { starts } = putPowershell({
    'LIST|error||150|0': 'LISTERR|went wrong',
    'LIST|broken||150|0': 'LISTOK|{',
    'LIST|well||150|0': ANSWER,
  });
  expect(await watch.list({ windowTitle: 'a|b' })).toBeNull();
  expect(starts()).toEqual([]);
  expect(await watch.list({ windowTitle: 'error' })).toBeNull();
  expect(await watch.list({ windowTitle: 'broken' })).toBeNull();
  expect(await watch.list({ windowTitle: 'well' })).not.toBeNull();
  expect(log).toContain('LISTERR: went wrong');
  expect(starts()).toHaveLength(1);
});

it('replaces a sentinel that misses an answer or dies, three starts in five minutes', async () => {
  const { asked, starts } = putPowershell({ 'LIST|dies||150|0': 'dies' });
  const silent = watch.list({});
  await until(() => asked().length === 1);
  vi.advanceTimersByTime(3000);
  expect(await silent).toBeNull();
  expect(await watch.list({ windowTitle: 'dies' })).toBeNull();
  expect(await watch.list({ windowTitle: 'dies' })).toBeNull();
  expect(await watch.list({})).toBeNull();
  expect(starts()).toHaveLength(3);
  expect(log.at(-1)).toBe('restart backoff (max restarts reached)');
  vi.advanceTimersByTime(300_001);
  expect(watch.ensureAlive()).toBe(true);
});

it('kills a sentinel whose heart has stopped', async () => {
  const { asked } = putPowershell({});
  expect(watch.ensureAlive()).toBe(true);
  vi.advanceTimersByTime(20_000);
  await until(() => asked().length === 2);
  expect(asked()).toEqual(['PING', 'PING']);
  vi.advanceTimersByTime(19_999);
  await sleep(5);
  expect(log).toEqual(['sentinel started']);
  vi.advanceTimersByTime(1);
  await until(() => log.length > 1);
  expect(log).toEqual(['sentinel started', 'heartbeat lost, restarting']);
});

it('keeps a sentinel that has answered while the program was busy', async () => {
  const { starts } = putPowershell({ start: 'WATCH_READY', PING: 'PONG', LIST: ANSWER });
  // Like every timer, these run before waiting lines are read.
  const busyFor = async (ms: number) => {
    await sleep(1);
    const end = Date.now() + 300;
    while (Date.now() < end);
    vi.advanceTimersByTime(ms);
  };
  await watch.list({});
  vi.advanceTimersByTime(10_000);
  await busyFor(30_000);
  await sleep(20);
  const answer = watch.list({});
  await busyFor(3000);
  expect(await answer).not.toBeNull();
  expect(starts()).toHaveLength(1);
});
