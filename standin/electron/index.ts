// The shell's API over an installed Chromium, as far as the program uses it.
export { app } from './app';
export { BrowserWindow } from './browser-window';
export { clipboard, globalShortcut, screen, shell } from './desktop';
export { dialog } from './dialog';
export { ipcMain } from './ipc-main';
export { protocol, session } from './session';
