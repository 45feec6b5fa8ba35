// How long the user waits for the page, phase by phase, and whether a start-up step holds the program up.
import { readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);
const RUNS = 3;

/** Runs a copy of the program, and answers what the probe noted. */
async function runProgram({ home, launch }) {
  const probe = fileURLToPath(new URL('start-probe.cjs', import.meta.url));
  const report = join(home, 'report');
  const { process: program, ended } = launch({
    PROBE_REPORT: report,
    NODE_OPTIONS: `--require ${probe}`,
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
  const { installCopy } = require('../../dist/standin/install-copy.js');
  const copy = installCopy(JSON.stringify({ cloudUrl }));
  const entries = await runProgram(copy);
  rmSync(copy.home, { recursive: true, force: true, maxRetries: 5 });

  const when = text => entries.find(({ line }) => line?.includes(text)).at;
  const ready = when('localfile://');
  const splashClosed = when('Splash 完成');
  const pageLoaded = when('页面加载完成 (');
  const pauses = entries.filter(({ at, stood }) => stood && at > ready && at <= splashClosed);
  return {
    ready,
    splash: splashClosed - ready,
    pageLoaded: pageLoaded - splashClosed,
    whole: pageLoaded,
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
    { name: 'program started to shell ready', value: best('ready'), unit: 'ms' },
    { name: 'splash, with the pauses that let people read it', value: best('splash'), unit: 'ms' },
    { name: 'splash closed to page loaded', value: best('pageLoaded'), unit: 'ms', limit: 1000 },
    { name: 'whole start', value: best('whole'), unit: 'ms' },
    {
      name: 'longest pause of the event loop behind the splash',
      value: best('longestPause'),
      unit: 'ms',
      limit: 50,
    },
    { name: 'main window and all channels, in one stretch', value: best('channelsReady'), unit: 'ms' },
  ];
}
