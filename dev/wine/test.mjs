// `npm run test:windows [filters]`: runs the tests under a Windows Node.js in wine, where wine can be had.
import { spawnSync } from 'node:child_process';
import { closeSync, openSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { buildIfStale } from '../build.mjs';
import { makePowerShell } from '../powershell/make.mjs';
import { openDesktop } from './desktop.mjs';
import { environment, folder, prepare, run, windowsNode, windowsPath } from './prepare.mjs';

const root = fileURLToPath(new URL('../..', import.meta.url));
/** Only for wine that hangs: on a busy machine the tests may take half an hour. */
const LIMIT_MS = 3_600_000;

/** "1 failed | 755 passed | 49 skipped (805)" -> "755 passed, 1 failed, 49 skipped" */
function countsIn(report) {
  const [, line] = /^ +Tests +(.*)$/m.exec(report) ?? [];
  if (!line) return undefined;
  const count = kind => new RegExp(`(\\d+) ${kind}`).exec(line)?.[1] ?? 0;
  return ['passed', 'failed', 'skipped'].map(kind => `${count(kind)} ${kind}`).join(', ');
}

/** Answers whether all is well: also when there is no Windows to test under, which it says. */
export async function testUnderWindows(filters = []) {
  const obstacle = prepare();
  if (obstacle) {
    console.log(`Windows: all tests skipped, because ${obstacle}.`);
    return true;
  }
  // What a run that was killed has left.
  run('wineserver', ['--kill']);
  const { DISPLAY, close } = await openDesktop();
  console.log('Running the tests under Windows...');
  // Through a file: a pipe from wine may stay open after the end.
  const reportFile = join(folder, 'report.txt');
  const output = openSync(reportFile, 'w');
  const limits = windowsPath(join(root, 'dev', 'wine', 'node.cjs')).replaceAll('\\', '/');
  const { status, error } = spawnSync(
    'wine',
    [windowsNode, 'node_modules/vitest/vitest.mjs', 'run', '--no-color', '--reporter=dot', ...filters],
    {
      cwd: root,
      env: { ...environment, NODE_OPTIONS: `--require "${limits}"`, DISPLAY },
      stdio: ['ignore', output, output],
      timeout: LIMIT_MS,
      killSignal: 'SIGKILL',
    },
  );
  closeSync(output);
  run('wineserver', ['--kill']);
  close();
  const report = readFileSync(reportFile, 'utf8');
  if (status !== 0) console.log(`${report}\nA test that can't run on Windows says so itself: see README.md.`);
  console.log(`Windows: ${countsIn(report) ?? error?.message ?? 'the tests did not run'}`);
  return status === 0;
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await Promise.all([buildIfStale(), makePowerShell()]);
  process.exitCode = (await testUnderWindows(process.argv.slice(2))) ? 0 : 1;
}
