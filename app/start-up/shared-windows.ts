// The windows that several parts of the main process reach.
import type { BrowserWindow } from 'electron';
import type { FloatingWindows, OverlayHolder } from '../modules/main/deps';
import { isLive } from '../modules/main/live-window';

/** None until the splash has closed; from then on the same window for the life of the process. */
export const main: { window: BrowserWindow | null } = { window: null };
export const floatingWindowsRef: FloatingWindows = { windows: new Map() };
export const overlayRef: OverlayHolder = { window: null };

/** The main window while it can be used. */
export const liveMainWindow = () => (isLive(main.window) ? main.window : null);
