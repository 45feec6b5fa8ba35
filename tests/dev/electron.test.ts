// Linux only: a shell script takes the place of the system's own unpacker.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
// @ts-expect-error It runs before anything is built.
import { fetchElectron } from '../../dev/electron.mjs';
import { serveFiles } from '../file-server';

afterEach(() => vi.unstubAllEnvs());

it('fetches Electron, checks it, and unpacks it where its package looks for it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'electron-'));
  const file = (name: string) => join(folder, name);
  writeFileSync(file('electron.exe'), 'program');
  execFileSync('python3', ['-m', 'zipfile', '-c', 'archive.zip', 'electron.exe'], { cwd: folder });
  const archive = readFileSync(file('archive.zip'));
  const name = `electron-v1.2.3-win32-${process.arch}.zip`;
  const server = await serveFiles({ [`/v1.2.3/${name}`]: archive });
  vi.stubEnv('ELECTRON_MIRROR', `${server.url}/`);
  vi.stubEnv('electron_config_cache', file('cache'));
  vi.stubEnv('SystemRoot', folder);
  vi.spyOn(console, 'log').mockReturnValue();
  writeFileSync(file('package.json'), '{"version": "1.2.3"}');

  writeFileSync(file('checksums.json'), JSON.stringify({ [name]: '0'.repeat(64) }));
  await expect(fetchElectron(folder)).rejects.toThrow(name);
  const hash = createHash('sha256').update(archive).digest('hex');
  writeFileSync(file('checksums.json'), JSON.stringify({ [name]: hash }));
  await expect(fetchElectron(folder)).rejects.toThrow('tar.exe');
  expect(existsSync(file('path.txt'))).toBe(false);

  mkdirSync(file('System32'));
  writeFileSync(file('System32/tar.exe'), '#!/bin/sh\nexec python3 -m zipfile -e "$2" "$4"\n', {
    mode: 0o755,
  });
  expect(await fetchElectron(folder)).toBe(file('dist/electron.exe'));
  expect(readFileSync(file('dist/electron.exe'), 'utf8')).toBe('program');
  expect(readFileSync(file('path.txt'), 'utf8')).toBe('electron.exe');
  server.close();
});
