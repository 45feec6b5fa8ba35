// How long the user waits between the splash and the page, and whether a start-up step holds the program up.
import { spawn } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../..', import.meta.url));
const require = createRequire(import.meta.url);

/** Runs a copy of the program that is configured for this cloud address, and answers what the probe noted. */
async function runProgram(home, cloudUrl) {
  cpSync(join(root, 'dist'), join(home, 'dist'), { recursive: true });
  symlinkSync(join(root, 'node_modules'), join(home, 'node_modules'));
  writeFileSync(join(home, 'dist', 'app', 'config.json'), JSON.stringify({ cloudUrl }));
  // Stands for the portable Node.js, which would now fetch a browser of 150 MB.
  mkdirSync(join(home, 'VQR', 'deps', 'node'), { recursive: true });
  writeFileSync(join(home, 'VQR', 'deps', 'node', 'node.exe'), '#!/bin/sh\n', { mode: 0o755 });
  const probe = fileURLToPath(new URL('start-probe.cjs', import.meta.url));
  const program = spawn(
    process.execPath,
    [
      ...(process.env.PROF ? ['--cpu-prof', '--cpu-prof-dir=/tmp/prof'] : []),
      '-r',
      './dist/standin/register.js',
      '-r',
      probe,
      'dist/app/main.js',
    ],
    {
      cwd: home,
      env: {
        ...process.env,
        HOME: home,
        APPDATA: home,
        XDG_CONFIG_HOME: home,
        PATH: join(home, 'dist', 'standin', 'bin') + delimiter + process.env.PATH,
      },
      stdio: ['ignore', 'ignore', 'inherit', 'pipe'],
    },
  );
  const entries = [];
  for await (const line of createInterface({ input: program.stdio[3] })) entries.push(JSON.parse(line));
  return entries;
}

export async function measure() {
  const { startCloud } = require('../../dist/standin/cloud/server.js');
  const cloud = await startCloud();
  const home = mkdtempSync(join(tmpdir(), 'bench-start-'));
  try {
    const entries = await runProgram(home, cloud.url);
    const when = text => entries.find(({ line }) => line?.includes(text)).at;
    const splashClosed = when('Splash 完成');
    const started = when('已启动');
    const blocks = (from, to) =>
      Math.max(
        0,
        ...entries.filter(({ at, stood }) => stood && at > from && at <= to).map(({ stood }) => stood),
      );
    if (process.env.DEBUG)
      for (const e of entries)
        console.log(e.at.toFixed(0), e.stood?.toFixed(0) ?? e.line.trim().slice(0, 120));
    return [
      {
        name: 'splash closed to page loaded',
        value: when('页面加载完成 (') - splashClosed,
        unit: 'ms',
        limit: 1000,
      },
      {
        name: 'longest pause behind the splash',
        value: blocks(when('localfile://'), splashClosed),
        unit: 'ms',
        limit: 50,
      },
      { name: 'main window and all channels, in one stretch', value: started - splashClosed, unit: 'ms' },
    ];
  } finally {
    await cloud.close();
    rmSync(home, { recursive: true, force: true });
  }
}
