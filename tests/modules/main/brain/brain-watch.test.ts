import { mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { writeLocks } from '../../../../ai/tools/brain-lock';
import { count } from '../../../../ai/tools/brain-unauthorized';
import {
  _onChange,
  isWatched,
  LOCK_FRESH_MS,
  start,
  stop,
} from '../../../../app/modules/main/brain/brain-watch';
import { onLinux } from '../../../on-linux';
import { makeProject } from '../../../project';

it.each([
  ['src/App.JS', true],
  ['app.test.js', true],
  ['mydist\\x.vue', true],
  ['desktop/dist/x.html', false],
  ['.vqr/gate/x.py', false],
  ['README.md', false],
  ['Makefile', false],
  ['tests/_probe.js', false],
  ['a/test/_fixtures/a.js', false],
  ['src/_a.js', false],
  ['tmp-check.py', false],
  ['temperature.py', false],
  ['Copy_of_main.js', false],
  ['test 1.js', true],
  ['', false],
])('knows whether %j is watched: %s', (file, expected) => {
  expect(isWatched(file)).toBe(expected);
});

let root: string;
beforeEach(() => {
  root = makeProject().root;
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

let seconds = 10;
/** Writes a file later than the start and anything before. */
function save(file: string) {
  const path = join(root, file);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'x');
  seconds += 1;
  const time = Date.now() / 1000 + seconds;
  utimesSync(path, time, time);
}

function lock(file: string, age: number) {
  const at = new Date(Date.now() - age).toISOString();
  writeLocks(root, [{ task_id: 't', files: [file], task: '', session: {}, opened_at: at, heartbeat_at: at }]);
}

it('records a write once, unless a lock has ever covered it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setImmediate'] });
  const settle = () => vi.runAllTimersAsync();
  expect(start(root)).toEqual({ ok: true });
  save('a.js');
  for (let event = 0; event < 3; event++) _onChange('a.js');
  _onChange('gone.js');
  save('old.js');
  utimesSync(join(root, 'old.js'), 1, 1);
  _onChange('old.js');
  await settle();
  _onChange('a.js');
  await settle();
  expect(count(root)).toMatchObject({ total: 1, latest: { file: 'a.js', reason: 'no-lock', holders: [] } });
  save('a.js');
  _onChange('a.js');
  await settle();
  expect(count(root)).toMatchObject({ total: 2, files: 1 });

  for (const age of [LOCK_FRESH_MS - 5000, 10 * LOCK_FRESH_MS]) {
    lock('src\\b.js', age);
    const locks = readFileSync(join(root, '.vqr/locks.json'), 'utf8');
    save('src/b.js');
    _onChange('src/b.js');
    await settle();
    expect(count(root).total).toBe(2);
    expect(readFileSync(join(root, '.vqr/locks.json'), 'utf8')).toBe(locks);
  }

  save('c.js');
  _onChange('c.js');
  stop();
  await settle();
  expect(count(root).total).toBe(2);
});

it('watches the project that was started last, and goes on through further starts', async () => {
  const before = makeProject().root;
  start(before);
  start(root);
  start(root);
  save('new/a.ts');
  await vi.waitFor(() => expect(count(root).total).toBe(1));
  expect(count(before).total).toBe(0);
});

// On Windows a watched folder may stay until its watcher has closed.
onLinux('watches no project that has gone', () => {
  start(root);
  rmSync(root, { recursive: true });
  expect(start(root)).toEqual({ ok: false, reason: 'bad-root' });
});
