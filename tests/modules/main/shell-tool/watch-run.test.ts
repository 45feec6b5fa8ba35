import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ProgressEvent } from '../../../../app/common/tool-types';
import { watchRun } from '../../../../app/modules/main/shell-tool/watch-run';

const folder = mkdtempSync(join(tmpdir(), 'watch-'));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const run = (progress: (event: ProgressEvent) => void, command = 'build', isCancelled = false) =>
  watchRun({
    command,
    cwd: folder,
    sandboxDir: '',
    timeoutMs: 0,
    ctx: { progress, isCancelled: () => isCancelled },
  });
const startedChild = () =>
  Object.assign(new EventEmitter(), { exitCode: null, signalCode: null }) as unknown as ChildProcess;

it.each([true, false])('shows what a command prints while it runs, cancelled: %s', isCancelled => {
  const chunks: unknown[] = [];
  const note = (event: ProgressEvent) => event.phase === 'output' && chunks.push(event['chunk']);
  const { onStart, onData } = run(note, 'build', isCancelled);
  const child = startedChild();
  onStart(child);
  const text = Buffer.from('第一行\n');
  onData(text.subarray(0, 4), 'stdout');
  onData(Buffer.from('warning\n'), 'stderr');
  vi.advanceTimersByTime(500);
  onData(text.subarray(4), 'stdout');
  vi.advanceTimersByTime(500);
  for (let count = 0; count < 100; count++) onData(Buffer.alloc(1024, 'a'), 'stdout');
  vi.advanceTimersByTime(5000);
  onData(Buffer.from('last'), 'stdout');
  child.emit('close', 0, null);
  // Of a flood a part, and at the end what no result will tell.
  const shown = ['第warning\n', '一行\n', 'a'.repeat(16 * 1024)];
  expect(chunks).toEqual(isCancelled ? [...shown, 'last'] : shown);
  expect(vi.getTimerCount()).toBe(0);
});

it('tells every ten seconds how far a render has come, until it ends', () => {
  const notes: unknown[] = [];
  const command = 'npx hyperframes render "intro" -o "out.mp4" -q high';
  const { onStart, onData } = run(
    event => event.phase === 'heartbeat' && notes.push(event['progressNote']),
    command,
  );
  const child = startedChild();
  onStart(child);

  vi.advanceTimersByTime(9_999);
  expect(notes).toEqual([]);
  vi.advanceTimersByTime(1);
  writeFileSync(join(folder, 'out.mp4'), Buffer.alloc(1_572_864));
  onData(Buffer.from('frame= 1200 fps=30'), 'stderr');
  vi.advanceTimersByTime(20_000);
  child.emit('close', 0, null);
  vi.advanceTimersByTime(60_000);
  expect(notes).toEqual([
    '长任务执行中（npx hyperframes render "intro" -o "out.m…）',
    '渲染中 · 已处理 1200 帧 · 输出 1.5MB',
    '渲染中 · 已处理 1200 帧',
  ]);
});
