// How long a replayed click takes on the simulated desktop, from looking for its window to the click. Pauses are none
// of it.
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const STEPS = 20;
const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
const SEND = { x: 1700, y: 1000, width: 80, height: 30 };

const require = createRequire(import.meta.url);
const load = path => require(`../../dist/${path}.js`);

/** A chat as people see it: many lines, and a button at its end. */
function openChat() {
  const line = (name, x, y) => ({ controlType: 'Text', name, rect: { x, y, width: 700, height: 28 } });
  const lines = Array.from({ length: 60 }, (_, i) =>
    line(`第${i}条消息 Message ${i}`, 60 + (i % 2) * 800, 40 + 30 * (i >> 1)),
  );
  const send = { controlType: 'Button', name: '发送', rect: SEND };
  const names = { hwnd: 7, title: 'Chat', className: '', pid: 7, process: 'chat' };
  load('standin/desktop/state').setDesktop({
    windows: [{ ...names, rect: SCREEN, controls: [...lines, send] }],
  });
}

/** Windows tells of its windows within microseconds; elsewhere each question would start a script. */
function answerAtOnce() {
  const windows = {
    topLevelWindows: () => [7],
    foregroundWindow: () => 7,
    windowAt: () => 7,
    isWindow: () => true,
    isVisible: () => true,
    isMinimized: () => false,
    ownerOf: () => 0,
    blockerOf: () => 0,
    rootOwnerOf: () => 7,
    titleOf: () => 'Chat',
    classOf: () => '',
    processOf: () => 7,
    placeOf: () => SCREEN,
    show() {},
    bringForward() {},
  };
  load('app/modules/main/gui/system-calls').directly = ask => ask(windows);
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-replay-'));
  process.env.STANDIN_DESKTOP = join(folder, 'desktop.json');
  load('standin/register');
  const { log } = console;
  console.log = () => {};
  try {
    openChat();
    answerAtOnce();
    const { drawDesktop } = load('standin/desktop/picture');
    const { readDesktop } = load('standin/desktop/state');
    const { runSteps } = load('app/modules/main/replay/engine');
    const { x, y, width, height } = SEND;
    const framed = { x: x + 2, y: y + 2, width: width - 4, height: height - 4 };
    const picture = await drawDesktop(readDesktop(), framed).png().toBuffer();
    const anchor = { base64: picture.toString('base64'), width: framed.width, height: framed.height };

    const replay = async (searchRegion, method, count) => {
      const window = { windowHwnd: '7', windowTitle: 'Chat' };
      const step = { action: 'click', ...window, delayBefore: 0, anchor: { ...anchor, searchRegion } };
      const start = performance.now();
      const { steps } = await runSteps({ name: '', steps: Array(count).fill(step) });
      if (!steps.every(result => result.method === method)) throw new Error(`Not found by ${method}`);
      return performance.now() - start;
    };
    /** Without the first step, which waits for the helper's start. */
    const timeOf = async (searchRegion, method) =>
      ((await replay(searchRegion, method, STEPS + 1)) - (await replay(searchRegion, method, 1))) / STEPS;

    const nearby = { x: x - 150, y: y - 150, width: 380, height: 230 };
    return [
      {
        name: 'a click where its picture was',
        value: await timeOf(nearby, 'anchor_match'),
        unit: 'ms',
        limit: 100,
      },
      {
        name: 'a click elsewhere in a window of 1920 × 1080',
        value: await timeOf({ ...nearby, x: 100, y: 100 }, 'anchor_match_fullwin'),
        unit: 'ms',
        limit: 500,
      },
    ];
  } finally {
    console.log = log;
    rmSync(folder, { recursive: true });
  }
}
