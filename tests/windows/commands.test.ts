// Windows only: its command interpreter and its registry.
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { ProgressEvent } from '../../app/common/tool-types';
import { createPathGuard } from '../../app/modules/main/processes/env-path-guard';
import { runChild } from '../../app/modules/main/processes/run-child';
import { runScript } from '../../app/modules/main/processes/script-run-impl';
import { startBackground } from '../../app/modules/main/shell-tool/exec-background';

const folder = mkdtempSync(join(tmpdir(), 'commands-'));

it('runs scripts and gives their code and their text of code page 936', async () => {
  writeFileSync(join(folder, 'gbk.txt'), Buffer.from([0xd6, 0xd0, 0xce, 0xc4]));
  const script = join(folder, 'a b.cmd');
  writeFileSync(script, '@echo off\r\ntype "%~dp0gbk.txt"\r\necho %1\r\nexit /b 3\r\n');
  const { stdout, error } = await runScript({ path: script, args: '"x y"' });
  expect(stdout).toMatch(/^中文\s*"x y"/);
  expect(error).toBe('退出码 3');
});

it('runs background jobs', async () => {
  const events: ProgressEvent[] = [];
  startBackground({ command: 'echo %OS%& exit 4', cwd: folder, progress: event => void events.push(event) });
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ status: 'failed', exit_code: 4 }));
  expect(events.map(event => event['chunk']).join('')).toContain('Windows_NT');
});

it('starts no program that lies in the folder where it is to run', async () => {
  const project = mkdtempSync(join(tmpdir(), 'downloaded-'));
  copyFileSync(
    join(String(process.env['SystemRoot']), 'system32', 'hostname.exe'),
    join(project, 'node.exe'),
  );
  const told = 'process.env.NoDefaultCurrentDirectoryInExePath';
  vi.stubEnv('PATH', `${dirname(process.execPath)};${process.env['PATH']}`);
  const { stdout } = await runChild('node', ['-p', told], { cwd: project });
  vi.unstubAllEnvs();
  expect(stdout.trim()).toBe('undefined');
  // Batch files that call each other need it.
  writeFileSync(join(project, 'other.cmd'), '@echo called');
  expect((await runChild('other', [], { cwd: project, shell: true })).stdout.trim()).toBe('called');
});

it('ends a command whose time is up', async () => {
  const end = await runChild('ping -n 600 127.0.0.1', [], { shell: true, timeoutMs: 1000 });
  expect(end.exceeded).toBe('time');
});

it('answers when a command has ended, though a program that it opened goes on', async () => {
  const start = Date.now();
  const open = 'start /b cmd /c "ping -n 30 127.0.0.1 >nul"';
  expect(await runChild(`${open} & echo opened`, [], { shell: true })).toMatchObject({
    code: 0,
    stdout: expect.stringContaining('opened'),
  });
  expect(Date.now() - start).toBeLessThan(20_000);
});

it('repairs a damaged PATH out of the registry', () => {
  const env: NodeJS.ProcessEnv = { SystemRoot: 'C:\\windows', PATH: 'C:\\none' };
  const run = (program: string, args: string[]) => {
    const { status, stdout } = spawnSync(program, args);
    return { status, stdout: String(stdout) };
  };
  const host = { platform: 'win32', env, exists: existsSync, run, runBeside: runChild } as const;
  const report = createPathGuard(host).repairBaseEnv();
  expect(report).toMatchObject({ ok: true, corrupted: true, viaRegistry: true, comspecFixed: true });
  expect(env['PATH']).toMatch(/^C:\\windows;C:\\windows\\System32;.*;C:\\none$/i);
});
