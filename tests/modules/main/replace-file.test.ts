import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { replaceFile, replaceFileSync } from '../../../app/modules/main/replace-file';

describe.each([
  ['replaceFile', replaceFile],
  ['replaceFileSync', async (...args: Parameters<typeof replaceFileSync>) => replaceFileSync(...args)],
])('%s', (_name, replace) => {
  const folder = mkdtempSync(join(tmpdir(), 'replace-'));

  it('replaces the file behind a link, keeps its rights and leaves nothing beside it', async () => {
    const file = join(folder, 'a.txt');
    const link = join(folder, 'link');
    writeFileSync(file, 'old');
    chmodSync(file, 0o640);
    symlinkSync(file, link);
    await replace(link, '新的');
    expect(readFileSync(file, 'utf8')).toBe('新的');
    expect(statSync(file).mode & 0o777).toBe(0o640);
    expect(readdirSync(folder).sort()).toEqual(['a.txt', 'link']);
  });

  it('fails without a trace when the folder is missing', async () => {
    await expect(replace(join(folder, 'none', 'b.txt'), 'x')).rejects.toThrow(/ENOENT/);
  });
});
