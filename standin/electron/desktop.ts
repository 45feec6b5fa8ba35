// What Electron offers of the desktop: clipboard, other programs and system-wide shortcuts.
import { normalize } from 'node:path';
import type { Clipboard, GlobalShortcut, NotificationConstructorOptions, Shell } from 'electron';
import { changeDesktop, readDesktop } from '../desktop/state';

/** Without effect while another program holds the clipboard, which Electron never tells. */
const putOnClipboard = (text: string | null): void =>
  changeDesktop(desktop => {
    if (!desktop.isClipboardHeld) desktop.clipboard = text;
  });

/** That of the simulated desktop, which holds only text. */
export const clipboard = {
  has: async type => type === 'text/plain' && readDesktop().clipboard !== null,
  read: async () => [],
  readText: async () => {
    const { clipboard: text, isClipboardHeld } = readDesktop();
    return isClipboardHeld ? '' : (text ?? '');
  },
  writeText: async text => putOnClipboard(text),
  clear: () => putOnClipboard(null),
} satisfies Partial<Clipboard>;

/** What the user was told, the latest last. */
export const shownNotifications: NotificationConstructorOptions[] = [];

export class Notification {
  constructor(readonly options: NotificationConstructorOptions) {}
  show(): void {
    shownNotifications.push(this.options);
  }
}

/** What the program handed to other programs, the latest last. */
export const openedElsewhere: { by: keyof typeof shell; target: string }[] = [];

export const shell = {
  openExternal: async url => void openedElsewhere.push({ by: 'openExternal', target: url }),
  openPath: async path => {
    openedElsewhere.push({ by: 'openPath', target: path });
    return '';
  },
  /** Windows finds a file here only by the path as it writes it itself, and says nothing. */
  showItemInFolder(path) {
    if (path === normalize(path)) openedElsewhere.push({ by: 'showItemInFolder', target: path });
  },
} satisfies Partial<Shell>;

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
