// Electron's API over an installed Chromium, as far as the program uses it.
import './archives';
import { EventEmitter } from 'node:events';
import type { WebContents as RealContents, BrowserWindow as RealWindow } from 'electron';
import type { BrowserWindow } from './browser-window';
import type { WebContents } from './web-contents';

export { app } from './app';
export { BrowserWindow } from './browser-window';
export { clipboard, globalShortcut, Notification, shell } from './desktop';
export { desktopCapturer } from './desktop-capturer';
export { dialog } from './dialog';
export { ipcMain } from './ipc-main';
export { Menu } from './menu';
export { nativeImage } from './native-image';
export { screen } from './screen';
export { net, protocol, session } from './session';
export { webContents } from './web-contents';

/** The update client announces here that it has started an installer. */
export const autoUpdater = new EventEmitter();

/** Does not compile when a member is another than Electron's of the same name. Events are checked by their users. */
type Matching<Real, Own extends Pick<Real, Exclude<keyof Own & keyof Real, keyof EventEmitter>>> = Own;

export type Matched = [
  Matching<Omit<RealWindow, 'webContents'>, BrowserWindow>,
  Matching<RealContents, WebContents>,
];
