// Does for the simulated desktop what the program's own PowerShell scripts do on Windows. A script's first line, a
// comment, is its name; its data is in the environment.
import { readFileSync } from 'node:fs';
import { type, typeAndTell } from './input';
import {
  bringUp,
  changeDesktop,
  type DesktopEvent,
  type DesktopWindow,
  placeOf,
  readDesktop,
  windowAt,
} from './state';

type WindowChange = Extract<DesktopEvent, { type: 'window' }>['change'];

const { env } = process;
const data = (name: string) => env[`VQR_${name}`] ?? '';

const onOneLine = (text: string) => text.replace(/[\r\n]/g, ' ');
const visible = (windows: DesktopWindow[]) => windows.filter(({ isHidden }) => !isHidden);

function listWindows(): string[] {
  const { windows, foreground } = readDesktop();
  return visible(windows).map(window => {
    const { x, y, width, height } = placeOf(window);
    const { hwnd, title, className, pid, state } = window;
    const flags = [Number(state === 'minimized'), Number(hwnd === foreground)];
    return [hwnd, onOneLine(title.slice(0, 511)), className, pid, x, y, width, height, ...flags].join('|');
  });
}

const listMonitors = () =>
  readDesktop().monitors.map(({ name, bounds: { x, y, width, height } }, index) =>
    [name, x, y, width, height, index === 0 ? 'True' : 'False'].join('|'),
  );

function listProcesses(): string[] {
  const wanted = data('PIDS').split(',').filter(Boolean);
  const names = new Map(readDesktop().windows.map(({ pid, process }) => [String(pid), process]));
  return [...names].filter(([pid]) => !wanted.length || wanted.includes(pid)).map(line => line.join('\t'));
}

const WOKEN: Record<string, (window: DesktopWindow, value: string) => boolean> = {
  pid: ({ pid, owner, isHidden }, value) => String(pid) === value && !owner && !isHidden,
  hwnd: ({ hwnd }, value) => String(hwnd) === value,
  title: ({ title, isHidden }, value) => !isHidden && onOneLine(title).trim().includes(value),
};

/** Changes a window and notes it. False when there is none of that handle. */
const change = (hwnd: number, kind: WindowChange, action: (window: DesktopWindow) => void): boolean =>
  changeDesktop(({ windows, events }) => {
    const window = windows.find(other => other.hwnd === hwnd);
    if (!window) return false;
    action(window);
    events.push({ type: 'window', change: kind, hwnd });
    return true;
  });

function restore(hwnd: number): boolean {
  const isShown = change(hwnd, 'restore', window => {
    delete window.state;
    delete window.isHidden;
  });
  return isShown && changeDesktop(desktop => bringUp(desktop, hwnd));
}

function wakeWindow(): string {
  const isMeant = WOKEN[data('SIGN')]!;
  const window = readDesktop().windows.find(other => isMeant(other, data('VALUE')));
  return window && restore(window.hwnd) ? 'WAKE_OK' : 'WAKE_FAIL';
}

/** By the numbers that Windows gives them. */
const SHOW: Record<string, (hwnd: number) => boolean> = {
  3: hwnd => change(hwnd, 'maximize', window => Object.assign(window, { state: 'maximized' })),
  6: hwnd => change(hwnd, 'minimize', window => Object.assign(window, { state: 'minimized' })),
  9: restore,
};

const MANAGE: Record<string, () => string> = {
  find() {
    const [hwnd, wanted] = [data('HWND'), data('TITLE')];
    const isMeant = ({ hwnd: own, title }: DesktopWindow) =>
      title.trim() && (hwnd ? String(own) === hwnd : onOneLine(title).trim().includes(wanted));
    const found = visible(readDesktop().windows).find(isMeant);
    return found ? [found.hwnd, found.pid, found.process, onOneLine(found.title).trim()].join('\t') : '';
  },
  focus: () => (restore(Number(data('HWND'))) ? 'OK' : ''),
  show() {
    SHOW[data('COMMAND')]!(Number(data('HWND')));
    return 'OK';
  },
  move() {
    const [x, y, width, height] = data('PLACE').split(',').map(Number);
    change(Number(data('HWND')), 'move', window => Object.assign(window, { rect: { x, y, width, height } }));
    return 'OK';
  },
  foreground() {
    const { windows, foreground } = readDesktop();
    const { owner = foreground, title = '' } = windows.find(({ hwnd }) => hwnd === foreground) ?? {};
    return [foreground, owner, onOneLine(title)].join('\t');
  },
};

/** The sides of the window, which comes to the front. */
function findWindow(): string {
  const window = readDesktop().windows.find(({ hwnd, title }) =>
    data('SIGN') === 'hwnd' ? String(hwnd) === data('VALUE') : title === data('VALUE'),
  );
  if (!window) return '';
  changeDesktop(desktop => bringUp(desktop, window.hwnd));
  const { x, y, width, height } = placeOf(window);
  return [x, y, x + width, y + height].join();
}

/** The window at a place, else the one in front; 0 and no size where there is none. */
function measureWindow(): string {
  const desktop = readDesktop();
  const [x, y] = data('PLACE').split(',').map(Number);
  const window = data('PLACE')
    ? windowAt(desktop, x!, y!)
    : desktop.windows.find(({ hwnd }) => hwnd === desktop.foreground);
  if (!window) return '0,0,0,0,0,0,';
  const place = placeOf(window);
  const sides = [place.x, place.y, place.x + place.width, place.y + place.height];
  return [window.hwnd, window.pid, ...sides, onOneLine(window.title)].join();
}

function readCursor(): string {
  const { x, y } = readDesktop().cursor;
  return `${x},${y}`;
}

const textIn = (base64: string) => Buffer.from(base64, 'base64').toString('utf16le');

function pasteText(): string {
  type(textIn(readFileSync(0, 'utf8')), 'paste');
  return '';
}

const ANSWERS: Record<string, () => string | string[]> = {
  'list-windows': listWindows,
  'list-monitors': listMonitors,
  'list-processes': listProcesses,
  'wake-window': wakeWindow,
  'find-window': findWindow,
  'manage-window': () => MANAGE[data('ACTION')]!(),
  'measure-window': measureWindow,
  'read-cursor': readCursor,
  'paste-text': pasteText,
  'type-text': () => typeAndTell(data('WINDOW'), textIn(data('TEXT'))),
};

const name = process.argv[2]!;
if (!ANSWERS[name]) throw new Error(`The simulated desktop does not know the script ${name}`);
console.log([ANSWERS[name]()].flat().join('\r\n'));
