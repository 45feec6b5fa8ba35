// Lets the user choose a file or a folder.
import { type BrowserWindow, dialog, type OpenDialogOptions } from 'electron';

export async function pickPath(owner: BrowserWindow, options: OpenDialogOptions) {
  const { canceled, filePaths } = await dialog.showOpenDialog(owner, options);
  const [path] = filePaths;
  return canceled || path === undefined
    ? ({ canceled: true } as const)
    : ({ canceled: false, path } as const);
}
