import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { register, sweepAll } from '../../../ai/tools/brain-lifecycle';
import { count, record } from '../../../ai/tools/brain-unauthorized';
import { readRecords } from '../../../ai/tools/json-lines';
import { append, verify } from '../../../ai/tools/security-audit';

let root: string;
const brain = (file: string) => join(root, '.vqr', file);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'project-'));
});
afterEach(() => {
  vi.useRealTimers();
});

const change = (file: string) => record(root, { file, reason: 'no-lock', holders: [] });

it('counts the changes that no lock covered, past a line that a crash cut short', () => {
  expect(count(root)).toEqual({ total: 0, files: 0, latest: undefined });
  change('src/a.js');
  appendFileSync(brain('unauthorized.jsonl'), '\n{"file":"src/');
  change('src/b.js');
  change('src/a.js');
  expect(count(root)).toMatchObject({ total: 3, files: 2, latest: { file: 'src/a.js', reason: 'no-lock' } });
});

it('archives old changes instead of growing without end', () => {
  for (let i = 0; i < 1000; i++) change(`${i}.js`);
  expect(count(root)).toMatchObject({ total: 500, latest: { file: '999.js' } });
  expect(readRecords(brain('unauthorized-archive.jsonl')).map(({ file }) => file)).toEqual(
    Array.from({ length: 500 }, (_, i) => `${i}.js`),
  );
});

it('notices a security event that was changed or taken out', () => {
  expect(verify(root)).toEqual({ ok: true, total: 0, reason: '' });
  for (const detail of ['one', 'two', 'three']) append(root, { kind: 'test', level: 'info', detail });
  expect(verify(root)).toEqual({ ok: true, total: 3, reason: '' });
  const file = brain('security-audit.jsonl');
  const log = readFileSync(file, 'utf8');
  const [first, , third] = log.split('\n');
  for (const forged of [log.replace('two', 'TWO'), `${first}\n${third}\n`, log.replace(first!, '{')]) {
    writeFileSync(file, forged);
    expect(verify(root).ok).toBe(false);
  }
});

it('archives registered files after a day, and touches nothing else', () => {
  const outside = join(mkdtempSync(join(tmpdir(), 'other-')), 'file');
  for (const file of ['tmp/a.txt', 'b.txt']) {
    mkdirSync(join(root, 'tmp', '.git'), { recursive: true });
    writeFileSync(join(root, file), file);
  }
  writeFileSync(outside, '');
  vi.useFakeTimers({ now: 0 });
  for (const file of ['tmp/a.txt', 'tmp/gone.txt', 'tmp/.git', outside]) register(root, file);
  vi.setSystemTime(1);
  register(root, 'b.txt');
  expect(sweepAll(root).cleared).toEqual([]);
  vi.setSystemTime(24 * 60 * 60 * 1000 + 1);
  expect(sweepAll(root).cleared).toEqual(['tmp/a.txt', 'tmp/gone.txt']);
  expect(readFileSync(join(brain('tmp-archive'), String(Date.now()), 'tmp', 'a.txt'), 'utf8')).toBe(
    'tmp/a.txt',
  );
  expect([outside, join(root, 'tmp', '.git'), join(root, 'b.txt')].map(existsSync)).toEqual([
    true,
    true,
    true,
  ]);
  expect(readRecords(brain('lifecycle-log.jsonl'))).toMatchObject([
    { cleared: ['tmp/a.txt', 'tmp/gone.txt'] },
  ]);
});
