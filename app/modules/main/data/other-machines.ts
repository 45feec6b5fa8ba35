// Paths that lead to other machines. Windows logs in with the user's name at whatever machine a path names, so one that
// comes from outside, a picture in a chat perhaps, is only followed to where the user's own folders lie.
import { win32 } from 'node:path';
import { usedFolders } from './rpa-paths';

const LONG_FORM = /^[\\/]{2}[?.][\\/]UNC[\\/]/i;

/** Machine and share of a path, in any spelling that Windows takes; empty for one on this machine. */
function shareOf(path: string): string {
  const plain = path.replace(LONG_FORM, '\\\\');
  return /^[\\/]{2}/.test(plain) ? win32.parse(win32.normalize(plain)).root.toLowerCase() : '';
}

const workspaceShares = new Set<string>();

/** The workspace of a run is the user's choice. */
export function trustWorkspace(folder: string): void {
  workspaceShares.add(shareOf(folder));
}

export function leadsToStranger(path: string): boolean {
  const share = shareOf(path);
  if (!share || workspaceShares.has(share)) return false;
  return !usedFolders().some(folder => shareOf(folder) === share);
}
