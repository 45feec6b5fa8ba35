// The windows that several parts of the main process reach.
import type { BrowserWindow } from 'electron';
import { isLive } from './live-window';

export interface FloatingWindows {
  /** Task id to the floating window of that task. */
  windows: Map<string, BrowserWindow>;
}

export interface OverlayHolder {
  window: BrowserWindow | null;
}

/** None while the splash shows; from then on the same window for the life of the process. */
export const main: { window: BrowserWindow | null } = { window: null };
export const floatingWindowsRef: FloatingWindows = { windows: new Map() };
export const overlayRef: OverlayHolder = { window: null };

/** The main window while it can be used. */
export const liveMainWindow = () => (isLive(main.window) ? main.window : null);
