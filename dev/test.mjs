// `npm test`: installs what is missing, builds, checks style and types, then runs the tests here and under Windows.
// With filters it runs only the tests that they name, and only here.
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { install, installSystemPackages } from './install.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const filters = process.argv.slice(2);

const run = (program, args) =>
  spawnSync(process.execPath, [`node_modules/${program}`, ...args], { cwd: root, stdio: 'inherit' })
    .status === 0;

function check(program, args) {
  if (!run(program, args)) process.exit(1);
}

install();
try {
  // For the C# of the program's scripts, which stays untested without it.
  installSystemPackages({ 'mono-mcs': 'mcs' });
} catch (error) {
  console.warn(error.message);
}
const { build } = await import('./build.mjs');
const { makePowerShell } = await import('./powershell/make.mjs');
await Promise.all([build(), makePowerShell()]);
check('typescript/bin/tsc', ['-p', 'tsconfig.tests.json']);
check('@biomejs/biome/bin/biome', ['check']);

const isWell = run('vitest/vitest.mjs', ['run', ...filters]);
const { testUnderWindows } = await import('./wine/test.mjs');
const isWellUnderWindows = process.platform === 'win32' || filters.length > 0 || (await testUnderWindows());
process.exitCode = isWell && isWellUnderWindows ? 0 : 1;
