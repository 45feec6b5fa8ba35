import { existsSync, mkdtempSync, readdirSync, readFileSync, renameSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { claim, readLocks } from '../../../../ai/tools/brain-lock';
import { STEPS } from '../../../../ai/tools/brain-ticket';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/pipeline-lifecycle-ipc';
import { clearSoft } from '../../../../app/modules/main/pipeline/pipeline-lifecycle';
import { appendToLock } from '../../../../app/modules/main/pipeline/pipeline-lock-append';
import { ensureTicket, readTicket, writeTicket } from '../../../../app/modules/main/pipeline/pipeline-store';
import { executeTool } from '../../../../app/modules/main/tools';
import { channels, request } from '../../../channels';

const log: string[] = [];
register({ channels, writeLog: (...entry: string[]) => log.push(entry.join(' ')) } as unknown as HandlerDeps);

let root: string;
const roots = { ...kitRoots };

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'lifecycle-'));
  log.length = 0;
});
afterEach(() => {
  vi.useRealTimers();
  Object.assign(kitRoots, roots);
});

/** A conversation that holds a file and has done so many stations. */
function begin(sessionId: string, done: number): void {
  const steps = STEPS.slice(0, done).map(({ k }) => ({ k, done: true, at: '', evidence: '' }));
  writeTicket(root, sessionId, { ...ensureTicket(root, sessionId), steps });
  claim(root, { task_id: sessionId, files: ['a.ts'], task: '', session: {} });
}

it.each([
  ['cancelled', '任务被用户取消（完成 5/12）'],
  ['deleted', '任务对话被删除（完成 5/12）'],
  ['constructor', '任务中断（完成 5/12）'],
])('a conversation that is %s gives its files back and leaves a reason', async (reason, void_reason) => {
  begin('a', 5);
  begin('b', 1);
  const action = '凭证已作废（完成 5/12）；锁已强制释放';
  expect(await request('pipeline-cleanup', { rootPath: ` ${root} `, sessionId: 'a', reason })).toEqual({
    ok: true,
    actions: action.split('；'),
    action,
  });
  expect(readTicket(root, 'a')).toMatchObject({ status: 'voided', void_reason });
  expect(readLocks(root).map(({ task_id }) => task_id)).not.toContain('a');
  expect(log).toEqual([`信息 PipelineLifecycle [PipelineLifecycle] a ${reason} → ${action}`]);
});

it('a deleted conversation leaves its ticket in the archive', async () => {
  vi.useFakeTimers({ now: new Date('2026-11-17T08:30:05.123Z'), toFake: ['Date'] });
  begin('任务/1', 2);
  const archived = join(root, '.vqr', 'tickets', 'archive', '2026-11-17T08-30-05-123Z-___1.json');
  const cleanup = () => request('pipeline-cleanup', { rootPath: root, sessionId: '任务/1', archive: true });
  expect(await cleanup()).toMatchObject({
    archived,
    action: expect.stringMatching(/；凭证已归档 → archive\/2026.*-___1\.json$/),
  });
  expect(JSON.parse(readFileSync(archived, 'utf8'))).toMatchObject({ status: 'voided', task_id: '任务/1' });
  expect(readdirSync(join(root, '.vqr', 'tickets'))).toEqual(['archive']);
  expect(await cleanup()).toMatchObject({ ok: true, action: expect.stringMatching(/；无凭证可归档$/) });
});

it('a finished task is left as it is, and asking without a project does no harm', async () => {
  begin('a', 12);
  const before = readFileSync(join(root, '.vqr', 'locks.json'), 'utf8');
  const action = '已完成 12/12，无需收尾';
  expect(await request('pipeline-cleanup', { rootPath: root, sessionId: 'a', archive: true })).toEqual({
    ok: true,
    skipped: true,
    actions: [action],
    action,
  });
  expect(readFileSync(join(root, '.vqr', 'locks.json'), 'utf8')).toBe(before);
  expect(log).toEqual([]);
  const missing = { ok: false, error: '缺少 rootPath' };
  expect(await request('pipeline-cleanup')).toEqual(missing);
  expect(await request('pipeline-soften-lock', { rootPath: ' ' })).toEqual(missing);
  const empty = mkdtempSync(join(tmpdir(), 'empty-'));
  expect(await request('pipeline-cleanup', { rootPath: empty })).toMatchObject({ ok: true });
  expect(readdirSync(empty)).toEqual([]);
});

it('a lock is soft while the agent waits for the user', async () => {
  begin('a', 4);
  const soften = (reason?: string) =>
    request('pipeline-soften-lock', { rootPath: root, sessionId: 'a', reason });
  expect(await soften('x'.repeat(300))).toEqual({
    ok: true,
    action: '锁已降级为软锁（不阻止别人，但会提示）',
  });
  expect(readLocks(root)).toMatchObject([{ soft: true, soft_reason: 'x'.repeat(120), files: ['a.ts'] }]);
  await soften();
  expect(readLocks(root)[0]!.soft_reason).toBe('AI 正在等用户回答，暂时不独占这些文件');

  const conversation = { rootPath: root, sessionId: 'a' };
  expect(clearSoft(conversation)).toEqual({ ok: true, action: '软锁标记已清除' });
  expect(Object.keys(readLocks(root)[0]!).filter(name => name.startsWith('soft'))).toEqual([]);
  expect(clearSoft(conversation)).toEqual({ ok: true, action: '无需清除' });
  expect(await request('pipeline-soften-lock', { rootPath: root, sessionId: 'b' })).toEqual({
    ok: true,
    action: '没有锁需要降级',
  });
});

it('without the kit only the lock is out of reach', async () => {
  begin('a', 5);
  Object.assign(kitRoots, { resources: undefined, base: root, application: root });
  expect(clearSoft({ rootPath: root })).toEqual({ ok: false, error: 'brain-lock 不可用' });
  expect(await request('pipeline-cleanup', { rootPath: root, sessionId: 'a', archive: true })).toMatchObject({
    ok: true,
    actions: ['没有凭证需要收尾', expect.stringContaining('凭证已归档')],
  });
  expect(appendToLock({ workspaceDir: root }, join(root, 'b.ts'), true)).toEqual({ ok: true, added: 'b.ts' });
});

it('a file that the agent creates is declared at once, in every mode', async () => {
  const ctx = { workspaceDir: root, sessionId: 's1' };
  const write = (path: string) => executeTool('write', { file_path: join(root, path), content: 'x' }, ctx);
  expect(await write('tests/new.c')).toMatchObject({
    lock_added: 'tests/new.c',
    note_lock: '这是新建文件，已自动纳入本次开工锁（tests/new.c），不算未授权改动。',
  });
  expect(readTicket(root, 's1')).toMatchObject({ task_id: 's1', files: ['tests/new.c'] });
  expect(readLocks(root)).toMatchObject([
    {
      task_id: 's1',
      files: ['tests/new.c'],
      task: 'VQR 编程模式任务',
      session: { tool: 'vqr', name: '编程-s1' },
    },
  ]);
  expect(await write('tests/new.c')).not.toHaveProperty('lock_added');

  writeTicket(root, 's1', { ...ensureTicket(root, 's1'), title: '标题'.repeat(30) });
  await write('b.c');
  expect(readLocks(root)).toMatchObject([
    { files: ['tests/new.c', 'b.c'], task: '标题'.repeat(30), session: { name: '标题'.repeat(20) } },
  ]);
});

it.each([
  ['no-workspace', { workspaceDir: ' ' }, '/p/a.ts', true],
  ['not-new', { workspaceDir: '/p' }, '/p/a.ts', false],
  ['no-path', { workspaceDir: '/p' }, '', true],
  ['outside-workspace', { workspaceDir: '/p' }, '/project/a.ts', true],
  ['outside-workspace', { workspaceDir: '/p' }, '/p', true],
])('declares nothing: %s', (reason, ctx, path, isNew) => {
  expect(appendToLock(ctx, path, isNew)).toEqual({ ok: false, reason });
  expect(existsSync('/p')).toBe(false);
});

it('a new file is declared nowhere when its project has been renamed since', () => {
  const moved = `${root}-renamed`;
  renameSync(root, moved);
  expect(appendToLock({ workspaceDir: root }, join(root, 'a.ts'), true)).toEqual({
    ok: false,
    reason: 'error',
  });
  expect(() => claim(root, { task_id: 's1', files: ['a.ts'], task: '', session: {} })).toThrow('不在了');
  expect(existsSync(root)).toBe(false);
});
