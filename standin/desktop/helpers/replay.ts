// `replay.exe` for the simulated desktop.
import { findControl, findWindow } from '../controls';
import { click, drag } from '../input';
import type { MouseButton } from '../state';
import { answerLines } from './lines';

/**
 * Answers lines such as `CLICK|10|20|left` with one line each: it finds controls and windows,
 * clicks, drags and takes pictures. The first piece of a line picks the entry in `COMMANDS`, the
 * others are its fields. What a command throws becomes an `ERR|` line, so the helper goes on with
 * the next one.
 */
const text = (field = '') => field.replaceAll('""', '"');
const numbers = (fields: string[]) => fields.map(Number) as [number, number, number, number];

/**
 * The path is JSON whose quotes may come doubled, so they are made single before parsing. A
 * missing path is an empty list, a malformed one throws.
 */
function wanted([title, type, name, automationId, path = '[]']: string[]) {
  return {
    title: text(title),
    type: text(type),
    name: text(name),
    automationId: text(automationId),
    path: JSON.parse(text(path)),
  };
}

const COMMANDS: Record<string, (fields: string[]) => string | Promise<string>> = {
  // The skipped processes come fourth, between name and automation id, and must be taken out
  // before `wanted` reads the rest by position. `12,34` becomes the numbers 12 and 34.
  FINDEL([title = '', type = '', name = '', processes = '', ...rest]) {
    const skippedProcesses = processes.split(',').map(Number);
    const found = findControl({ ...wanted([title, type, name, ...rest]), skippedProcesses });
    if (!found) return 'NOTFOUND';
    return found.isOutOfView ? 'NOTFOUND|OUTOFVIEW' : `FOUND|${found.center}`;
  },
  GETTEXT(fields) {
    const found = findControl(wanted(fields));
    // As base64, line breaks and `|` in the text can't break up the reply.
    return found ? `TEXT|${Buffer.from(found.text).toString('base64')}` : 'NOTFOUND';
  },
  FINDWIN: ([title = '']) => windowReply({ title }),
  FINDHWND: ([hwnd]) => windowReply({ hwnd: Number(hwnd) }),
  CLICK([x, y, button]) {
    click(Number(x), Number(y), button as MouseButton | 'move');
    return 'OK';
  },
  DRAG(fields) {
    // The fifth field, the button, turns into NaN here, but only the first four are taken.
    const [x1, y1, x2, y2] = numbers(fields);
    drag([x1, y1], [x2, y2], fields[4] === 'right' ? 'right' : 'left');
    return 'OK';
  },
  async CAP(fields) {
    const [x, y, width, height] = numbers(fields);
    // Loading the library for pictures takes longer than all the rest.
    const { takePicture } = require('./picture-text') as typeof import('./picture-text');
    return `IMG|${await takePicture({ x, y, width, height })}`;
  },
};

function windowReply(by: Parameters<typeof findWindow>[0]): string {
  const sides = findWindow(by);
  return sides ? `WIN|${sides}` : 'NOTFOUND';
}

answerLines(line => {
  const [command = '', ...fields] = line.split('|');
  return COMMANDS[command]?.(fields) ?? 'ERR|Unknown command';
});
