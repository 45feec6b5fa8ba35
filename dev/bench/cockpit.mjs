// Whether a poll of the cockpit holds the main process up, in a repository of 10,000 files.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { timeBest } from '../time-work.mjs';

const require = createRequire(import.meta.url);
const FILES = 10_000;
const POLLS = 5;

/** Every file is in a commit; then some are changed. */
function growRepository(root, changed) {
  const git = (...args) => execFileSync('git', ['-C', root, ...args]);
  const write = (count, text) => {
    for (let file = 0; file < count; file++) writeFileSync(join(root, `${file % 100}`, `${file}.js`), text);
  };
  for (let folder = 0; folder < 100; folder++) mkdirSync(join(root, `${folder}`), { recursive: true });
  mkdirSync(join(root, '.vqr'));
  git('init', '-q');
  write(FILES, 'old');
  git('add', '-A');
  git('-c', 'user.name=x', '-c', 'user.email=x@example.com', 'commit', '-qm', 'first');
  write(changed, 'changed');
}

async function pollProject(cockpitStatus, changed) {
  const root = mkdtempSync(join(tmpdir(), 'bench-cockpit-'));
  try {
    growRepository(root, changed);
    // Where the system can't watch a whole tree, the first poll goes through all of its files.
    await cockpitStatus(root, {});
    const { answer, time, pause } = await timeBest(POLLS, () => cockpitStatus(root, {}));
    const { total } = answer.git.changes;
    if (total !== changed) throw new Error(`${total} changes found`);
    return [
      { name: `${changed} files changed: longest pause`, value: pause, unit: 'ms', limit: 50 },
      { name: `${changed} files changed: whole poll`, value: time, unit: 'ms' },
    ];
  } finally {
    rmSync(root, { recursive: true });
  }
}

export async function measure() {
  require('../../dist/standin/register.js');
  const { app } = require('electron');
  const { cockpitStatus } = require('../../dist/app/modules/main/brain/cockpit/cockpit-status.js');
  const { stop } = require('../../dist/app/modules/main/brain/brain-watch.js');
  const userData = mkdtempSync(join(tmpdir(), 'bench-data-'));
  app.setPath('userData', userData);
  try {
    return [...(await pollProject(cockpitStatus, 10)), ...(await pollProject(cockpitStatus, FILES))];
  } finally {
    stop();
    rmSync(userData, { recursive: true });
  }
}
