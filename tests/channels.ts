// Calls the main process's channels as a page would.
import type { IpcMainInvokeEvent, WebContents } from 'electron';
import type { ChannelRegistry, OneWayChannels, RequestChannels, SyncChannels } from '../app/channels';
import { ipcMain } from '../standin/electron/ipc-main';

export const channels = ipcMain as ChannelRegistry;

export const request = <C extends keyof RequestChannels>(
  channel: C,
  ...args: Parameters<RequestChannels[C]>
) => ipcMain.request(channel, {} as IpcMainInvokeEvent, ...args);

export function send<C extends keyof OneWayChannels>(
  sender: WebContents | undefined,
  channel: C,
  ...args: Parameters<OneWayChannels[C]>
): void {
  ipcMain.emit(channel, { sender }, ...args);
}

export function requestSync(channel: keyof SyncChannels): unknown {
  const event: { returnValue?: unknown } = {};
  ipcMain.emit(channel, event);
  return event.returnValue;
}
