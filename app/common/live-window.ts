// Small questions and requests that several modules have for a window.
import type { BrowserWindow } from 'electron';

/** Whether a window can still be used. */
export const isLive = (window: BrowserWindow | null | undefined): window is BrowserWindow =>
  Boolean(window && !window.isDestroyed());

/** Whether its page can still be spoken to as well. */
export const hasLivePage = (window: BrowserWindow | null | undefined): window is BrowserWindow =>
  isLive(window) && !window.webContents.isDestroyed();

export function toggleMaximized(window: BrowserWindow): void {
  if (window.isMaximized()) window.unmaximize();
  else window.maximize();
}
