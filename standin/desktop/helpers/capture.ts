// `capture.exe` for the simulated desktop.
import { readDesktop } from '../state';
import { say } from './lines';
import { takePicture } from './picture-text';

/**
 * Prints a PNG picture of one rectangle of the desktop as base64 text, or `FAIL` with exit code 1
 * when anything throws.
 */
const given = process.argv.slice(2);
const option = (name: string, missing: number) =>
  given.includes(name) ? Number(given[given.indexOf(name) + 1]) : missing;

async function capture(): Promise<void> {
  const bounds = readDesktop().monitors.map(monitor => monitor.bounds);
  // Without options the picture spans all monitors. Width and height are the far edge minus the
  // chosen start: with a right edge at 1920, `-left 100` gives a width of 1820.
  const x = option('-left', Math.min(...bounds.map(rect => rect.x)));
  const y = option('-top', Math.min(...bounds.map(rect => rect.y)));
  const width = option('-width', Math.max(...bounds.map(rect => rect.x + rect.width)) - x);
  const height = option('-height', Math.max(...bounds.map(rect => rect.y + rect.height)) - y);
  say(await takePicture({ x, y, width, height }));
}

capture().catch(() => {
  say('FAIL');
  process.exitCode = 1;
});
