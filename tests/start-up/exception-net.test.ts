import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';

const dist = join(import.meta.dirname, '..', '..', 'dist', 'app');

it('goes on quietly when nobody reads the console any more', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'logs-'));
  const script = `
    require(${JSON.stringify(join(dist, 'common', 'logger.js'))}).setupLogger({ LOG_DIR: ${JSON.stringify(folder)} });
    require(${JSON.stringify(join(dist, 'start-up', 'exception-net.js'))}).logUncaughtErrors();
    process.stdin.resume().once('end', () => {
      console.log('first');
      setTimeout(() => { console.log('last'); setTimeout(() => process.exit(0), 50); }, 50);
    });`;
  const program = spawn(process.execPath, ['-e', script]);
  program.stdout.destroy();
  program.stderr.destroy();
  program.stdin.end();
  expect(await once(program, 'exit')).toEqual([0, null]);
  const [name] = readdirSync(folder);
  expect(readFileSync(join(folder, name!), 'utf8').trimEnd().split('\n')).toHaveLength(2);
});
