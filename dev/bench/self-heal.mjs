// What a start pays for finding that nothing has to be installed.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);
const RUNS = 10;
const dist = fileURLToPath(new URL('../../dist/', import.meta.url));
const LOADED = [
  'splash/splash-window',
  'start-up/automation-browser',
  'modules/main/data/vqr-root',
  'modules/main/processes/env-path-guard',
  'modules/main/ipc/update',
];

/**
 * A start has loaded these modules by then. On a busy machine it also waits for its turn: only time that it worked
 * counts.
 */
const PROBE = `
  for (const name of ${JSON.stringify(LOADED)}) require('${dist}app/' + name);
  const [begin, work] = [performance.now(), process.cpuUsage()];
  const { selfHealBaseDeps } = require('${dist}app/modules/main/environment/deps-selfheal');
  const { selfHealPackDeps } = require('${dist}app/modules/main/environment/deps-selfheal-pkgs');
  selfHealBaseDeps({}).then(() => selfHealPackDeps({})).then(() => {
    const { user, system } = process.cpuUsage(work);
    console.log(Math.min(performance.now() - begin, (user + system) / 1000));
  });
`;

export async function measure() {
  const home = mkdtempSync(join(tmpdir(), 'installed-'));
  const env = { ...process.env, APPDATA: home };
  require(`${dist}standin/launch.js`).markInstalled(env);
  const args = ['--require', `${dist}standin/register.js`, '-e', PROBE];
  const runs = Array.from({ length: RUNS }, () => Number(execFileSync(process.execPath, args, { env })));
  rmSync(home, { recursive: true });
  return [{ name: 'start with everything installed', value: Math.min(...runs), unit: 'ms', limit: 20 }];
}
