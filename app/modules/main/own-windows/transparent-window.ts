// The window under what floats over the desktop: only what its page draws can be seen, above all other windows.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BrowserWindow, type BrowserWindowConstructorOptions, type InputEvent } from 'electron';
import { isLive } from '../../../common/live-window';
import { programDir } from '../../../program';
import { keepPage, openWebAddress } from './main-window/link-router';

export const CLEAR = '#00000000';

/** An address that a page opens later than this after a press is none that the user has chosen. */
const PRESS_MS = 1000;
const PRESSES: InputEvent['type'][] = ['mouseDown', 'rawKeyDown', 'keyDown', 'touchStart'];

/** Stays hidden until it is shown. The page lies in the renderer's folder; `query` tells its preload script which it is. */
export function openTransparentWindow(
  page: string,
  query: string,
  options: BrowserWindowConstructorOptions,
): BrowserWindow {
  const window = new BrowserWindow({
    transparent: true,
    backgroundColor: CLEAR,
    frame: false,
    thickFrame: false,
    show: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    hasShadow: false,
    webPreferences: {
      preload: join(programDir, 'desktop.preload.js'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: false,
    },
    ...options,
  });
  let lastPress = Number.NEGATIVE_INFINITY;
  window.webContents.on('input-event', (_event, { type }) => {
    if (PRESSES.includes(type)) lastPress = performance.now();
  });
  // The page may show what a model wrote, and the query decides on its bridge: no link leads away, or to the same page
  // without that query. Nor does what a model wrote open an address by itself, which could carry a secret along.
  keepPage(
    window.webContents,
    () => false,
    address => {
      if (performance.now() - lastPress <= PRESS_MS) openWebAddress(address);
    },
  );
  // A page that died while it had the mouse would keep it, over a part of the desktop where nothing is to be seen.
  window.webContents.once('render-process-gone', () => {
    if (isLive(window)) window.destroy();
  });
  window.loadURL(`${pathToFileURL(join(programDir, 'renderer', page)).href}?${query}`).catch(() => {
    // The window stays transparent and lets clicks through.
  });
  return window;
}
