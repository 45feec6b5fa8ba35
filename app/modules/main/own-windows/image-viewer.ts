// Shows a picture in a window of its own, with zoom and drag.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserWindow } from 'electron';
import { messageOf } from '../../../common/error-text';

/** The page comes without its picture: addresses are limited to 2 MB, and pictures are not. */
export function openImageViewer(picture: string): void {
  const window = new BrowserWindow({
    width: 960,
    height: 720,
    minWidth: 400,
    minHeight: 300,
    autoHideMenuBar: true,
    title: '图片查看器',
    backgroundColor: '#1a1a2e',
    webPreferences: { contextIsolation: true, nodeIntegration: false, sandbox: true },
  });
  const page = readFileSync(join(__dirname, 'image-viewer.html'), 'utf8');
  window
    .loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
    .then(() => window.webContents.executeJavaScript(`document.images[0].src = ${JSON.stringify(picture)}`))
    .catch(error => console.warn(`[image-viewer] ${messageOf(error)}`));
}
