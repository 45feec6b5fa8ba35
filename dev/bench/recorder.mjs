// What a recording costs while the pointer moves, and how soon the frame is on the element below it. The helpers are
// scripts here, and the calls of windows are noted, not drawn.
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const require = createRequire(import.meta.url);
const RECORDING_MS = 5000;

/** A thousand moves a second, and an element 20 ms after each question, named by the time of the answer. */
const HELPERS = `#!/usr/bin/env node
const say = line => process.stdout.write(line + '\\n');
process.stdin.on('end', () => process.exit()).resume();
if (process.argv.join().includes('rpa_hook')) {
  const start = performance.now();
  let moves = 0;
  setInterval(() => {
    for (; moves < performance.now() - start; moves++) say('MOVE|' + (moves % 1900) + ',500');
  }, 1);
} else {
  require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
    const [, x, y] = line.split(' ').map(Number);
    const answer = () => say('ELEM|' + JSON.stringify({
      name: String(Date.now()), controlType: 'ControlType.Button', processId: 7, hwnd: 0, path: [1, 2],
      rect: { x, y, w: 120, h: 40 }, windowHwnd: 9, windowRect: { x: 0, y: 0, w: 900, h: 700 }, windowTitle: 'Window',
    }));
    setTimeout(answer, 20);
  });
}`;

const delays = [];

/** Notes how old an answer is when its frame is in place. */
class Window extends EventEmitter {
  webContents = Object.assign(new EventEmitter(), {
    getOSProcessId: () => 1,
    send: (channel, label) => channel === 'rpa-hl' && label.name && delays.push(Date.now() - label.name),
  });
  isVisible = () => true;
  isDestroyed = () => false;
  isMinimized = () => false;
  loadFile = async () => {};
  getNativeWindowHandle = () => Buffer.alloc(8);
}
for (const name of [
  'blur',
  'destroy',
  'hide',
  'minimize',
  'setAlwaysOnTop',
  'setBounds',
  'setIgnoreMouseEvents',
])
  Window.prototype[name] = () => {};

function recorderOf(userData) {
  require('../../dist/standin/register.js');
  const electron = require('electron');
  electron.app.setPath('userData', userData);
  const display = electron.screen.getPrimaryDisplay();
  const screen = {
    getPrimaryDisplay: () => display,
    getAllDisplays: () => [display],
    getDisplayNearestPoint: () => display,
    dipToScreenPoint: point => point,
  };
  require.cache[require.resolve('electron')].exports = { ...electron, BrowserWindow: Window, screen };
  return require('../../dist/app/modules/main/recorder/index.js');
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-recorder-'));
  writeFileSync(join(folder, 'powershell'), HELPERS, { mode: 0o755 });
  Object.assign(process.env, { PATH: folder + delimiter + process.env.PATH, VQR_NATIVE_DEBUG: '1' });
  const recorder = recorderOf(folder);
  try {
    recorder.init(new Window());
    recorder.start();
    // Until both helpers run and the code is compiled.
    while (delays.length < 20) await sleep(50);
    delays.length = 0;
    const before = process.cpuUsage();
    await sleep(RECORDING_MS);
    const { user, system } = process.cpuUsage(before);
    const load = (user + system) / 10 / RECORDING_MS;
    const frames = delays.toSorted((a, b) => a - b);
    await recorder.stop();
    return [
      { name: '1,000 moves a second: load of one core', value: load, unit: '%', limit: 10 },
      { name: 'frame in place after the answer, at worst', value: frames.at(-1), unit: 'ms', limit: 50 },
      { name: 'frames placed a second', value: frames.length / (RECORDING_MS / 1000), unit: '' },
    ];
  } finally {
    rmSync(folder, { recursive: true });
  }
}
