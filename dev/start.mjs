// `npm start`: installs and builds what is missing, then runs the program; without a configured cloud address, on a
// development cloud service that ends with it.
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { fetchElectron } from './electron.mjs';
import { install } from './install.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const require = createRequire(import.meta.url);

/** On Windows the program runs on nothing else; elsewhere a browser takes its place, unless it has been installed. */
async function findElectron() {
  if (process.platform !== 'win32') {
    return existsSync(join(root, 'node_modules', 'electron', 'path.txt')) ? require('electron') : undefined;
  }
  try {
    return await fetchElectron();
  } catch (error) {
    console.error(`Electron is missing, and can't be fetched: ${error.message}`);
    console.error('It comes from GitHub. Another source can be named in the variable ELECTRON_MIRROR.');
    process.exit(1);
  }
}

const answers = port =>
  new Promise(resolve => {
    const socket = connect(port, 'localhost', () => resolve(socket.destroy()));
    socket.once('error', () => resolve(false));
  });

const hasChatPage = cloudUrl =>
  fetch(`${cloudUrl}/chat`, { signal: AbortSignal.timeout(5000) }).then(
    ({ ok }) => ok,
    () => false,
  );

async function startCloud() {
  const { readCloudUrl } = require('../dist/app/start-up/cloud-url');
  const { DEVELOPMENT_CLOUD_URL } = require('../dist/app/settings');
  if (readCloudUrl() !== DEVELOPMENT_CLOUD_URL) return undefined;
  const port = Number(new URL(DEVELOPMENT_CLOUD_URL).port);
  if (await answers(port)) {
    if (await hasChatPage(DEVELOPMENT_CLOUD_URL)) return undefined;
    console.error(
      `Another program holds port ${port}. End it, or name a cloud service as "cloudUrl" in app/config.json.`,
    );
    process.exit(1);
  }
  const cloud = await require('../dist/standin/cloud/server').startCloud({ port });
  console.log(`Development cloud: ${cloud.url}`);
  return cloud;
}

/**
 * On Windows a program that starts itself again does so out of sight: its copy is known by its file. So is what reads the
 * output of a server that the agent has started, which goes on: that alone gets its script in the command line.
 */
async function waitForCopy(electron) {
  const isCopy = `$_.ExecutablePath -eq '${electron.replaceAll("'", "''")}' -and $_.CommandLine -notlike '* -e *'`;
  const script = `@(Get-CimInstance Win32_Process | Where-Object { ${isCopy} }).Count -gt 0`;
  const isRunning = () =>
    spawnSync('powershell', ['-NoProfile', '-Command', script], { encoding: 'utf8' }).stdout.trim() ===
    'True';
  while (isRunning()) await sleep(2000);
}

install();
const { buildIfStale } = await import('./build.mjs');
await buildIfStale();
const electron = await findElectron();
const cloud = await startCloud();
if (!electron && !require('../dist/standin/electron/browser').hasScreen) {
  console.log('There is no display: the windows open unseen.');
}
const program = require('../dist/standin/launch').launch({ electron });
program.process.stdout.pipe(process.stdout);
program.process.stderr.pipe(process.stderr);
const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
for (const signal of signals) process.on(signal, program.signal);
process.exitCode = await program.ended;
for (const signal of signals) process.off(signal, program.signal);
if (electron && process.platform === 'win32') await waitForCopy(electron);
await cloud?.close();
