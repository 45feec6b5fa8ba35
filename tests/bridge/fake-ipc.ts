// A channel client that records what leaves the page and lets a test push messages back.
import { EventEmitter } from 'node:events';
import type { ChannelClient } from '../../app/channels';

export function fakeIpc(answers: Record<string, unknown> = {}) {
  const pushes = new EventEmitter();
  const sent: unknown[][] = [];
  const ipc = {
    async invoke(channel: string, ...args: unknown[]) {
      sent.push([channel, ...args]);
      if (answers[channel] instanceof Error) throw answers[channel];
      return answers[channel];
    },
    send: (channel: string, ...args: unknown[]) => void sent.push([channel, ...args]),
    sendSync: (channel: string) => answers[channel],
    on: (channel: string, listener: () => void) => pushes.on(channel, listener),
    removeListener: (channel: string, listener: () => void) => pushes.off(channel, listener),
  } as unknown as ChannelClient;
  const push = (channel: string, ...args: unknown[]) => pushes.emit(channel, { sender: 'Electron' }, ...args);
  return { ipc, sent, push };
}
