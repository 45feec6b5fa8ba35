// Films the pet: `node dev/pet/make.mjs` draws the six clips of the assistant ball anew. Takes ffmpeg, Chromium
// and a build.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../dist/standin/find-browser.js';

const SECONDS = 4;
/** Shown for hours: half the pictures, no larger than the ball on a fine display, and easy to decode. */
const IDLE = { rate: 15, size: 112, encoding: ['-tune', 'fastdecode', '-bf', '0', '-refs', '1'] };
const BUSY = { rate: 30, size: 224, encoding: [] };
const CLIPS = [
  ['sleep', '睡觉(2)', IDLE],
  ['bored', '无聊', IDLE],
  ['wave', '打招呼', BUSY],
  ['talk', '说话(1)', BUSY],
  ['left', '走路左', BUSY],
  ['right', '走路右', BUSY],
];

const COLOURS = 'bt709';
const encoderOptions = ({ rate, size, encoding }) => [
  ...['-v', 'error', '-y', '-f', 'image2pipe', '-framerate', `${rate}`, '-c:v', 'png', '-i', '-'],
  ...['-vf', `scale=${size}:${size}:out_color_matrix=${COLOURS}:out_range=tv`, '-pix_fmt', 'yuv420p'],
  ...['-colorspace', COLOURS, '-color_primaries', COLOURS, '-color_trc', COLOURS],
  ...['-c:v', 'libx264', '-preset', 'veryslow', '-crf', '18', ...encoding, '-movflags', '+faststart'],
];

const takePicture = (page, mood, t) =>
  page.evaluate(
    ([mood, t]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 224, height: 224 });
      draw(canvas.getContext('2d'), mood, t);
      return canvas.toDataURL().split(',')[1];
    },
    [mood, t],
  );

async function film(page, mood, name, kind) {
  const { rate } = kind;
  const file = fileURLToPath(new URL(`../../app/renderer/pet-default/${name}.mp4`, import.meta.url));
  const encoder = spawn('ffmpeg', [...encoderOptions(kind), file], { stdio: ['pipe', 'inherit', 'inherit'] });
  const closed = once(encoder, 'close');
  for (let picture = 0; picture < SECONDS * rate; picture++) {
    encoder.stdin.write(Buffer.from(await takePicture(page, mood, picture / (SECONDS * rate)), 'base64'));
  }
  encoder.stdin.end();
  const [code] = await closed;
  if (code !== 0) throw new Error(`ffmpeg failed on ${file}`);
}

const browser = await chromium.launch(findBrowser());
const page = await browser.newPage();
await page.goto(new URL('pet.html#0.1', import.meta.url).href);
for (const clip of CLIPS) await film(page, ...clip);
await browser.close();
