// `uia.exe` for the simulated desktop.
import { elementAt } from '../controls';
import { readDesktop } from '../state';
import { answerLines } from './lines';

/**
 * Tells where the pointer is, what the tray holds and which element lies at a point. With an
 * argument it answers that one request; without one it answers each line of its input through the
 * same function, which reads the desktop anew every time.
 */
function describeTray(): string {
  const { tray } = readDesktop();
  const hidden = tray.filter(({ isHidden }) => isHidden).length;
  const apps = tray.map(({ name, bitmap }) => ({ name, bitmap }));
  const counts = { count: tray.length, visible_count: tray.length - hidden, overflow_count: hidden };
  return JSON.stringify({ apps, ...counts });
}

function answer(line: string): string {
  const { cursor } = readDesktop();
  if (line === 'CUR') return `CUR|${cursor.x}|${cursor.y}`;
  if (line === 'TRAY') return `TRAY|${describeTray()}`;
  // Any other request is taken as a point: the first word is dropped, and a missing number counts
  // as 0. Where no element is found, the reply is a bare `ELEM|`.
  const [x = 0, y = 0] = line.split(' ').slice(1).map(Number);
  const element = elementAt(x, y);
  return `ELEM|${element ? JSON.stringify(element) : ''}`;
}

const [request] = process.argv.slice(2);
if (request) console.log(answer(request));
else answerLines(answer);
