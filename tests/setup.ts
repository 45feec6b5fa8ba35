// Every test file gets Electron's stand-in, the stand-ins for Windows commands and data folders of its own.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { app } from 'electron';
import { afterAll, afterEach, vi } from 'vitest';
import { closeBrowser } from '../standin/electron/browser';
import '../standin/register';
import './own-data-root.cjs';
import './patience.cjs';

if (process.platform !== 'win32') {
  const standins = join(import.meta.dirname, '..', 'dist', 'standin', 'bin');
  process.env['PATH'] = standins + delimiter + process.env['PATH'];
}

// Its own limit is one second, in which a busy machine may not even start a program.
const { waitFor } = vi;
vi.waitFor = (callback, options = 120_000) => waitFor(callback, options);

// Tests that only wait for other programs to end would keep the worker from hearing the runner, which gives up a minute later.
const { setImmediate: soon } = globalThis;
afterEach(() => new Promise<void>(resolve => void soon(resolve)));

// Whatever else a test file makes in the system's temporary folder goes with it, too.
const folder = mkdtempSync(join(tmpdir(), 'vqr-test-'));
process.env['TMPDIR'] = folder;
process.env['APPDATA'] = process.env['LOCALAPPDATA'] = mkdtempSync(join(folder, 'app-data-'));
const userData = mkdtempSync(join(folder, 'data-'));
app.setPath('userData', userData);
// By default recordings and their log lie in the program's folder, which all test files share.
writeFileSync(
  join(userData, 'vqr-user-config.json'),
  JSON.stringify({ rpaScriptsDir: join(userData, '录制') }),
);
afterAll(async () => {
  await closeBrowser();
  await rm(folder, { recursive: true, force: true, maxRetries: 20 });
});
