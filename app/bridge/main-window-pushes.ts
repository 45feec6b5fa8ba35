// Messages of the main process that reach the page in another form than they were sent.
import type { ChannelClient } from '../channels';
import { subscribe } from './relay';

/** Push channel to the type under which the page knows its messages. */
const UPDATE_MESSAGES = [
  ['update-available', 'available'],
  ['update-progress', 'progress'],
  ['update-downloaded', 'downloaded'],
  ['update-error', 'error'],
  ['update-not-available', 'update-not-available'],
] as const;

/** One subscription to all that the updater says; answers the function that ends it. */
export const onUpdateMessage =
  (ipc: ChannelClient) => (callback: (message: { type: string; data: unknown }) => void) => {
    const endings = UPDATE_MESSAGES.map(([channel, type]) =>
      subscribe(ipc, channel, (data?: unknown) => callback({ type, data })),
    );
    return () => {
      for (const end of endings) end();
    };
  };

/** For the page's whole life: the page must see its own failure to take a task back, and can't stop listening. */
export const onDockTask = (ipc: ChannelClient) => (callback: (taskId: unknown) => void) => {
  ipc.on('dock-task', (_event, taskId) => {
    callback(taskId);
  });
};
