// Calls the main process's channels as a page would.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { IpcMainInvokeEvent, WebContents } from 'electron';
import type { OneWayChannels, RequestChannels, SyncChannels } from '../app/channels';
import { programDir } from '../app/program';
import { ipcMain } from '../standin/electron/ipc-main';

export { channels } from '../app/channels/registry';

type Reply<C extends keyof RequestChannels> = Promise<Awaited<ReturnType<RequestChannels[C]>>>;

/** As the pages of the program's own windows send them. */
const senderFrame = { url: pathToFileURL(join(programDir, 'renderer', 'chat', 'index.html')).href };

export const request = <C extends keyof RequestChannels>(
  channel: C,
  ...args: Parameters<RequestChannels[C]>
) => ipcMain.request(channel, { senderFrame } as IpcMainInvokeEvent, ...args) as Reply<C>;

/** The same for requests that tell the page how far they are: also with the lines that it is shown. */
export function requestWithProgress<C extends keyof RequestChannels>(
  channel: C,
  ...args: Parameters<RequestChannels[C]>
) {
  const lines: string[] = [];
  const sender = { isDestroyed: () => false, send: (_push: string, line: string) => lines.push(line) };
  const event = { senderFrame, sender } as unknown as IpcMainInvokeEvent;
  return { reply: ipcMain.request(channel, event, ...args) as Reply<C>, lines };
}

export function send<C extends keyof OneWayChannels>(
  sender: WebContents | undefined,
  channel: C,
  ...args: Parameters<OneWayChannels[C]>
): void {
  ipcMain.emit(channel, { sender, senderFrame }, ...args);
}

export function requestSync(channel: keyof SyncChannels): unknown {
  const event: { senderFrame: object; returnValue?: unknown } = { senderFrame };
  ipcMain.emit(channel, event);
  return event.returnValue;
}
