/*
 * Checks how conversations share a project's files by locks kept in one JSON file. A test claims
 * files for a task through `claim`, then looks at the answer, at the stored locks, or at what a
 * second task may still claim. Each test has a fresh folder in `root`, and the file in it is the
 * only state between calls. Some tests edit that file by hand or move a faked clock to bring about
 * states that a plain claim doesn't give.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import * as locks from '../../../ai/tools/brain-lock';

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'locks-'));
});
afterEach(() => {
  // Runs after a failed test too, so a frozen clock can't reach the next one.
  vi.useRealTimers();
});

const claim = (task_id: string, files: string[], session = {}) =>
  locks.claim(root, {
    task_id,
    files,
    task: `任务 ${task_id}`,
    session: { tool: 'vqr', name: task_id, ...session },
  });

it('gives a file to one conversation at a time, however its path is written', () => {
  expect(claim('a', ['src/main.ts', 'src/b.ts'])).toEqual({ ok: true });
  expect(claim('b', ['./SRC\\main.ts', 'src/other.ts'])).toEqual({
    ok: false,
    error: 'conflict',
    human: '「a」正在改 src/main.ts',
  });
  expect(claim('b', [join(root, 'src', 'main.ts')])).toMatchObject({ ok: false });
  expect(claim('b', ['src/other.ts'])).toEqual({ ok: true });

  locks.release(root, { task_id: 'a', force: true });
  // A claim replaces the task's earlier list: `src/other.ts` is no longer held afterwards. The
  // history still knows the files of `a` after their release.
  expect(claim('b', ['src/main.ts'])).toEqual({ ok: true });
  expect(locks.peek(root).locks).toMatchObject([{ task_id: 'b', files: ['src/main.ts'] }]);
  expect(
    ['src/main.ts', 'src\\b.ts', 'src/never.ts'].map(file => locks.everDeclaredInHistory(root, file)),
  ).toEqual([true, true, false]);
});

it('claims what is free, and tells of all that is taken', () => {
  claim('a', ['a.ts']);
  claim('b', ['b.ts']);
  // The refusal names every holder, yet `c.ts` was free and now belongs to `c`, as the next claim
  // shows.
  expect(claim('c', ['a.ts', 'c.ts', 'B.ts']).human).toBe('「a」正在改 a.ts；「b」正在改 b.ts');
  expect(claim('d', ['c.ts']).human).toBe('「c」正在改 c.ts');
});

it('lets all conversations of a day declare its change log', () => {
  const log = '开发文档/01-变更日志/变更日志-2026-05-01.md';
  claim('a', ['a.ts', log]);
  expect(claim('b', ['b.ts', log])).toEqual({ ok: true });
});

it('renews a claim in place: the first time stamp and a soft mark stay', () => {
  // Only `Date` is faked; timers go on as usual.
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z'), toFake: ['Date'] });
  claim('a', ['a.ts'], { step: '第 4 站 开工锁' });
  const file = join(root, '.vqr', 'locks.json');
  const stored = JSON.parse(readFileSync(file, 'utf8'));
  // The mark is put into the file by hand, and the next claim has to carry it over.
  stored.locks[0].soft = true;
  writeFileSync(file, JSON.stringify(stored));

  vi.setSystemTime(new Date('2026-05-01T09:00:00Z'));
  claim('a', ['b.ts']);
  // Files, session and heartbeat are those of the second claim, so `step` is gone, while
  // `opened_at` keeps 08:00.
  expect(locks.readLocks(root)).toEqual([
    {
      task_id: 'a',
      files: ['b.ts'],
      task: '任务 a',
      session: { tool: 'vqr', name: 'a' },
      opened_at: '2026-05-01T08:00:00.000Z',
      heartbeat_at: '2026-05-01T09:00:00.000Z',
      soft: true,
    },
  ]);
  // Nothing else may remain beside the two files after writing.
  expect(readdirSync(join(root, '.vqr')).sort()).toEqual(['locks-history.jsonl', 'locks.json']);
});

it.each([
  [
    'waits for the user',
    () => {
      // The text is edited in place: `replace` changes the first `"task_id"` alone, which belongs
      // to the only lock.
      const file = join(root, '.vqr', 'locks.json');
      writeFileSync(file, readFileSync(file, 'utf8').replace('"task_id"', '"soft": true, "task_id"'));
    },
  ],
  ['has passed its last station', () => claim('a', ['a.ts'], { progress: '12/12' })],
  ['fell silent long ago', () => vi.setSystemTime(Date.now() + locks.EXPIRY_MS + 1000)],
])('refuses nobody for a conversation that %s', (_what, happen) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  claim('a', ['a.ts'], { progress: '4/12' });
  expect(claim('b', ['a.ts']).ok).toBe(false);
  happen();
  expect(claim('b', ['a.ts']).ok).toBe(true);
});

it('drops silent locks from the list of those that count, and from the file at the next claim', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  claim('a', ['a.ts']);
  vi.setSystemTime(Date.now() + locks.EXPIRY_MS - 1000);
  // The heartbeat starts the time anew. One second before the next expiry the lock still counts,
  // although nearly twice `EXPIRY_MS` has passed since the claim. Two seconds later it is one
  // second over.
  expect(locks.heartbeat(root, { task_id: 'a' })).toEqual({ ok: true });
  vi.setSystemTime(Date.now() + locks.EXPIRY_MS - 1000);
  expect(locks.status(root).locks).toHaveLength(1);
  vi.setSystemTime(Date.now() + 2000);
  expect(locks.status(root).locks).toEqual([]);
  // `status` leaves silent locks out without writing; `peek` shows what the file really holds.
  expect(locks.peek(root).locks).toHaveLength(1);
  claim('b', ['b.ts']);
  expect(locks.peek(root).locks).toMatchObject([{ task_id: 'b' }]);
});

it('stays with the lock file of an older project, and asks without leaving a trace', () => {
  expect(locks.status(root)).toEqual({ locks: [] });
  expect(locks.release(root, { task_id: 'a', force: true })).toEqual({ ok: true });
  expect(readdirSync(root)).toEqual([]);

  mkdirSync(join(root, 'ai'));
  // The text is no JSON. A claim must take such a file for an empty one and write to the same
  // place, without opening a second lock file under `.vqr`.
  writeFileSync(join(root, 'ai', 'locks.json'), 'cut of');
  expect(claim('a', ['a.ts'])).toEqual({ ok: true });
  expect(locks.readLocks(root)).toHaveLength(1);
  expect(existsSync(join(root, '.vqr'))).toBe(false);
});
