// `npm test`: installs what is missing, builds, checks style and types, then runs the tests.
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { install } from './install.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const filters = process.argv.slice(2);

function run(program, args) {
  const { status } = spawnSync(process.execPath, [`node_modules/${program}`, ...args], {
    cwd: root,
    stdio: 'inherit',
  });
  if (status !== 0) process.exit(status ?? 1);
}

install();
const { build } = await import('./build.mjs');
await build();
run('typescript/bin/tsc', ['-p', 'tsconfig.tests.json']);
run('@biomejs/biome/bin/biome', ['check']);
if (process.platform === 'win32') throw new Error('The tests run commands of Linux: run them in WSL.');
run('vitest/vitest.mjs', ['run', ...filters]);
