// Makes the programs in `native/bin`, which see and use the desktop: from their C# sources on Windows, elsewhere
// stand-ins that work on a simulated desktop.
import { execFile } from 'node:child_process';
import { chmodSync, copyFileSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

const sources = fileURLToPath(new URL('../app/native/', import.meta.url));
const standin = fileURLToPath(new URL('../standin/desktop/helper', import.meta.url));

/** Program -> the class that it starts with. */
export const HELPERS = { uia: 'Uia', hook: 'Hook', replay: 'Replay', capture: 'Capture', type: 'Typing' };
export const helperFiles = Object.keys(HELPERS).map(name => `${name}.exe`);

const isWindows = process.platform === 'win32';
/** Every Windows has the first; Debian has the other, which is stricter here. */
export const compiler = isWindows
  ? join(process.env.SystemRoot, 'Microsoft.NET', 'Framework64', 'v4.0.30319', 'csc.exe')
  : 'mcs';
const options = isWindows ? ['-nologo'] : ['-langversion:5', '-warnaserror'];

/** Fails where there is no compiler, and for every mistake in the sources. */
export async function compileHelpers(folder, programs = HELPERS) {
  mkdirSync(folder, { recursive: true });
  const files = readdirSync(sources).filter(file => file.endsWith('.cs'));
  const common = [...options, '-optimize+', '-r:System.Core.dll', ...files.map(file => join(sources, file))];
  const compile = ([name, main]) =>
    promisify(execFile)(compiler, [`-main:${main}`, `-out:${join(folder, `${name}.exe`)}`, ...common]);
  await Promise.all(Object.entries(programs).map(compile));
}

export async function buildHelpers(folder) {
  if (!isWindows) {
    mkdirSync(folder, { recursive: true });
    for (const file of helperFiles) {
      copyFileSync(standin, join(folder, file));
      chmodSync(join(folder, file), 0o755);
    }
  } else if (existsSync(compiler)) await compileHelpers(folder);
  else console.warn('The desktop helpers are left out: there is no C# compiler. PowerShell does their work.');
}
