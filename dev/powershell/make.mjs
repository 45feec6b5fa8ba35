// Makes the real PowerShell for the tests, from its own packages: for this machine, and for the Windows in wine. That
// takes a minute and 400 MB, so all checkouts share it.
import { execFile } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

export const VERSION = '7.6.9';
/** Counts up with each change to how it is made. */
const BUILD = 1;
const LIMIT_MS = 600_000;

const cache = process.env.XDG_CACHE_HOME || join(homedir(), '.cache');
/** In it `linux` and `windows` hold a `powershell`. The tests in wine are told where it is: there the home is another. */
export const powershellFolder =
  process.env.TEST_POWERSHELL ?? join(cache, 'velquor-desktop', `powershell-${VERSION}-${BUILD}`);

const sources = fileURLToPath(new URL('.', import.meta.url));

async function dotnet(...args) {
  try {
    await promisify(execFile)('dotnet', args, { timeout: LIMIT_MS });
  } catch (error) {
    if (error.code === 'ENOENT') throw new Error('there is no .NET SDK');
    throw new Error((error.stderr || error.stdout).trim().split('\n').at(-1));
  }
}

async function makeIn(folder) {
  const linux = join(folder, 'linux');
  await dotnet('tool', 'install', 'PowerShell', '--version', VERSION, '--tool-path', linux);
  symlinkSync('pwsh', join(linux, 'powershell'));

  const tool = join(linux, '.store', 'powershell', VERSION, 'powershell', VERSION, 'tools');
  const [framework] = readdirSync(tool);
  const libraries = join(tool, framework, 'any', 'win');
  const windows = join(folder, 'windows');
  const build = join(folder, 'build');
  const project = join(sources, 'powershell.csproj');
  await dotnet('publish', project, '-o', windows, '--artifacts-path', build, `-p:Libraries=${libraries}`);
  rmSync(build, { recursive: true });

  const copy = (from, to = '') => cpSync(from, join(windows, to), { recursive: true });
  // Those that depend on the system replace the general ones.
  for (const system of ['win-x64', 'win']) {
    const runtime = join(libraries, 'runtimes', system);
    for (const version of readdirSync(join(runtime, 'lib'))) copy(join(runtime, 'lib', version));
  }
  copy(join(libraries, 'runtimes', 'win-x64', 'native'));
  for (const part of ['Modules', 'Schemas', 'ref', 'en-US', 'powershell.config.json']) {
    copy(join(libraries, part), part);
  }
  copy(join(sources, 'Programs'), join('Modules', 'Programs'));
}

/** Where there is no SDK, or no network for the first time, it says so, and the tests that need it are skipped. */
export async function makePowerShell() {
  if (process.platform === 'win32' || existsSync(powershellFolder)) return;
  // Two may make it at once: the first to be ready stays.
  const own = `${powershellFolder}.${process.pid}`;
  try {
    console.log('Making PowerShell for the tests...');
    mkdirSync(own, { recursive: true });
    await makeIn(own);
    renameSync(own, powershellFolder);
  } catch (error) {
    if (existsSync(powershellFolder)) return;
    console.warn(`Nothing is tested with the real PowerShell, because ${error.message}`);
  } finally {
    rmSync(own, { recursive: true, force: true });
  }
}
