import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { _pwshWrites, checkGate } from '../../../../app/modules/main/pipeline/pipeline-gate';
import { markStatusChecked, writeTicket } from '../../../../app/modules/main/pipeline/pipeline-store';

let workspaceDir: string;
beforeEach(() => {
  workspaceDir = mkdtempSync(join(tmpdir(), 'gate-'));
});

const check = (tool: string, params: Record<string, unknown> = {}, ctx = {}) =>
  checkGate(tool, params, { workspaceDir, sessionId: 's1', presetId: 'minimal', fastMode: false, ...ctx });

it('refuses every change until the first four stations are done, and says how to do them', () => {
  const params = { file_path: join(workspaceDir, 'src/main.c') };
  const refusal = check('write', params);
  expect(refusal).toMatchObject({
    blocked: true,
    code: 'PIPELINE_PRECONDITION',
    missing: ['2_skill', '3_memory', '4_preflight', '1_lock'],
    retryable: true,
  });
  expect(readdirSync(workspaceDir)).toEqual([]);

  markStatusChecked(workspaceDir, 's1');
  expect(
    check('pwsh', { command: 'New-Item a' }).reason,
  ).toBe(`🔴 **被编程流水线拦住**：前 4 站没走完，不能现在就用 pwsh 写文件（命令里的「New-Item」算写操作）。

**还缺这几站**：
· 「侦察+预案」 → 调 \`pipeline_preflight(file:"要改的文件", symbol:"要改的函数")\` 查影响面 → 在对话里写三问九项 → 写进 \`.3qa.md\` → 调 \`pipeline_step_done(step:"4_preflight", evidence:"...")\`
· 「开工锁」 → 调 \`pipeline_step_done(step:"1_lock", files:["要改的文件"], evidence:"...")\` 声明改动范围

**注意**：用 \`pwsh\` 写文件同样被拦（\`Set-Content\` / \`>\` 重定向 / \`New-Item\` 都算写操作）——**不要换工具绕过**，照流程把站补完。`);

  const done = { done: true, at: '', evidence: '' };
  writeTicket(workspaceDir, 's1', { _status_checked: true, steps: { '4_preflight': done, '1_lock': done } });
  expect(check('write', params)).toEqual({ blocked: false });
  expect(check('write', params, { sessionId: 's2' }).blocked).toBe(true);
});

it.each([
  [{ presetId: '' }, 'notProgramming'],
  [{ presetId: 'teacher' }, 'notProgramming'],
  [{ fastMode: true }, 'fastMode'],
  [{ workspaceDir: ' ' }, 'noWorkspace'],
])('lets every change pass with %j', (ctx, flag) => {
  expect(check('delete', { path: 'a.c' }, ctx)).toEqual({ blocked: false, [flag]: true });
});

it.each([
  ['write', { file_path: '开发文档/01-变更日志/2026-05-01.task.3QA.md' }, false],
  ['edit', { path: 'C:\\p\\变更日志-2026-05-01.md' }, false],
  ['write', { file_path: '2026-05-01.md' }, false],
  ['write', { file_path: '开发文档/readme.md' }, true],
  ['write', { file_path: 'v2026-05-01.md' }, true],
  ['copy', { from: 'a.3qa.md', to: 'src/main.c' }, false],
  ['copy', { from: 'src/main.c', to: 'a.3qa.md' }, true],
  ['delete', { path: 'src/main.c', file_path: 'a.3qa.md' }, true],
  ['move', { from: 'src/main.c', to: 'b.c', path: 'a.3qa.md' }, true],
  ['edit', { path: 'src/main.c', target: 'a.3qa.md' }, true],
  ['read', { path: 'a.c' }, false],
])('%s of %j before the first station: refused %j', (tool, params, blocked) => {
  expect(check(tool, params).blocked).toBe(blocked);
});

it.each([
  ['git status', 'readonly-cmd'],
  ['  GET-CONTENT a.txt', 'readonly-cmd'],
  ['python -c "import json; print(1)"', 'unknown-allow'],
  ["python -c 'print(1)'", 'readonly-cmd'],
  ['git log 2>$null', 'unknown-allow'],
  ['npm run build', 'unknown-allow'],
  ['node build.js 2>&1', 'unknown-allow'],
  ['dir > list.txt', 'redirect'],
  ['dir >> "列表.txt"', 'redirect'],
  ['git status; Set-Content a.txt x', 'write-cmdlet'],
  ['ls\nrm a', 'write-cmdlet'],
  ['Get-Content a | Out-File b', 'write-cmdlet'],
  ['wc -l README.md', 'write-cmdlet'],
  ['git add .', 'git-write'],
  ['git stash', 'git-write'],
  ['git stash pop', 'git-write'],
  ['git restore a.ts', 'git-write'],
  ['git stash list', 'unknown-allow'],
  ['git stash show -p', 'unknown-allow'],
  ['pnpm i', 'pkg-install'],
])('judges %j as %s', (command, reason) => {
  const writes = !['readonly-cmd', 'unknown-allow'].includes(reason);
  expect(_pwshWrites(command)).toMatchObject({ writes, reason });
});

it('names the word for which a command is refused', () => {
  expect(_pwshWrites('Get-Content README.md | Measure-Object').word).toBe('md');
});
