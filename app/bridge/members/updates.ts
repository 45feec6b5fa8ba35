// Updates of the program.
import { onUpdateMessage } from '../main-window-pushes';
import type { MemberTable } from '../relay';

export const updatesMembers = {
  onUpdateMessage: { make: onUpdateMessage },
  checkForUpdate: { request: 'vqr-check-update' },
  downloadUpdate: { request: 'vqr-download-update' },
  quitAndInstall: { request: 'vqr-quit-install' },
} satisfies MemberTable;
