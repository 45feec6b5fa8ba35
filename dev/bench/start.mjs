// How long the user waits between the splash and the page, and whether a start-up step holds the program up.
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../..', import.meta.url));
const require = createRequire(import.meta.url);
const RUNS = 3;

/** Runs a copy of the program that is configured for this cloud address, and answers what the probe noted. */
async function runProgram(home, cloudUrl) {
  cpSync(join(root, 'dist'), join(home, 'dist'), { recursive: true });
  symlinkSync(join(root, 'node_modules'), join(home, 'node_modules'));
  writeFileSync(join(home, 'dist', 'app', 'config.json'), JSON.stringify({ cloudUrl }));
  // Stands for the portable Node.js, which would now fetch a browser of 150 MB.
  mkdirSync(join(home, 'VQR', 'deps', 'node'), { recursive: true });
  writeFileSync(join(home, 'VQR', 'deps', 'node', 'node.exe'), '#!/bin/sh\n', { mode: 0o755 });
  const probe = fileURLToPath(new URL('start-probe.cjs', import.meta.url));
  const report = join(home, 'report');
  const { process: program, ended } = require(join(home, 'dist', 'standin', 'launch.js')).launch({
    env: {
      ...process.env,
      HOME: home,
      APPDATA: home,
      XDG_CONFIG_HOME: home,
      PROBE_REPORT: report,
      NODE_OPTIONS: `--require ${probe}`,
    },
  });
  program.stdout.resume();
  program.stderr.resume();
  await ended;
  return readFileSync(report, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
}

async function measureOnce(cloudUrl) {
  const home = mkdtempSync(join(tmpdir(), 'bench-start-'));
  const entries = await runProgram(home, cloudUrl);
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });

  const when = text => entries.find(({ line }) => line?.includes(text)).at;
  const ready = when('localfile://');
  const splashClosed = when('Splash 完成');
  const pauses = entries.filter(({ at, stood }) => stood && at > ready && at <= splashClosed);
  return {
    pageLoaded: when('页面加载完成 (') - splashClosed,
    longestPause: Math.max(0, ...pauses.map(({ stood }) => stood)),
    channelsReady: when('已启动') - splashClosed,
  };
}

/** The best of a few runs: whatever else the machine does can only add to a figure. */
export async function measure() {
  const { startCloud } = require('../../dist/standin/cloud/server.js');
  const cloud = await startCloud();
  const runs = [];
  for (let run = 0; run < RUNS; run++) runs.push(await measureOnce(cloud.url));
  await cloud.close();
  const best = figure => Math.min(...runs.map(run => run[figure]));
  return [
    { name: 'splash closed to page loaded', value: best('pageLoaded'), unit: 'ms', limit: 1000 },
    {
      name: 'longest pause of the event loop behind the splash',
      value: best('longestPause'),
      unit: 'ms',
      limit: 50,
    },
    { name: 'main window and all channels, in one stretch', value: best('channelsReady'), unit: 'ms' },
  ];
}
