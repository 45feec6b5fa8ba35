// What Electron offers of the desktop: clipboard, other programs, displays and system-wide shortcuts.
import type { Clipboard, Display, GlobalShortcut, Screen, Shell } from 'electron';

let clipboardText = '';

export const clipboard = {
  readText: async () => clipboardText,
  writeText: async text => {
    clipboardText = text;
  },
} satisfies Partial<Clipboard>;

/** What the program handed to other programs, the latest last. */
export const openedElsewhere: { by: keyof typeof shell; target: string }[] = [];

export const shell = {
  openExternal: async url => void openedElsewhere.push({ by: 'openExternal', target: url }),
  openPath: async path => {
    openedElsewhere.push({ by: 'openPath', target: path });
    return '';
  },
  showItemInFolder: path => void openedElsewhere.push({ by: 'showItemInFolder', target: path }),
} satisfies Partial<Shell>;

const size = { width: 1920, height: 1080 };
const area = { x: 0, y: 0, ...size };
const display = {
  id: 1,
  label: '',
  bounds: area,
  workArea: area,
  size,
  workAreaSize: size,
  scaleFactor: 1,
  rotation: 0,
} satisfies Partial<Display>;

/** The browser knows the screen; until it runs, an ordinary one is assumed. */
export function setScreenSize([width, height]: [number, number]): void {
  for (const extent of [size, area]) Object.assign(extent, { width, height });
}

export const screen = {
  getPrimaryDisplay: () => display as Display,
  getAllDisplays: () => [display as Display],
} satisfies Partial<Screen>;

/** Noted only: the keys belong to whatever window has the focus. */
const shortcuts = new Map<string, () => void>();

export const globalShortcut = {
  register: (accelerator, callback) => {
    if (shortcuts.has(accelerator)) return false;
    shortcuts.set(accelerator, callback);
    return true;
  },
  isRegistered: accelerator => shortcuts.has(accelerator),
  unregisterAll: () => shortcuts.clear(),
} satisfies Partial<GlobalShortcut>;
