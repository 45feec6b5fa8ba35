// Request channels: update channels that no bridge member calls.

import type { HandlerDeps } from '../deps';
import { messageOf } from '../error-text';

/** Loaded by the first request: the client is large, and few sessions use it. */
const loadClient = () => (require('electron-updater') as typeof import('electron-updater')).autoUpdater;

export function register({ channels }: HandlerDeps): void {
  channels.handle('check-for-update', async () => {
    try {
      const found = await loadClient().checkForUpdates();
      return { success: true, info: found?.updateInfo };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });
  channels.handle('start-update-download', async () => {
    try {
      await loadClient().downloadUpdate();
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });
  channels.handle('quit-and-install', () => {
    loadClient().quitAndInstall();
    return { success: true };
  });
}
