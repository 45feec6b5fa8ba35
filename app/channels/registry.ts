// The one way from a page into the main process. Whoever calls is looked at first: the cloud's own page may, and the
// pages that ship with the program; handlers can rely on it.
import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from 'electron';
import { attempt } from '../common/attempt';
import { writeLog } from '../common/logger';
import { isOnSite } from '../common/same-site';
import { programDir } from '../program';
import type { ChannelRegistry } from '.';
import { accessOf } from './recorder-pages';

const LOGGED_LENGTH = 120;

let cloudUrl = '';

/** Until it is called, only the program's own pages are answered. */
export function admitCloud(address: string): void {
  cloudUrl = address;
}

/** Folders of the program have plain names; what users record and make lies beside them, under Chinese ones. */
const OWN_FILE = /^[a-z][a-z-]*[\\/]/;

function isOwnPage(address: string, channel: string): boolean {
  const path = attempt(() => relative(programDir, fileURLToPath(address)), '');
  const channelsOfRecorderPage: readonly string[] | undefined = accessOf(path)?.asks;
  return OWN_FILE.test(path) && (channelsOfRecorderPage?.includes(channel) ?? true);
}

type Caller = Pick<IpcMainInvokeEvent | IpcMainEvent, 'senderFrame'>;

/** Frames inside a page are somebody else's, whatever their address. A page that has gone has no frame any more. */
function mayCall({ senderFrame }: Caller, channel: string): boolean {
  const address = senderFrame?.url ?? '';
  if (!senderFrame?.parent && (isOnSite(address, cloudUrl) || isOwnPage(address, channel))) return true;
  // What follows the path may be a secret.
  const shown = address.replace(/[?#].*/s, '').slice(0, LOGGED_LENGTH);
  writeLog('警告', 'IPC', `已拒绝 ${channel}，来自不属于本程序的页面: ${shown || '未知'}`);
  return false;
}

export const channels: ChannelRegistry = {
  handle(channel, handler) {
    ipcMain.handle(channel, (event, ...args) => {
      if (!mayCall(event, channel)) throw new Error('这个页面不能使用桌面程序');
      return handler(event, ...(args as never));
    });
  },
  on(channel, listener) {
    ipcMain.on(channel, (event, ...args) => {
      if (mayCall(event, channel)) listener(event, ...(args as never));
    });
  },
  answerSync(channel, answer) {
    ipcMain.on(channel, event => {
      event.returnValue = mayCall(event, channel) ? answer() : null;
    });
  },
  removeAllListeners: channel => void ipcMain.removeAllListeners(channel),
};

// A preload script asks this before it gives its page anything.
channels.answerSync('has-bridge', () => true);
