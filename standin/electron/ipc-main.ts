// The main process's end of the channels.
import { EventEmitter } from 'node:events';
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import { announce } from './events';

type Handler = Parameters<IpcMain['handle']>[1];

class MainChannels extends EventEmitter implements Pick<IpcMain, 'handle' | 'removeHandler'> {
  readonly #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  /** A page's request, or a test's in place of a page: the handler's answer. */
  async request(channel: string, event: IpcMainInvokeEvent, ...args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) {
      const missing = new Error(`No handler registered for '${channel}'`);
      // The mistake is the page's; the way it took through here tells nothing.
      missing.stack = String(missing);
      throw missing;
    }
    return handler(event, ...args);
  }

  /** A page that waits for the return value; without a listener there is none. */
  waitForReturnValue(channel: string, event: IpcMainEvent, ...args: unknown[]): Promise<unknown> {
    return new Promise(resolve => {
      Object.defineProperty(event, 'returnValue', { set: resolve });
      if (!announce(this, channel, event, ...args)) resolve(null);
    });
  }
}

export const ipcMain = new MainChannels();
