// Lets the user choose a file or a folder.
import { dirname } from 'node:path';
import { type BrowserWindow, dialog, type OpenDialogOptions } from 'electron';
import { isLive } from '../../../common/live-window';

/** Where the user chose last. Left to itself, each dialog begins in the folder for downloads. */
let lastFolder: string | undefined;

/** Over its owner while that can carry a dialog, else by itself. */
export async function showOpenDialog(owner: BrowserWindow | undefined, given: OpenDialogOptions) {
  const options = { ...given, defaultPath: given.defaultPath || lastFolder };
  const answer = await (isLive(owner)
    ? dialog.showOpenDialog(owner, options)
    : dialog.showOpenDialog(options));
  const [chosen] = answer.filePaths;
  if (chosen) lastFolder = given.properties?.includes('openDirectory') ? chosen : dirname(chosen);
  return answer;
}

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
