// Small questions and requests that several modules have for a window.
import type { BrowserWindow } from 'electron';

/** Whether a window can still be used. */
export const isLive = (window: BrowserWindow | null | undefined): window is BrowserWindow =>
  Boolean(window && !window.isDestroyed());

export function toggleMaximized(window: BrowserWindow): void {
  if (window.isMaximized()) window.unmaximize();
  else window.maximize();
}
