import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchRun } from '../../../../app/modules/main/shell-tool/watch-run';

const folder = mkdtempSync(join(tmpdir(), 'watch-'));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

it('tells every ten seconds how far a render has come, until it ends', () => {
  const notes: unknown[] = [];
  const command = 'npx hyperframes render "intro" -o "out.mp4" -q high';
  const { onStart, onData } = watchRun({
    command,
    cwd: folder,
    sandboxDir: '',
    timeoutMs: 0,
    ctx: { progress: event => void notes.push(event['progressNote']) },
  });
  const child = Object.assign(new EventEmitter(), { exitCode: null, signalCode: null });
  onStart(child as unknown as ChildProcess);

  vi.advanceTimersByTime(9_999);
  expect(notes).toEqual([]);
  vi.advanceTimersByTime(1);
  writeFileSync(join(folder, 'out.mp4'), Buffer.alloc(1_572_864));
  onData(Buffer.from('frame= 1200 fps=30'));
  vi.advanceTimersByTime(20_000);
  child.emit('close');
  vi.advanceTimersByTime(60_000);
  expect(notes).toEqual([
    '长任务执行中（npx hyperframes render "intro" -o "out.m…）',
    '渲染中 · 已处理 1200 帧 · 输出 1.5MB',
    '渲染中 · 已处理 1200 帧',
  ]);
});
