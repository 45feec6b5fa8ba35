// The local pages of the recorder's windows.
import { join } from 'node:path';
import type { BrowserWindow, WebPreferences } from 'electron';
import type { RecorderPage } from '../../../channels/recorder-pages';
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
