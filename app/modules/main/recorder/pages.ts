// The windows of the recorder, and the local pages in them.
import { join } from 'node:path';
import { BrowserWindow, type BrowserWindowConstructorOptions, type WebPreferences } from 'electron';
import type { RecorderPage } from '../../../channels/recorder-pages';
import { isLive } from '../../../common/live-window';
import { programDir } from '../../../program';

const folder = join(programDir, 'renderer', 'recorder');

/** They show titles and names of other programs, so they get nothing but what the preload script gives them. */
export const pagePreferences: WebPreferences = {
  preload: join(folder, 'recorder.preload.js'),
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
};

export const loadPage = (window: BrowserWindow, page: RecorderPage, query: Record<string, string> = {}) =>
  window.loadFile(join(folder, page, 'index.html'), { query });

/** For a window of which only the page's own shapes are seen. */
export const SHEER = {
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  hasShadow: false,
  movable: false,
  minimizable: false,
  maximizable: false,
} as const;

/** Above the taskbar, too. */
export const raise = (window: BrowserWindow) => window.setAlwaysOnTop(true, 'pop-up-menu');

/**
 * Opens hidden. A window that is above all others and has nothing to show would only be in the way: it goes when its
 * page can't be loaded or dies.
 */
export function openPage(
  page: RecorderPage,
  options: BrowserWindowConstructorOptions,
  query?: Record<string, string>,
): BrowserWindow {
  const window = new BrowserWindow({
    show: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    ...options,
    webPreferences: pagePreferences,
  });
  const close = () => closeWindow(window);
  window.webContents.on('render-process-gone', close);
  loadPage(window, page, query).catch(close);
  return window;
}

/** At once, whatever its page is doing. */
export function closeWindow(window: BrowserWindow | null): void {
  if (isLive(window)) window.destroy();
}
