import { BrowserWindow } from 'electron';
import { expect, it } from 'vitest';
import { confineEmbeddedPages } from '../../../../../app/modules/main/own-windows/main-window/embedded-pages';

it('gives an embedded page nothing of the program, whatever its host asks for', () => {
  const { webContents } = new BrowserWindow();
  confineEmbeddedPages(webContents);
  const preferences = {
    preload: '/bridge.js',
    nodeIntegration: true,
    contextIsolation: false,
    webSecurity: false,
  };
  const params = { src: 'https://a.example/', partition: '' };
  webContents.emit('will-attach-webview', {}, preferences, params);
  expect(preferences).toMatchObject({ nodeIntegration: false, contextIsolation: true, webSecurity: true });
  expect(preferences).not.toHaveProperty('preload');
  expect(params.partition).not.toBe('');
});
