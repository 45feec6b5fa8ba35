// Does for the simulated desktop what the program's own PowerShell scripts do on Windows.
import { readFileSync } from 'node:fs';
import { type, typeAndTell } from './input';
import { changeDesktop, type Desktop, type DesktopWindow, placeOf, readDesktop, windowAt } from './state';
import { findByHandle, maximize, minimize, move, offerForeground, ownersOf, restore } from './windows';

type Data = Record<string, string | undefined>;

/** What the script got that is being answered. */
let given: Data = {};
const data = (name: string) => given[`VQR_${name}`] ?? '';

const onOneLine = (text: string) => text.replace(/[\r\n]/g, ' ');
const visible = (windows: DesktopWindow[]) => windows.filter(({ isHidden }) => !isHidden);

function listWindows(): string[] {
  const { windows, foreground } = readDesktop();
  const wanted = data('HWND');
  const listed = wanted ? windows.filter(({ hwnd }) => String(hwnd) === wanted) : visible(windows);
  return listed.map(window => {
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

/** Answers this when there is a window to be changed. */
const withWindow = (answer: string, change: (desktop: Desktop, window: DesktopWindow) => void): string =>
  changeDesktop(desktop => {
    const window = findByHandle(desktop, Number(data('HWND')));
    if (window) change(desktop, window);
    return window ? answer : '';
  });

/** Whatever can be seen stays as it is. */
function show(desktop: Desktop, window: DesktopWindow): void {
  if (window.state === 'minimized') restore(desktop, window);
  delete window.isHidden;
  offerForeground(desktop, window);
}

const wakeWindow = () =>
  changeDesktop(desktop => {
    const isMeant = WOKEN[data('SIGN')]!;
    const window = desktop.windows.find(other => isMeant(other, data('VALUE')));
    if (window) show(desktop, window);
    return window ? 'WAKE_OK' : 'WAKE_FAIL';
  });

/** By the numbers that Windows gives them. */
const SHOW: Record<string, typeof restore> = { 3: maximize, 6: minimize, 9: restore };

const MANAGE: Record<string, () => string> = {
  find() {
    const [hwnd, wanted] = [data('HWND'), data('TITLE')];
    const isMeant = ({ hwnd: own, title }: DesktopWindow) =>
      title.trim() && (hwnd ? String(own) === hwnd : onOneLine(title).trim().includes(wanted));
    const found = visible(readDesktop().windows).find(isMeant);
    return found ? [found.hwnd, found.pid, found.process, onOneLine(found.title).trim()].join('\t') : '';
  },
  focus: () => withWindow('OK', show),
  show: () => withWindow('OK', SHOW[data('COMMAND')]!),
  move() {
    const [x = 0, y = 0, width = 0, height = 0] = data('PLACE').split(',').map(Number);
    return withWindow('OK', (desktop, window) => move(desktop, window, { x, y, width, height }));
  },
  foreground() {
    const { windows, foreground } = readDesktop();
    const { owner = foreground, title = '' } = windows.find(({ hwnd }) => hwnd === foreground) ?? {};
    return [foreground, owner, onOneLine(title)].join('\t');
  },
};

/** The windows at some places, else the one in front; 0 and no size where there is none. */
function measureWindows(): string[] {
  const desktop = readDesktop();
  const describe = (window?: DesktopWindow) => {
    if (!window) return '0,0,0,0,0,0,0,,,';
    const { hwnd, pid, className, title } = window;
    const { x, y, width, height } = placeOf(window);
    const dialog = desktop.windows.find(({ owner, isModal }) => isModal && owner === hwnd)?.hwnd ?? 0;
    const owners = ownersOf(desktop, window).join(' ');
    return [hwnd, pid, x, y, x + width, y + height, dialog, owners, className, onOneLine(title)].join();
  };
  if (!data('PLACES')) return [describe(findByHandle(desktop, desktop.foreground))];
  const places = data('PLACES').split(' ');
  return places.map(place =>
    describe(windowAt(desktop, ...(place.split(',').map(Number) as [number, number]))),
  );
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
  'manage-window': () => MANAGE[data('ACTION')]!(),
  'measure-window': measureWindows,
  'read-cursor': readCursor,
  'paste-text': pasteText,
  'type-text': () => typeAndTell(data('WINDOW'), textIn(data('TEXT'))),
};

export function answerScript(name: string, environment: Data = {}): string {
  if (!ANSWERS[name]) throw new Error(`The simulated desktop does not know the script ${name}`);
  given = environment;
  return [ANSWERS[name]()].flat().join('\r\n');
}
