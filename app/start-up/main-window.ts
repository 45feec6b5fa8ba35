// Opens the window onto the cloud chat page.
import type { BrowserWindow } from 'electron';
import { app } from 'electron';
import { writeLog } from '../modules/main/logger';
import { createWindow } from '../modules/main/window';
import { description } from '../program';
import { floatingWindowsRef, main } from './shared-windows';

export function openMainWindow(cloudUrl: string): BrowserWindow {
  const window = createWindow({
    cloudUrl,
    version: description.version,
    isDevMode: !app.isPackaged,
    writeLog,
    floatingWindowsRef,
  });
  main.window = window;
  return window;
}
