// Windows' own functions, called within the program's process: an answer takes microseconds, where a PowerShell start
// takes half a second in which the whole program stands still.
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { Rectangle } from './rectangle';
import { type Edges, loadLibraries, type MonitorInfo, type ProcessEntry } from './system-libraries';

/** A window's handle. */
export type Handle = number | bigint;

export interface Point {
  x: number;
  y: number;
}

export interface RunningProcess {
  pid: number;
  /** Without ".exe". */
  name: string;
}

export interface Monitor extends Rectangle {
  /** The device name. */
  name: string;
  primary: boolean;
}

/** Places are in physical pixels of the virtual desktop. Nothing here waits for another program's window. */
export interface SystemCalls {
  /** Hidden ones too, topmost first. */
  topLevelWindows(): Handle[];
  foregroundWindow(): Handle;
  /** The top-level window that the mouse would hit there. */
  windowAt(x: number, y: number): Handle;
  cursor(): Point;
  isWindow(window: Handle): boolean;
  isVisible(window: Handle): boolean;
  isMinimized(window: Handle): boolean;
  ownerOf(window: Handle): Handle;
  /** The dialog that must be answered before the window takes input again, else itself; 0 when it does take some. */
  blockerOf(window: Handle): Handle;
  /** The window itself, or the one that a dialog and all its dialogs belong to. */
  rootOwnerOf(window: Handle): Handle;
  /** On one line, like the class. */
  titleOf(window: Handle): string;
  classOf(window: Handle): string;
  processOf(window: Handle): number;
  placeOf(window: Handle): Rectangle;
  show(window: Handle, command: ShowCommand): void;
  bringForward(window: Handle): void;
  raise(window: Handle): void;
  place(window: Handle, place: Rectangle): void;
  monitors(): Monitor[];
  processes(): RunningProcess[];
}

/** As Windows numbers them. */
export const SHOW = { maximize: 3, asItIs: 5, minimize: 6, restore: 9 } as const;
export type ShowCommand = (typeof SHOW)[keyof typeof SHOW];

const PER_MONITOR_AWARE = -3;
const OWNER = 4;
const ENABLED_DIALOG = 6;
const ROOT = 2;
const ROOT_OWNER = 3;
const PROCESSES = 2;
const PRIMARY_MONITOR = 1;
const KEEP_SIZE_AND_PLACE = 0x1 | 0x2;
const KEEP_ORDER = 0x4;
const DONT_ACTIVATE = 0x10;
const DONT_WAIT = 0x4000;

/** Longer than any title, in characters. */
const TEXT_SIZE = 32_768;
const CLASS_SIZE = 256;

const rectangleOf = ({ left, top, right, bottom }: Edges): Rectangle => ({
  x: left,
  y: top,
  width: right - left,
  height: bottom - top,
});

export const onOneLine = (text: string) => text.replace(/[\r\n]/g, ' ');

function loadCalls() {
  const system = loadLibraries();
  const text = Buffer.alloc(TEXT_SIZE * 2);
  const read = (length: number) => onOneLine(text.toString('utf16le', 0, length * 2));

  const calls: SystemCalls = {
    topLevelWindows() {
      const windows: Handle[] = [];
      system.enumWindows((window: Handle) => windows.push(window) > 0, 0);
      return windows;
    },
    foregroundWindow: () => system.getForeground(),
    windowAt(x, y) {
      const window = system.getWindowAt({ x, y });
      return system.getAbove(window, ROOT) || window;
    },
    cursor() {
      const point = {} as Point;
      if (!system.getCursor(point)) throw new Error('Windows does not tell where the pointer is');
      return point;
    },
    isWindow: window => system.isWindow(window) !== 0,
    isVisible: window => system.isVisible(window) !== 0,
    isMinimized: window => system.isMinimized(window) !== 0,
    ownerOf: window => system.getRelated(window, OWNER),
    blockerOf: window =>
      Number(window) === 0 || system.isEnabled(window)
        ? 0
        : system.getRelated(window, ENABLED_DIALOG) || window,
    rootOwnerOf: window => system.getAbove(window, ROOT_OWNER),
    titleOf: window => read(system.getTitle(window, text, TEXT_SIZE)),
    classOf: window => read(system.getClass(window, text, CLASS_SIZE)),
    processOf(window) {
      const pid = [0];
      system.getProcess(window, pid);
      return pid[0]!;
    },
    placeOf(window) {
      const place = {} as Edges;
      return system.getPlace(window, place) ? rectangleOf(place) : { x: 0, y: 0, width: 0, height: 0 };
    },
    show: (window, command) => void system.showAsync(window, command),
    bringForward: window => void system.setForeground(window),
    raise: window =>
      void system.setPlace(window, 0, 0, 0, 0, 0, KEEP_SIZE_AND_PLACE | DONT_ACTIVATE | DONT_WAIT),
    place: (window, { x, y, width, height }) =>
      void system.setPlace(window, 0, x, y, width, height, KEEP_ORDER | DONT_ACTIVATE | DONT_WAIT),
    monitors() {
      const monitors: Monitor[] = [];
      const visit = (monitor: Handle) => {
        const info = { size: system.monitorInfoSize } as MonitorInfo;
        if (system.getMonitor(monitor, info)) {
          monitors.push({
            name: info.name,
            ...rectangleOf(info.bounds),
            primary: info.flags === PRIMARY_MONITOR,
          });
        }
        return true;
      };
      system.enumMonitors(0, null, visit, 0);
      return monitors;
    },
    processes() {
      const processes: RunningProcess[] = [];
      const snapshot = system.takeSnapshot(PROCESSES, 0);
      const entry = { size: system.processEntrySize } as ProcessEntry;
      for (
        let more = system.firstProcess(snapshot, entry);
        more;
        more = system.nextProcess(snapshot, entry)
      ) {
        processes.push({ pid: entry.pid, name: entry.file.replace(/\.exe$/i, '') });
      }
      system.close(snapshot);
      return processes;
    },
  };
  return { calls, setAwareness: system.setAwareness };
}

let loaded: ReturnType<typeof loadCalls> | null | undefined;

function tryToLoad() {
  try {
    return loadCalls();
  } catch (error) {
    console.warn(`[gui] 无法直接调用 Windows，改用 PowerShell: ${messageOf(error)}`);
    return null;
  }
}

/** Answers nothing where Windows can't be asked this way: then a script does it. */
export function directly<Answer>(action: (system: SystemCalls) => Answer): Answer | undefined {
  if (loaded === undefined) loaded = tryToLoad();
  if (!loaded) return undefined;
  const { calls, setAwareness } = loaded;
  return attempt(() => {
    // Otherwise Windows answers in the pixels of whatever the program declared.
    const before = setAwareness(PER_MONITOR_AWARE);
    try {
      return action(calls);
    } finally {
      setAwareness(before);
    }
  });
}
