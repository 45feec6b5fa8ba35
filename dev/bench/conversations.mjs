// What a list of 10,000 conversations costs, and what a change of one of them.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { timeBest } from '../time-work.mjs';

const require = createRequire(import.meta.url);
const CONVERSATIONS = 10_000;
const RUNS = 5;

function fill(folder) {
  mkdirSync(folder);
  const at = new Date().toISOString();
  for (let number = 0; number < CONVERSATIONS; number++) {
    const lines = [
      { at, meta: { title: `对话 ${number}`, model: 'some-model' } },
      { at, event: 'a' },
    ];
    writeFileSync(join(folder, `${number}.jsonl`), lines.map(line => `${JSON.stringify(line)}\n`).join(''));
  }
}

export async function measure() {
  require('../../dist/standin/register.js');
  const store = require('../../dist/app/modules/main/data/session-store.js');
  const userData = mkdtempSync(join(tmpdir(), 'bench-conversations-'));
  require('electron').app.setPath('userData', userData);
  fill(join(userData, 'sessions'));
  let number = 0;
  const works = {
    'listed from the logs alone': () => store.rebuildIndex(),
    listed: () => store.listSessions(),
    'one more event, listed again': async () => {
      await store.appendEvents(`${number++}`, ['b']);
      await store.listSessions();
    },
    'one deleted': () => store.deleteSession(`${number++}`),
  };
  try {
    const rows = [];
    for (const [name, work] of Object.entries(works)) {
      const { time, pause } = await timeBest(RUNS, work);
      rows.push(
        { name, value: time, unit: 'ms' },
        { name: `${name}: longest pause`, value: pause, unit: 'ms', limit: 50 },
      );
    }
    return rows;
  } finally {
    rmSync(userData, { recursive: true });
  }
}
