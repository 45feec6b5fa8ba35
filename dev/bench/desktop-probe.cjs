// Runs under Windows: `desktop-probe <installed program> <report>` measures with the program's own modules.
const { spawn } = require('node:child_process');
const { writeFileSync } = require('node:fs');
const { join } = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');

const [, , program, report] = process.argv;
const TITLE = 'Bench';
const ROUNDS = 200;

require('../../dist/standin/register.js');
const load = name => require(join(program, 'app', 'modules', 'main', 'gui', `${name}.js`));

async function meanTime(act) {
  // The first rounds compile the code.
  for (let round = 0; round < 20; round++) await act();
  const start = performance.now();
  for (let round = 0; round < ROUNDS; round++) await act();
  return (performance.now() - start) / ROUNDS;
}

async function measure() {
  const { listWindows } = load('window-target');
  const host = load('rpa_replay_host');
  const window = spawn(join(program, 'window.exe'), [TITLE, '100', '100'], { stdio: 'ignore' });
  while (!(await host.findWindow(TITLE))) await sleep(50);

  const save = { windowTitle: TITLE, controlType: 'ControlType.Button', name: 'Save', path: [1] };
  const rows = [
    ['windows listed', 5, () => listWindows().length > 0],
    ['control found by the running helper', 10, () => host.findElement(save)],
    ['click by the running helper', 5, () => host.click(404, 363)],
  ];
  const figures = [];
  for (const [name, limit, act] of rows) {
    if (!(await act())) throw new Error(`Nothing for: ${name}`);
    figures.push({ name, value: await meanTime(act), unit: 'ms', limit });
  }
  writeFileSync(report, JSON.stringify(figures));
  host.dispose();
  window.kill();
}

measure().finally(() => process.exit());
