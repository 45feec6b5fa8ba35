// Model downloads: several GB that are killed again and again must arrive whole, in little memory, and without a flood
// of messages.
import { spawn } from 'node:child_process';
import { createHash, randomBytes, randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, mkdtempSync, rmSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';

const GIGABYTE = 1024 ** 3;
const SIZE = 4 * GIGABYTE + 12_345;
const KILLS = 8;

const dist = fileURLToPath(new URL('../../dist/', import.meta.url));

/** Tells how much memory it took at most and how many messages came in the busiest second. */
const DOWNLOAD = `
  const { createModelShared } = require('${dist}app/modules/main/engines/model-shared');
  const [url, destPath] = process.argv.slice(1);
  const times = [];
  createModelShared({}).downloadWithResume({ key: '', url, destPath, onProgress: () => times.push(Date.now()) })
    .then(({ success }) => {
      const busiest = Math.max(...times.map(from => times.filter(at => at >= from && at < from + 1000).length));
      console.log(JSON.stringify({ success, memory: process.resourceUsage().maxRSS / 1024, busiest }));
      process.exit();
    });`;

/** Mostly a hole, with something to tell its places apart. */
async function writeModel(file) {
  const handle = await open(file, 'w');
  for (let place = 0; place < SIZE; place += 1024 ** 2 + 7) await handle.write(randomBytes(64), 0, 64, place);
  await handle.truncate(SIZE);
  await handle.close();
}

async function hashOf(file) {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'download-'));
  const [model, copy] = [join(folder, 'model'), join(folder, 'copy')];
  await writeModel(model);
  const server = createServer((request, reply) => {
    const start = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0);
    reply.writeHead(start > 0 ? 206 : 200, {
      'Content-Length': SIZE - start,
      'Content-Range': `bytes ${start}-${SIZE - 1}/${SIZE}`,
    });
    pipeline(createReadStream(model, { start }), reply).catch(() => {});
  }).listen(0);
  await once(server, 'listening');

  const begin = () =>
    spawn(
      process.execPath,
      [
        '--require',
        join(dist, 'standin', 'register.js'),
        '-e',
        DOWNLOAD,
        `http://localhost:${server.address().port}/model`,
        copy,
      ],
      { env: { PATH: process.env.PATH }, stdio: ['ignore', 'pipe', 'inherit'] },
    );
  const sizeOfCopy = () => statSync(copy, { throwIfNoEntry: false })?.size ?? 0;
  try {
    for (let kills = 0; kills < KILLS; kills++) {
      const until = sizeOfCopy() + randomInt(Math.floor(SIZE / 2 / KILLS));
      const child = begin();
      while (sizeOfCopy() <= until) await new Promise(resolve => setTimeout(resolve, 1));
      child.kill('SIGKILL');
      await once(child, 'close');
    }
    const resumed = sizeOfCopy();
    const child = begin();
    const { success, memory, busiest } = JSON.parse(String((await once(child.stdout, 'data'))[0]));
    const isWhole = success && (await hashOf(copy)) === (await hashOf(model));
    return [
      {
        name: `${KILLS} kills, then the rest: files that differ`,
        value: isWhole ? 0 : 1,
        unit: 'files',
        limit: 0,
      },
      { name: 'there before the last start', value: resumed / GIGABYTE, unit: 'GB' },
      { name: 'memory for the rest', value: memory, unit: 'MB', limit: 160 },
      { name: 'messages in the busiest second', value: busiest, unit: '', limit: 10 },
    ];
  } finally {
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true });
  }
}
