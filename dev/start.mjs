// `npm start`: installs and builds what is missing, then runs the program; without a configured cloud address, on a
// development cloud service that ends with it.
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { connect } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { install } from './install.mjs';

const CLOUD_PORT = 3456;
const root = fileURLToPath(new URL('..', import.meta.url));
const require = createRequire(import.meta.url);

/** Where the real shell runs: on Windows, whose first start fetches it, and wherever it has been installed. */
function findShell() {
  const isInstalled = existsSync(join(root, 'node_modules', 'electron', 'path.txt'));
  if (process.platform !== 'win32' && !isInstalled) return undefined;
  try {
    return require('electron');
  } catch (error) {
    console.warn(`The shell can't be had (${error.message}); a browser takes its place.`);
    return undefined;
  }
}

const answers = port =>
  new Promise(resolve => {
    const socket = connect(port, 'localhost');
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });

async function startCloud() {
  const { configuredCloudUrl } = require('../dist/app/modules/main/cloud-config');
  if (configuredCloudUrl() || (await answers(CLOUD_PORT))) return undefined;
  const cloud = await require('../dist/standin/cloud/server').startCloud({ port: CLOUD_PORT });
  console.log(`Development cloud: ${cloud.url}`);
  return cloud;
}

install();
const { buildIfStale } = await import('./build.mjs');
await buildIfStale();
const cloud = await startCloud();
const program = require('../dist/standin/launch').launch({ shell: findShell() });
program.process.stdout.pipe(process.stdout);
program.process.stderr.pipe(process.stderr);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => program.signal(signal));
process.exitCode = await program.ended;
await cloud?.close();
