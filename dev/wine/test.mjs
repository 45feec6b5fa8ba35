// `npm run test:windows [filters]`: runs the tests under a Windows Node.js in wine, where wine can be had.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { buildIfStale } from '../build.mjs';
import { makePowerShell } from '../powershell/make.mjs';
import { openDesktop } from './desktop.mjs';
import { environment, folder, prepare, run, windowsNode, windowsPath } from './prepare.mjs';
import { countsIn, isWhole, tellsOfFailure } from './report.mjs';

const root = fileURLToPath(new URL('../..', import.meta.url));
/** Each test is reported long before, also on a busy machine: now and then wine comes to a standstill. */
const STANDSTILL_MS = 600_000;

/** For whatever a test has left to end by itself, once all has been reported. */
const ENDING_MS = 30_000;
const LOOK_MS = 1000;

/** Answers the exit status of the tests; none when they had to be ended. */
async function endOf(tests, reportFile) {
  let seen;
  let ending;
  const watch = setInterval(() => {
    const report = readFileSync(reportFile, 'utf8');
    if (report === seen) return;
    seen = report;
    clearTimeout(ending);
    ending = setTimeout(() => tests.kill('SIGKILL'), isWhole(report) ? ENDING_MS : STANDSTILL_MS);
  }, LOOK_MS);
  const [status] = await once(tests, 'exit');
  clearInterval(watch);
  clearTimeout(ending);
  return status;
}

/** Answers the report of the tests and their exit status, if they came to their end. */
async function runTests(filters) {
  // What a run that was killed has left.
  run('wineserver', ['--kill']);
  const { DISPLAY, close } = await openDesktop();
  console.log('Running the tests under Windows...');
  // Through a file: a pipe from wine may stay open after the end.
  const reportFile = join(folder, 'report.txt');
  const output = openSync(reportFile, 'w');
  const limits = windowsPath(join(root, 'dev', 'wine', 'node.cjs')).replaceAll('\\', '/');
  const tests = spawn(
    'wine',
    [windowsNode, 'node_modules/vitest/vitest.mjs', 'run', '--no-color', '--reporter=dot', ...filters],
    {
      cwd: root,
      env: { ...environment, NODE_OPTIONS: `--require "${limits}"`, DISPLAY },
      stdio: ['ignore', output, output],
    },
  );
  closeSync(output);
  const status = await endOf(tests, reportFile);
  run('wineserver', ['--kill']);
  close();
  return { status, report: readFileSync(reportFile, 'utf8') };
}

/** Answers whether all is well: also when there is no Windows to test under, which it says. */
export async function testUnderWindows(filters = []) {
  const obstacle = prepare();
  if (obstacle) {
    console.log(`Windows: all tests skipped, because ${obstacle}.`);
    return true;
  }
  let { status, report } = await runTests(filters);
  if (status === null && !isWhole(report)) {
    console.log('Wine stood still. The tests run once more.');
    ({ status, report } = await runTests(filters));
  }
  const isWell = status === null ? isWhole(report) && !tellsOfFailure(report) : status === 0;
  if (!isWell) console.log(`${report}\nA test that can't run on Windows says so itself: see README.md.`);
  console.log(`Windows: ${countsIn(report) ?? 'the tests did not run'}`);
  return isWell;
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await Promise.all([buildIfStale(), makePowerShell()]);
  process.exitCode = (await testUnderWindows(process.argv.slice(2))) ? 0 : 1;
}
