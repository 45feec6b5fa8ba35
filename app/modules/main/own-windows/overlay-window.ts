// The overlay ruler's window: transparent, above all others, and out of the mouse's way. Its size is never read back:
// at scales other than 100 % Windows reports a larger one, and the window would grow with every move.

import type { BrowserWindow, Rectangle, Size } from 'electron';
import { push } from '../../../channels';
import { hasLivePage, isLive } from '../../../common/live-window';
import { writeLog } from '../../../common/logger';
import { overlayRef } from '../../../common/shared-windows';
import { whole } from '../../../common/whole';
import { openTransparentWindow } from './transparent-window';

const FIRST_SIZE: Size = { width: 600, height: 480 };
const LEAST_SIZE: Size = { width: 280, height: 200 };

/** As last asked for. */
let size = FIRST_SIZE;
let isLoaded = false;

const liveOverlay = () => (isLive(overlayRef.window) ? overlayRef.window : null);

/** The page's labels tell where on the screen they are. */
function tellPlace(window: BrowserWindow): void {
  if (hasLivePage(window)) push(window.webContents, 'overlay-bounds-changed', window.getBounds());
}

function openWindow(): BrowserWindow {
  return openTransparentWindow('overlay/index.html', 'overlay=1', {
    ...FIRST_SIZE,
    x: 200,
    y: 200,
    focusable: false,
  });
}

/** Made once; afterwards it is only hidden and shown. */
export function createOverlay(mainWindow: BrowserWindow): BrowserWindow {
  const existing = liveOverlay();
  if (existing) return existing;

  const window = openWindow();
  overlayRef.window = window;
  size = FIRST_SIZE;
  isLoaded = false;
  letClicksThroughOverlay(true);
  window.setAlwaysOnTop(true, 'screen-saver');

  window.on('move', () => tellPlace(window));
  window.on('resize', () => tellPlace(window));
  window.webContents.on('did-finish-load', () => {
    isLoaded = true;
    tellPlace(window);
  });
  const stayOnTop = () => {
    if (isLive(window) && window.isVisible()) window.moveTop();
  };
  mainWindow.on('focus', stayOnTop);
  window.once('closed', () => mainWindow.off('focus', stayOnTop));
  writeLog('信息', 'Overlay', '镂空刻度尺窗口已创建');
  return window;
}

/** An empty page is never shown: the window waits until its own has loaded. */
export function showOverlay(mainWindow: BrowserWindow): void {
  const window = createOverlay(mainWindow);
  const show = () => {
    if (!isLive(window)) return;
    window.showInactive();
    window.moveTop();
    tellPlace(window);
  };
  if (window.isVisible()) window.moveTop();
  else if (isLoaded) show();
  else window.webContents.once('did-finish-load', show);
}

export const hideOverlay = () => liveOverlay()?.hide();

/** Answers whether the ruler shows now. */
export function toggleOverlay(mainWindow: BrowserWindow): boolean {
  if (liveOverlay()?.isVisible()) {
    hideOverlay();
    return false;
  }
  showOverlay(mainWindow);
  return true;
}

export const overlayBounds = (): Rectangle => liveOverlay()?.getBounds() ?? { x: 0, y: 0, ...FIRST_SIZE };

export function moveOverlay(x: number, y: number): void {
  liveOverlay()?.setBounds({ x: whole(x), y: whole(y), ...size }, false);
}

export function placeOverlay({ x, y, width, height }: Rectangle): void {
  if (!liveOverlay()) return;
  size = {
    width: Math.max(Math.round(width), LEAST_SIZE.width),
    height: Math.max(Math.round(height), LEAST_SIZE.height),
  };
  moveOverlay(x, y);
}

/** Either way the page still hears where the pointer is, and can take the mouse back. */
export const letClicksThroughOverlay = (ignore: boolean) =>
  liveOverlay()?.setIgnoreMouseEvents(ignore, { forward: true });

export function closeOverlay(): void {
  liveOverlay()?.close();
  overlayRef.window = null;
}
