// Whether the largest web page and a conversation's folder of 100,000 files hold the main process up.
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { timeBest } from '../time-work.mjs';

const require = createRequire(import.meta.url);
const ROUNDS = 5;
const FILES = 100_000;

const PAGES = {
  'ordinary page': '<div class="x"><p>Some <b>words</b> with a <a href="/x">link</a> &amp; more.</p></div>\n',
  'page of unclosed tags': '<script ><title><p ',
};

async function longestPause(name, work) {
  const { answer, time, pause } = await timeBest(ROUNDS, work);
  if (!answer.success) throw new Error(`${name} failed`);
  return [
    { name: `${name}: longest pause`, value: pause, unit: 'ms', limit: 50 },
    { name: `${name}: whole call`, value: time, unit: 'ms' },
  ];
}

export async function measure() {
  require('../../dist/standin/register.js');
  const { setVideoOutBase } = require('../../dist/app/modules/main/data/rpa-paths.js');
  const { executeTool } = require('../../dist/app/modules/main/tools/index.js');
  const pages = Object.values(PAGES).map(piece => `<html>${piece.repeat(5_200_000 / piece.length)}`);
  const server = createServer(({ url }, reply) => reply.end(pages[Number(url.slice(1))])).listen(0);
  await once(server, 'listening');
  const folder = mkdtempSync(join(tmpdir(), 'bench-sandbox-'));
  const results = [];
  try {
    for (const [position, name] of Object.keys(PAGES).entries()) {
      const url = `http://localhost:${server.address().port}/${position}`;
      results.push(...(await longestPause(`5 MB, ${name}`, () => executeTool('web_fetch', { url }))));
    }
    for (let file = 0; file < FILES; file++) {
      if (file < 100) mkdirSync(join(folder, `${file}`));
      writeFileSync(join(folder, `${file % 100}`, `picture-${file}.png`), '');
    }
    setVideoOutBase(folder);
    results.push(...(await longestPause(`${FILES} files`, () => executeTool('sandbox_ls', {}))));
  } finally {
    server.close().closeAllConnections();
    rmSync(folder, { recursive: true });
  }
  return results;
}
