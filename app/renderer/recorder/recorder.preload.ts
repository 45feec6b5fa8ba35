// Gives each page of the recorder its own few channels, and other pages nothing.
import { contextBridge, ipcRenderer } from 'electron';
import { subscribe } from '../../bridge/relay';
import type { PushChannels, RequestChannels } from '../../channels/recorder';
import { accessOf } from '../../channels/recorder-pages';

const access = location.protocol === 'file:' ? accessOf(location.pathname) : undefined;

function check(allowed: readonly string[], channel: string): void {
  if (!allowed.includes(channel)) throw new Error(`这个页面不能使用 ${channel}`);
}

if (access) {
  contextBridge.exposeInMainWorld('recorder', {
    invoke(channel: keyof RequestChannels, ...args: []) {
      check(access.asks, channel);
      return ipcRenderer.invoke(channel, ...args);
    },
    on(channel: keyof PushChannels, listener: () => void) {
      check(access.hears, channel);
      subscribe(ipcRenderer, channel, listener);
    },
  });
}
