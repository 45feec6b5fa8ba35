// Fetches Electron's program for Windows, which npm doesn't bring along. Electron's own installer needs a runtime library
// that a fresh Windows lacks; what unpacks it here comes with the system.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { unpack } from './unpack.mjs';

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
  unpack(archive, dist);
  writeFileSync(note, PROGRAM);
  return join(dist, PROGRAM);
}
