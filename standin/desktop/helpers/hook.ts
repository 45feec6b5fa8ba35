// `hook.exe` for the simulated desktop: tells of the events that others leave there.
import { setInterval } from 'node:timers';
import { type DesktopEvent, readDesktop } from '../state';
import { say } from './lines';

/**
 * Looks at the desktop's event list at short intervals and prints the lines for what was added
 * since the last look, until its input ends. Wheel, text and window events give no line.
 */
const LOOK_MS = 10;
const KEY_CODES: Record<string, number> = {
  Enter: 13,
  Escape: 27,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
};

function linesOf(event: DesktopEvent): string[] {
  switch (event.type) {
    case 'move':
      return [`MOVE|${event.x},${event.y}`];
    case 'click': {
      const press = `MOUSE|${event.button === 'right' ? 'right' : 'left'}|${event.x},${event.y}`;
      // A double click is told as two presses at one place, the second ending in `true|false`.
      const second = event.button === 'double' ? [`${press}|true|false`] : [];
      return [`MOVE|${event.x},${event.y}`, `${press}|false|false`, ...second];
    }
    case 'drag':
      return [`MOUSE|${event.button}|${event.from}|false|false`, `MOVE|${event.to}`];
    case 'key':
      return keyLines(event);
    default:
      return [];
  }
}

function keyLines({ key, change }: DesktopEvent & { type: 'key' }): string[] {
  // A key event holds no place, so the pointer's present one is told.
  const { x, y } = readDesktop().cursor;
  const modifier = { Control: [`CTRL|down|${x}|${y}`, 'CTRL|up'], Shift: ['SHIFT|down', 'SHIFT|up'] }[key];
  // `a` becomes `KEY|65`, the code of its capital. Such keys have no line for their release; a
  // Control that is pressed and released at once gives both of its lines.
  const [down = '', up = ''] = modifier ?? [`KEY|${KEY_CODES[key] ?? key.toUpperCase().charCodeAt(0)}`];
  return [change === 'up' ? '' : down, change === 'down' ? '' : up].filter(Boolean);
}

/**
 * Counting starts at the present length, so events from before the start aren't told.
 */
let seen = readDesktop().events.length;
setInterval(() => {
  const { events } = readDesktop();
  for (const line of events.slice(seen).flatMap(linesOf)) say(line);
  seen = events.length;
}, LOOK_MS);
// Without `resume` nothing would read the input, and its end would never be noticed.
process.stdin.on('end', () => process.exit()).resume();
say('HOOK_READY');
