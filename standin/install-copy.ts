// Installs a copy of the built program in a home folder of its own, so that each run is configured for itself.
import { cpSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const dist = join(__dirname, '..');

/** What a running program puts beside the built files has Chinese names, and may go while it is being copied. */
const builtFiles = () => [
  ...readdirSync(dist).filter(name => name !== 'app'),
  ...readdirSync(join(dist, 'app'))
    .filter(name => /^[\w.-]+$/.test(name))
    .map(name => join('app', name)),
];

/** `config` is the text of the copy's `config.json`. On a bare machine the program installs what it needs. */
export function installCopy(config: string, { isBare = false } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'program-'));
  for (const name of builtFiles()) cpSync(join(dist, name), join(home, 'dist', name), { recursive: true });
  symlinkSync(join(dist, '..', 'node_modules'), join(home, 'node_modules'));
  writeFileSync(join(home, 'dist', 'app', 'config.json'), config);
  if (!isBare) layNode(join(home, 'VQR', 'deps', 'node'));

  const { launch } = require(join(home, 'dist', 'standin', 'launch.js')) as typeof import('./launch');
  return {
    home,
    launch: (env: NodeJS.ProcessEnv) =>
      launch({
        env: { ...process.env, HOME: home, APPDATA: home, XDG_CONFIG_HOME: home, ...env },
        installs: isBare,
      }),
  };
}

/** Stands for the portable Node.js, which would fetch a browser of 150 MB from the network. */
function layNode(folder: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'node.exe'), '#!/bin/sh\n', { mode: 0o755 });
}
