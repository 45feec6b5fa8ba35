// How long pages stand still: the ball while it writes a long answer, the recorder's panel with each step of a long
// recording, and the chat when a step has answered very much.
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../dist/standin/find-browser.js';

const LIMIT_MS = 50;
const pathOf = name => fileURLToPath(new URL(`../../${name}`, import.meta.url));

/** In each page: how long a change takes together with the frame that shows it. */
const CLOCK = `
  const frameOf = change => new Promise(resolve => {
    const { port1, port2 } = new MessageChannel();
    let changing;
    // Asked for first, this comes before whatever the change asks for.
    requestAnimationFrame(() => {
      const start = performance.now();
      port1.onmessage = () => resolve(changing + performance.now() - start);
      port2.postMessage('');
    });
    const start = performance.now();
    change();
    changing = performance.now() - start;
  });
  /** Whatever else the machine does can only add to a figure. */
  const leastFrame = async change => {
    const frames = [];
    for (let round = 0; round < 20; round++) frames.push(await frameOf(change));
    return Math.min(...frames);
  };`;

const ANSWER = ['## 标题', '一段**很长**的话，里面有 `代码`。', '', '- 一', '- 二', ''];

async function wordsOfLongAnswer(page, lines) {
  await page.goto(`file://${pathOf('dist/app/renderer/assistant-ball.html')}?ball=1`);
  await page.waitForFunction('typeof beginAnswer !== "undefined"');
  const text = Array.from({ length: lines }, (_, line) => `${ANSWER[line % ANSWER.length]}\n`).join('');
  return page.evaluate(`(async () => {
    ${CLOCK}
    ballUI.openPanel();
    newSession();
    const write = beginAnswer(currentConversation.targetId);
    await frameOf(() => write(${JSON.stringify(text)}));
    return leastFrame(() => write('又一个词 '));
  })()`);
}

async function stepsOfLongRecording(page, steps) {
  await page.addInitScript(`recorder = {
    invoke: async () => ({ success: false }),
    on: (channel, listener) => { tell = listener; },
  }`);
  await page.goto(`file://${pathOf('dist/app/renderer/recorder/panel/index.html')}`);
  const picture = readFileSync(pathOf('app/splash/logo-white.png')).toString('base64');
  return page.evaluate(`(async () => {
    ${CLOCK}
    let index = 0;
    const addStep = () => {
      index++;
      tell({ event: 'step', data: { index, action: 'click', x: 1, y: 2, windowTitle: '微信' } });
      tell({ event: 'step-anchor', data: { index, anchorBase64: '${picture}' } });
    };
    while (index < ${steps}) addStep();
    await frameOf(() => {});
    return leastFrame(addStep);
  })()`);
}

/** The view alone, without the program and the service behind it. */
const withoutDesktop = {
  name: 'without-desktop',
  setup: ({ onLoad }) =>
    onLoad({ filter: /front-end.desktop\.ts$/ }, () => ({ contents: 'export const desktop = {};' })),
};

async function longResult(page, lines) {
  const { outputFiles } = await build({
    entryPoints: [pathOf('standin/cloud/front-end/result-view.ts')],
    ...{ bundle: true, write: false, format: 'iife', globalName: 'view' },
    plugins: [withoutDesktop],
  });
  await page.goto('about:blank');
  for (const name of ['vqr-theme', 'chat']) {
    await page.addStyleTag({ path: pathOf(`standin/cloud/site/public/css/${name}.css`) });
  }
  await page.addScriptTag({ content: outputFiles[0].text });
  return page.evaluate(`(async () => {
    ${CLOCK}
    const stdout = Array.from({ length: ${lines} }, (_, line) => line + ': 一行输出 some words of a long output').join('\\n');
    return leastFrame(() => document.body.replaceChildren(view.resultView({ success: true, stdout })));
  })()`);
}

export async function measure() {
  const browser = await chromium.launch(findBrowser());
  const frame = async (name, work, size) => {
    const page = await browser.newPage({ viewport: { width: 400, height: 600 } });
    const value = await work(page, size);
    await page.close();
    return { name, value, unit: 'ms', limit: LIMIT_MS };
  };
  try {
    return [
      await frame('a word of an answer of 400 lines in the ball', wordsOfLongAnswer, 400),
      await frame('a word of an answer of 6,400 lines in the ball', wordsOfLongAnswer, 6400),
      await frame('a new step after 25 in the recorder', stepsOfLongRecording, 25),
      await frame('a new step after 400 in the recorder', stepsOfLongRecording, 400),
      await frame('a result of 10,000 lines', longResult, 10_000),
    ];
  } finally {
    await browser.close();
  }
}
