// How long the program waits for other programs' windows and controls, with real windows in wine.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openDesktop } from '../wine/desktop.mjs';
import { environment, folder, prepare, run, windowsNode, windowsPath } from '../wine/prepare.mjs';

const probe = fileURLToPath(new URL('desktop-probe.cjs', import.meta.url));
const LIMIT_MS = 60_000;

export async function measure() {
  const obstacle = prepare();
  const { DISPLAY, close } = obstacle ? {} : await openDesktop();
  if (!DISPLAY) {
    console.log(`  Not measured${obstacle ? `, because ${obstacle}` : ''}.`);
    return [];
  }
  const report = join(folder, 'bench.json');
  rmSync(report, { force: true });
  run('wine', [windowsNode, windowsPath(probe), windowsPath(join(folder, 'program')), windowsPath(report)], {
    env: { ...environment, DISPLAY },
    timeout: LIMIT_MS,
  });
  run('wineserver', ['--kill']);
  close();
  if (!existsSync(report)) throw new Error('The probe did not reach its end');
  return JSON.parse(readFileSync(report, 'utf8'));
}
