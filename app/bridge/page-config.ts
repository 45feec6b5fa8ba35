// The page's own configuration: one record, kept as JSON text under one key of the program's store.
import type { ChannelClient } from '../channels';
import { messageOf } from '../common/error-text';

export const loadConfig = (ipc: ChannelClient) => async () => {
  try {
    const stored = await ipc.invoke('store-get', 'config');
    const data = (typeof stored === 'string' && stored ? JSON.parse(stored) : stored) || {};
    return { success: true, data };
  } catch (error) {
    return { success: false, data: {}, error: messageOf(error) };
  }
};

/** The main process merges: windows that save at the same time must not undo each other's fields. */
export const saveConfig = (ipc: ChannelClient) => async (fields: Record<string, unknown>) => {
  try {
    return await ipc.invoke('store-merge-config', fields);
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
};
