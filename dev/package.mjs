// `npm run package`: builds the Windows installer. VQR_CLOUD_URL names the cloud service that it connects to.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';
import { helperFiles } from './helpers.mjs';
import { addPowerShell } from './shipped-powershell.mjs';

// Installed programs run what they find there: on its way, nobody may put something else in its place.
const { VQR_CLOUD_URL = '' } = process.env;
if (VQR_CLOUD_URL && !/^(https:\/\/|http:\/\/(127\.0\.0\.1|localhost)(:\d+)?(\/|$))/i.test(VQR_CLOUD_URL)) {
  throw new Error(`VQR_CLOUD_URL must begin with https://, and not be ${VQR_CLOUD_URL}`);
}

// The programs that npm packages bring along are those of the system that they were installed on.
if (process.platform !== 'win32') throw new Error('The Windows installer can only be built on Windows.');

const root = new URL('..', import.meta.url);
if (!existsSync(new URL('public/js/chat-core.js', root))) {
  throw new Error(
    "The installer needs the cloud service's web front end in the folder public/: the ball can't chat without it.",
  );
}
await build();
const helpers = new URL('../dist/app/native/bin/', import.meta.url);
if (!helperFiles.every(file => existsSync(new URL(file, helpers)))) {
  throw new Error('The installer needs the desktop helpers, and so a C# compiler.');
}
await addPowerShell(fileURLToPath(new URL('dist/pwsh', root)));
const { DEFAULT_CLOUD_URL } = createRequire(import.meta.url)('../dist/app/settings.js');
const cloudUrl = (VQR_CLOUD_URL || DEFAULT_CLOUD_URL).replace(/\/+$/, '');
const config = new URL('../dist/app/config.json', import.meta.url);
const development = readFileSync(config);
writeFileSync(config, JSON.stringify({ cloudUrl }));
try {
  const { status } = spawnSync('npx', ['--yes', 'electron-builder@26', '--win'], {
    cwd: fileURLToPath(root),
    env: { ...process.env, VQR_CLOUD_URL: cloudUrl },
    stdio: 'inherit',
    shell: true,
  });
  process.exitCode = status ?? 1;
} finally {
  writeFileSync(config, development);
}
