// The shell's API over an installed Chromium, as far as the program uses it.
import type { EventEmitter } from 'node:events';
import type { WebContents as ShellContents, BrowserWindow as ShellWindow } from 'electron';
import type { BrowserWindow } from './browser-window';
import type { WebContents } from './web-contents';

export { app } from './app';
export { BrowserWindow } from './browser-window';
export { clipboard, globalShortcut, screen, shell } from './desktop';
export { dialog } from './dialog';
export { ipcMain } from './ipc-main';
export { protocol, session } from './session';

/** Does not compile when a member is another than the shell's of the same name. Events are checked by their users. */
type Matching<Shell, Own extends Pick<Shell, Exclude<keyof Own & keyof Shell, keyof EventEmitter>>> = Own;

export type Matched = [
  Matching<Omit<ShellWindow, 'webContents'>, BrowserWindow>,
  Matching<ShellContents, WebContents>,
];
