// What the list of a conversation's media costs when there are very many.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { timeBest } from '../time-work.mjs';

const dist = fileURLToPath(new URL('../../dist/', import.meta.url));
const require = createRequire(import.meta.url);
const FILES = 100_000;

/** Half of them lie in one folder. */
function fill(folder) {
  for (let file = 0; file < FILES; file++) {
    const parent = join(folder, file % 2 ? 'all' : `${file % 100}`);
    if (file < 100) mkdirSync(parent, { recursive: true });
    writeFileSync(join(parent, `${file}.png`), '');
  }
}

export async function measure() {
  require(`${dist}standin/register.js`);
  const { setVideoOutBase } = require(`${dist}app/modules/main/data/rpa-paths.js`);
  const { listMedia } = require(`${dist}app/modules/main/media/sandbox-files.js`);
  const root = mkdtempSync(join(tmpdir(), 'bench-sandbox-'));
  try {
    fill(root);
    setVideoOutBase(root);
    const { time, pause } = await timeBest(3, listMedia);
    return [
      { name: '100,000 media files: longest pause', value: pause, unit: 'ms', limit: 50 },
      { name: '100,000 media files: whole list', value: time, unit: 'ms' },
    ];
  } finally {
    rmSync(root, { recursive: true });
  }
}
