import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
// @ts-expect-error The build runs before there are types.
import { removeStale } from '../../dev/build.mjs';

it('removes modules that left the sources, and nothing that the program has written', async () => {
  const dist = mkdtempSync(join(tmpdir(), 'dist-'));
  const files = ['app/main.js', 'app/old.js', 'app/logs/cdp-port.txt', 'app/录制/步骤.json'];
  for (const file of files) {
    mkdirSync(dirname(join(dist, file)), { recursive: true });
    writeFileSync(join(dist, file), '');
  }
  await removeStale(['app/main.ts'], dist);
  expect(files.filter(file => existsSync(join(dist, file)))).toEqual(
    files.filter(file => file !== 'app/old.js'),
  );
});
