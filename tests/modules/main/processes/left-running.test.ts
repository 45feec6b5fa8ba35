import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';

/** Prints more than any pipe holds once the program has ended. */
const JOB = `
const { existsSync, writeFileSync } = require('node:fs');
process.stdout.on('error', () => {});
console.log('ready'.repeat(1000));
const timer = setInterval(() => {
  if (!existsSync('ended')) return;
  clearInterval(timer);
  process.stdout.write('x'.repeat(1e6), error => writeFileSync('result', error ? error.code : 'printed'));
}, 20);`;

const PROGRAM = `
const load = path => require(process.argv[2] + '/' + path);
const progress = ({ event }) => {
  if (event !== 'output') return;
  load('processes/left-running').handOutputsOver();
  process.exit();
};
load('shell-tool/exec-background').startBackground({ command: '"' + process.execPath + '" job.cjs', progress });`;

it('a background job goes on printing when the program has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'job-'));
  writeFileSync(join(folder, 'job.cjs'), JOB);
  writeFileSync(join(folder, 'program.cjs'), PROGRAM);
  const modules = join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'modules', 'main');
  expect(spawnSync(process.execPath, ['program.cjs', modules], { cwd: folder }).status).toBe(0);
  writeFileSync(join(folder, 'ended'), '');
  await vi.waitFor(() => expect(readFileSync(join(folder, 'result'), 'utf8')).toBe('printed'), 10_000);
});
