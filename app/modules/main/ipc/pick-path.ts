// Lets the user choose a file or a folder.
import { type BrowserWindow, dialog, type OpenDialogOptions } from 'electron';
import { isLive } from '../../../common/live-window';

/** Over its owner while that can carry a dialog, else by itself. */
export const showOpenDialog = (owner: BrowserWindow, options: OpenDialogOptions) =>
  isLive(owner) ? dialog.showOpenDialog(owner, options) : dialog.showOpenDialog(options);

export async function pickPath(owner: BrowserWindow, options: OpenDialogOptions) {
  const { canceled, filePaths } = await showOpenDialog(owner, options);
  const [path] = filePaths;
  return canceled || path === undefined
    ? ({ canceled: true } as const)
    : ({ canceled: false, path } as const);
}

/** Empty when the user chose none. */
export async function pickFolder(owner: BrowserWindow, title: string): Promise<string> {
  const picked = await pickPath(owner, { title, properties: ['openDirectory', 'createDirectory'] });
  return picked.canceled ? '' : picked.path;
}
