// The simulated desktop: what the screen of a Windows machine would hold. It is one JSON file, so that the program
// and every process that it starts see the same windows, and whoever acts on them leaves an event.
import {
  closeSync,
  existsSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Like all places here in physical pixels of the virtual desktop. */
export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Monitor {
  id: number;
  /** The device name. */
  name: string;
  bounds: Rect;
  scaleFactor: number;
}

/** What makes it hard to tell which picture shows which monitor. */
export interface ScreenSources {
  areNameless?: boolean;
  areReversed?: boolean;
}

export interface Control {
  /** Without what Windows puts before it: `Button`, `Edit` ... */
  controlType: string;
  name?: string;
  automationId?: string;
  className?: string;
  /** Missing where a control has no value at all. */
  value?: string;
  /** All of its text, which typing then replaces. */
  isSelected?: boolean;
  /** As password boxes do. */
  refusesCopying?: boolean;
  rect: Rect;
  /** Of a control that is a window of its own, as old programs have them. */
  hwnd?: number;
  children?: Control[];
}

export interface DesktopWindow {
  hwnd: number;
  title: string;
  className: string;
  pid: number;
  /** The program's name without `.exe`. */
  process: string;
  /** Where the window lies when it isn't minimised. */
  rect: Rect;
  /** The place that a maximised window gets back when it is restored. */
  smallRect?: Rect;
  state?: 'minimized' | 'maximized';
  isHidden?: boolean;
  /** The handle of the window that this one belongs to, such as a dialog's. */
  owner?: number;
  /** Its owner takes no input while it is open. */
  isModal?: boolean;
  controls?: Control[];
  /** Its background on the screen, as SVG names colours. */
  color?: string;
}

export interface TrayApp {
  name: string;
  bitmap: string;
  isHidden?: boolean;
}

export type MouseButton = 'left' | 'right' | 'middle' | 'double';

/** `hwnd` is the window that got the event, 0 for the desktop itself. */
export type DesktopEvent =
  | { type: 'move'; x: number; y: number }
  | { type: 'click'; button: MouseButton; x: number; y: number; hwnd: number }
  | { type: 'drag'; button: 'left' | 'right'; from: [number, number]; to: [number, number]; hwnd: number }
  | { type: 'wheel'; amount: number; x: number; y: number; hwnd: number }
  | { type: 'text'; text: string; way: 'paste' | 'keys'; hwnd: number }
  /** Named as a page names it: `a`, `Enter`, `Control` ...; pressed and released unless it says which. */
  | { type: 'key'; key: string; held?: string[]; change?: 'down' | 'up'; hwnd: number }
  | { type: 'window'; change: 'focus' | 'restore' | 'minimize' | 'maximize' | 'move'; hwnd: number };

export interface Desktop {
  /** The first is the primary one. */
  monitors: Monitor[];
  screenSources?: ScreenSources;
  /** From front to back, hidden and minimised ones too. */
  windows: DesktopWindow[];
  /** The handle of the foreground window; 0 when that is one of the program's own, which are none of these. */
  foreground: number;
  /** Handles of closed windows, which the next ones get. */
  freeHandles?: number[];
  cursor: { x: number; y: number };
  /** Null without a text. */
  clipboard: string | null;
  /** By another program: nobody else can read or write it then. */
  isClipboardHeld?: boolean;
  /** What an input method is composing. Until it is done, the keys are its own. */
  composition?: string;
  /** A window that comes to the front by itself as soon as so many more characters have been typed. */
  intruder?: { hwnd: number; after: number };
  tray: TrayApp[];
  /** What has happened, the latest last. */
  events: DesktopEvent[];
}

/** One editor with an empty page on one monitor. */
export const ordinaryDesktop = (): Desktop => ({
  monitors: [
    { id: 1, name: '\\\\.\\DISPLAY1', bounds: { x: 0, y: 0, width: 1920, height: 1080 }, scaleFactor: 1 },
  ],
  windows: [
    {
      hwnd: 65_538,
      title: '无标题 - 记事本',
      className: 'Notepad',
      pid: 4100,
      process: 'notepad',
      rect: { x: 200, y: 150, width: 800, height: 600 },
      controls: [
        {
          controlType: 'Edit',
          name: '文本编辑器',
          automationId: '15',
          className: 'Edit',
          value: '',
          rect: { x: 208, y: 200, width: 784, height: 520 },
        },
      ],
    },
  ],
  foreground: 65_538,
  cursor: { x: 960, y: 540 },
  clipboard: null,
  tray: [],
  events: [],
});

const stateFile = () => process.env['STANDIN_DESKTOP'] ?? join(tmpdir(), 'standin-desktop.json');

export function readDesktop(): Desktop {
  const file = stateFile();
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : ordinaryDesktop();
}

function writeDesktop(desktop: Desktop): void {
  const draft = `${stateFile()}.${process.pid}`;
  writeFileSync(draft, JSON.stringify(desktop, null, 2));
  renameSync(draft, stateFile());
}

/** A process may be ended between two lines: a lock that is older than this is nobody's any more. */
const LOCK_MS = 5000;

const isLeftBehind = (lock: string) =>
  Date.now() - (statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()) > LOCK_MS;

/** Changes the desktop as it is now; others wait meanwhile. Answers what the change answers. */
export function changeDesktop<Result>(change: (desktop: Desktop) => Result): Result {
  const lock = `${stateFile()}.lock`;
  for (let isMine = false; !isMine; ) {
    try {
      closeSync(openSync(lock, 'wx'));
      isMine = true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      if (isLeftBehind(lock)) rmSync(lock, { force: true });
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2);
    }
  }
  try {
    const desktop = readDesktop();
    const result = change(desktop);
    writeDesktop(desktop);
    return result;
  } finally {
    rmSync(lock, { force: true });
  }
}

/** For tests: begins anew with an ordinary desktop and whatever differs from it. */
export const setDesktop = (differences: Partial<Desktop> = {}): void =>
  writeDesktop({ ...ordinaryDesktop(), ...differences });

export const holds = ({ x, y, width, height }: Rect, px: number, py: number) =>
  px >= x && py >= y && px < x + width && py < y + height;

export const isOnScreen = (window: DesktopWindow) => !window.isHidden && window.state !== 'minimized';

/** The uppermost window at a point. */
export const windowAt = ({ windows }: Desktop, x: number, y: number): DesktopWindow | undefined =>
  windows.find(window => isOnScreen(window) && holds(window.rect, x, y));

/** Where Windows says that a window lies: far outside the screen when it is minimised. */
export const placeOf = ({ rect, state }: DesktopWindow): Rect =>
  state === 'minimized' ? { x: -32_000, y: -32_000, width: 160, height: 28 } : rect;

export interface PlacedControl {
  control: Control;
  /** The control's position among its siblings, and those of what it lies in, from the window down. */
  path: number[];
}

/** Every control of a window, each before those that lie in it. */
export const controlsOf = ({ controls = [] }: Pick<DesktopWindow, 'controls'>): PlacedControl[] => {
  const flat = (siblings: Control[], above: number[]): PlacedControl[] =>
    siblings.flatMap((control, index) => {
      const path = [...above, index];
      return [{ control, path }, ...flat(control.children ?? [], path)];
    });
  return flat(controls, []);
};
