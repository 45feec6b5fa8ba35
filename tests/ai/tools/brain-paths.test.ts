import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { expect, it } from 'vitest';
import {
  legacyHint,
  memoryDir,
  observationsFile,
  projectFiles,
  telemetryFile,
  userGlobalFiles,
} from '../../../ai/tools/brain-paths';

it('names the entries of .vqr, and those of an older project where they still lie in ai', () => {
  const root = mkdtempSync(join(tmpdir(), 'project-'));
  mkdirSync(join(root, 'ai', 'memory'), { recursive: true });
  expect(telemetryFile(root)).toBe(join(root, '.vqr', 'telemetry.jsonl'));
  // The project's own: an entry written there would be lost from sight as soon as the brain has a folder.
  expect(memoryDir(root)).toBe(join(root, '.vqr', 'memory'));
  expect(legacyHint(root)).toBeUndefined();
  writeFileSync(join(root, 'ai', 'telemetry.jsonl'), '');
  expect(telemetryFile(root)).toBe(join(root, 'ai', 'telemetry.jsonl'));
  expect(memoryDir(root)).toBe(join(root, 'ai', 'memory'));
  expect(legacyHint(root)).toContain('telemetry.jsonl');
  mkdirSync(join(root, '.vqr'));
  writeFileSync(join(root, '.vqr', 'telemetry.jsonl'), '');
  expect(telemetryFile(root)).toBe(join(root, '.vqr', 'telemetry.jsonl'));
  expect(legacyHint(root)).toBeUndefined();
  expect(projectFiles(root).map(({ key, dir, gate }) => [key, dir, gate])).toEqual([
    ['preflight', undefined, undefined],
    ['selfcheck', undefined, undefined],
    ['assertions', true, undefined],
    ['gate', undefined, true],
  ]);
});

it("keeps one observation pool in the user's brain folder, inside and outside the desktop", () => {
  const inShell = join(app.getPath('userData'), 'brain');
  expect(observationsFile('/a')).toBe(join(inShell, 'G-observations.md'));
  expect(userGlobalFiles(inShell).map(({ file }) => file)).toContain(observationsFile('/b'));

  const module = join(import.meta.dirname, '../../../dist/ai/tools/brain-paths');
  const ask = (env: object) =>
    execFileSync(process.execPath, ['-p', `require(${JSON.stringify(module)}).observationsFile('/a')`], {
      env: { ...process.env, ...env },
      encoding: 'utf8',
    }).trim();
  expect(ask({ VQR_USER_BRAIN: '/brain' })).toBe(join('/brain', 'G-observations.md'));
  expect(ask({ VQR_USER_BRAIN: '' })).toBe(join(homedir(), '.vqr', 'brain', 'G-observations.md'));
});
