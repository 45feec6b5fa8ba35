// What the program tells Electron and Windows about itself before it starts.
import { app, Menu } from 'electron';

/** The installer gives it to the program's shortcut: Windows shows notifications of no other program. */
export const APP_ID = 'com.velquor.desktop';

/** Its keys would work in windows without a frame, too: Ctrl+W closes them, and Ctrl+R loads their page anew. */
export const removeDefaultMenu = () => Menu.setApplicationMenu(null);

/** Users' files may be archives of other programs: else Electron shows each as a folder, which can't be copied or deleted. */
export function seeArchivesAsFiles(): void {
  process.noAsar = true;
}

export function takeAppId(): void {
  if (app.isPackaged) app.setAppUserModelId(APP_ID);
}
