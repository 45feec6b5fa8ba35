import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { readTicket } from '../../../../app/modules/main/pipeline/pipeline-store';
import { executeTool } from '../../../../app/modules/main/tools';
import { onLinux } from '../../../on-linux';

let workspaceDir: string;

beforeEach(() => {
  workspaceDir = mkdtempSync(join(tmpdir(), 'status-'));
  vi.stubEnv('VQR_USER_BRAIN', mkdtempSync(join(tmpdir(), 'brain-')));
});
afterEach(() => {
  vi.unstubAllEnvs();
});

const ask = (step?: unknown, ctx = {}) =>
  executeTool('pipeline_status', { step }, { workspaceDir, sessionId: 's1', ...ctx }) as Promise<{
    success: boolean;
    output: string;
  }>;

onLinux('begins a task: a ticket with a title, two stations and the project’s scaffold', async () => {
  execFileSync('git', ['init', '-q', workspaceDir]);
  const first = await ask();
  expect(first).toMatchObject({
    success: true,
    pipeline: { done: 2, next: 3 },
    rootPath: workspaceDir,
    sessionId: 's1',
  });
  expect(first.output).toMatch(/^\*\*12 站进度：已完成 2 \/ 12\*\*/);
  expect(first.output).toMatch(
    /-->\n\n📦 \*\*已为这个项目建好骨架\*\*（\d+ 个文件）：\n {2}· 🌐 G-rules\.md\n/,
  );
  expect(first.output).toContain('\n🔒 **Git 提交闸门已装上** —— 以后每次提交都会自动检查。\n\n💡 **想回看');
  expect(readTicket(workspaceDir, 's1')).toMatchObject({
    title: 'VQR 编程 · s1',
    _scaffolded: true,
    steps: { '2_skill': { auto: true }, '3_memory': { auto: true } },
  });

  const file = join(workspaceDir, '.vqr', 'tickets', '.ticket-s1.json');
  const stored = readFileSync(file, 'utf8');
  expect((await ask()).output).not.toContain('骨架');
  expect(readFileSync(file, 'utf8')).toBe(stored);
  await ask('', { sessionId: 'x'.repeat(50) });
  expect(readTicket(workspaceDir, 'x'.repeat(50))?.title).toBe(`VQR 编程 · ${'x'.repeat(31)}`);
});

it.each(['7_selfcheck', 7, '自检'])('shows what station %j asks for', async step => {
  const { output } = await ask(step);
  expect(output).toContain('\n7. 👉 [🧪 自检] 自检\n');
  expect(output).toMatch(
    /\n\n---\n### 第 7 站 \[🧪 自检\] 详细要求\n\*\*要做什么\*\*：.+\n\*\*谁标记\*\*：你调 pipeline_step_done\n\*\*怎么做\*\*：.+/,
  );
  expect(output).not.toContain('想回看');
});

it('shows the evidence of a station that is done', async () => {
  expect((await ask(1)).output).toMatch(
    /\n\*\*已完成\*\*（.+Z）：调 pipeline_status 时自动点亮（技能加载）$/,
  );
  expect((await ask('喝茶')).output).toContain('想回看');
});

it('touches nothing without a workspace, and goes on where it cannot write', async () => {
  expect(await ask('', { workspaceDir: ' ' })).toEqual({
    success: false,
    error: '拿不到工作区目录。请先在左下角「产物目录」选一个文件夹。',
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  mkdirSync(join(workspaceDir, 'a'));
  writeFileSync(join(workspaceDir, 'a', '.vqr'), '');
  expect(await ask('', { workspaceDir: join(workspaceDir, 'a') })).toMatchObject({
    success: true,
    pipeline: { done: 0 },
  });
  expect(readdirSync(workspaceDir)).toEqual(['a']);
});
