// Unpacks a zip with the program that Windows has for it.
import { spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

export function unpack(archive, folder) {
  mkdirSync(folder, { recursive: true });
  const tar = join(process.env.SystemRoot, 'System32', 'tar.exe');
  const { status, error } = spawnSync(tar, ['-xf', archive, '-C', folder], { stdio: 'inherit' });
  if (status !== 0) throw new Error(`${tar} can't unpack ${archive}${error ? ` (${error.message})` : ''}`);
}
