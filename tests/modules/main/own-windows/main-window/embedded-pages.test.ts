import { BrowserWindow, type Session, session } from 'electron';
import { expect, it, vi } from 'vitest';
import { confineEmbeddedPages } from '../../../../../app/modules/main/own-windows/main-window/embedded-pages';

it('gives an embedded page nothing of the program, whatever its host asks for', () => {
  const { webContents } = new BrowserWindow();
  type Handler = NonNullable<Parameters<Session['setPermissionRequestHandler']>[0]>;
  const grants = vi.fn<Handler>();
  vi.spyOn(session, 'fromPartition').mockReturnValue({
    webRequest: { onBeforeRequest: () => {} },
    setPermissionCheckHandler: () => {},
    setPermissionRequestHandler: (handler: Handler) => grants.mockImplementation(handler),
  } as unknown as Session);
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

  const answers = (['media', 'openExternal', 'fullscreen'] as const).map(permission => {
    const answer = vi.fn();
    grants(webContents, permission, answer, {} as never);
    return answer.mock.calls[0]![0];
  });
  expect(answers).toEqual([false, false, true]);
});
