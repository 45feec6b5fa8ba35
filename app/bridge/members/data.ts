// The key-value store, and the disk space that leftovers take.
import { loadConfig, saveConfig } from '../page-config';
import { type MemberTable, orDefault } from '../relay';

export const dataMembers = {
  // Page configuration
  loadConfig: { make: loadConfig },
  saveConfig: { make: saveConfig },
  // Key-value store and disk clean-up
  storeGet: { request: 'store-get', args: 1 },
  storeSet: { request: 'store-set', args: 2 },
  getLocalStorageInfo: {
    request: 'get-local-storage-info',
    args: workspacePaths => [{ workspacePaths: orDefault(workspacePaths, []) }],
  },
  cleanLocalStorage: {
    request: 'clean-local-storage',
    args: (key, workspacePaths, logRetentionDays) => [
      {
        key,
        workspacePaths: orDefault(workspacePaths, []),
        logRetentionDays: orDefault(logRetentionDays, 3),
      },
    ],
  },
} satisfies MemberTable;
