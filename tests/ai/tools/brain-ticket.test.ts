import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { listAll, progress, read, STEPS, voidTicket } from '../../../ai/tools/brain-ticket';

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tickets-'));
});

function store(id: string, ticket: unknown): string {
  const folder = join(root, '.vqr', 'tickets');
  mkdirSync(folder, { recursive: true });
  const file = join(folder, `.ticket-${id}.json`);
  writeFileSync(file, typeof ticket === 'string' ? ticket : JSON.stringify(ticket));
  return file;
}

it('numbers twelve stations, each with a key of its own', () => {
  expect(STEPS.map(({ k, by }) => `${k} ${by}`)).toEqual([
    '2_skill auto',
    '3_memory auto',
    '4_preflight agent',
    '1_lock agent',
    '5_code agent',
    '6_quality agent',
    '7_selfcheck agent',
    '8_changelog agent',
    '9_docs agent',
    '10_growth agent',
    '11_commit hook',
    '12_deploy agent',
  ]);
});

it('counts stations in either shape of a ticket and names the first open one', () => {
  const steps = [
    { k: '2_skill', done: true, at: '', evidence: '' },
    { k: '5_code', done: true, at: '', evidence: '' },
    { k: '6_quality', done: false, at: '', evidence: '' },
  ];
  store('a', { task_id: 'a', steps });
  const ticket = read(root, 'a')!;
  expect(ticket.steps).toHaveProperty('5_code.done', true);
  for (const shape of [ticket, { steps }]) {
    expect(progress(shape)).toEqual({ done: 2, total: 12, current: '3_memory' });
  }
  const all = Object.fromEntries(STEPS.map(({ k }) => [k, { done: true, at: '', evidence: '' }]));
  expect(progress({ steps: all })).toEqual({ done: 12, total: 12, current: undefined });
});

it('voids a ticket whole, and creates none where there is none', () => {
  expect(voidTicket(root, { task_id: 'a/1', reason: '任务中断' }).ok).toBe(false);
  expect(readdirSync(root)).toEqual([]);

  const file = store('a_1', { task_id: 'a/1', steps: {}, unknown: 'kept' });
  expect(voidTicket(root, { task_id: 'a/1', reason: '任务中断' })).toEqual({ ok: true });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    status: 'voided',
    void_reason: '任务中断',
    unknown: 'kept',
  });
});

it('lists every ticket of the project but damaged and archived ones', () => {
  expect(listAll(root)).toEqual([]);
  store('a', { task_id: 'a', status: 'closed' });
  store('b', { task_id: 'b', status: 'voided' });
  store('c', '{"task_id": "c');
  mkdirSync(join(root, '.vqr', 'tickets', 'archive'));
  expect(listAll(root).map(({ task_id }) => task_id)).toEqual(['a', 'b']);
  expect(read(root, 'c')).toBeNull();
});
