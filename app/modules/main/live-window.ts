// Whether a window can still be used.
import type { BrowserWindow } from 'electron';

export const isLive = (window: BrowserWindow | null | undefined): window is BrowserWindow =>
  Boolean(window && !window.isDestroyed());
