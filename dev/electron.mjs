// Fetches Electron's program for Windows, which npm doesn't bring along. Electron's own installer needs a runtime library
// that a fresh Windows lacks; what unpacks it here comes with the system.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const PROGRAM = 'electron.exe';

/** Answers where the program lies. The `electron` package finds it there, too. */
export async function fetchElectron(
  folder = fileURLToPath(new URL('../node_modules/electron/', import.meta.url)),
) {
  const dist = join(folder, 'dist');
  const note = join(folder, 'path.txt');
  if (existsSync(note)) return join(dist, PROGRAM);

  const read = file => JSON.parse(readFileSync(join(folder, file), 'utf8'));
  const { version } = read('package.json');
  console.log(`Fetching Electron ${version} ...`);
  const { downloadArtifact } = await import('@electron/get');
  const archive = await downloadArtifact({
    version,
    artifactName: 'electron',
    platform: 'win32',
    arch: process.arch,
    checksums: read('checksums.json'),
    cacheRoot: process.env.electron_config_cache,
  });
  mkdirSync(dist, { recursive: true });
  const tar = join(process.env.SystemRoot, 'System32', 'tar.exe');
  const { status, error } = spawnSync(tar, ['-xf', archive, '-C', dist], { stdio: 'inherit' });
  if (status !== 0) throw new Error(`${tar} can't unpack ${archive}${error ? ` (${error.message})` : ''}`);
  writeFileSync(note, PROGRAM);
  return join(dist, PROGRAM);
}
