import { EventEmitter } from 'node:events';
import { createRequire } from 'node:module';
import { app, autoUpdater, BrowserWindow } from 'electron';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { _setActiveWriteLog } from '../../../../app/common/logger';
import { main } from '../../../../app/common/shared-windows';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { register as registerTools } from '../../../../app/modules/main/ipc/tools';
import { register, registerUpdateChannels, setUpUpdates } from '../../../../app/modules/main/ipc/update';
import { activeExecutions, newExecution } from '../../../../app/modules/main/tool-hub/executions';
import { description } from '../../../../app/program';
import { attachQuitPaths, isQuitting } from '../../../../app/start-up/quit';
import { ipcMain } from '../../../../standin/electron/ipc-main';
import { channels, request } from '../../../channels';

function startInstaller(): void {
  setImmediate(() => autoUpdater.emit('before-quit-for-update'));
}

const client = Object.assign(new EventEmitter(), {
  autoDownload: false,
  autoInstallOnAppQuit: false,
  currentVersion: { version: '1.0.0' },
  checkForUpdates: vi.fn(async () => ({
    updateInfo: { version: '2.0.0' },
    downloadPromise: Promise.reject(new Error('cut off')),
  })),
  downloadUpdate: vi.fn(() => Promise.reject(new Error('nothing to download'))),
  quitAndInstall: vi.fn(startInstaller),
});
const send = vi.fn();
const splashSend = vi.fn();
const log = vi.fn();
const { version } = description;
const electron = app as unknown as { isPackaged: boolean } & EventEmitter;

beforeAll(() => {
  const load = createRequire(import.meta.url);
  const path = load.resolve('electron-updater');
  load.cache[path] = { id: path, loaded: true, exports: { autoUpdater: client } } as unknown as NodeJS.Module;
  _setActiveWriteLog(log);
});
afterAll(() => {
  electron.isPackaged = false;
});
beforeEach(() => vi.clearAllMocks());

function registerAnew(isPackaged: boolean): void {
  electron.isPackaged = isPackaged;
  for (const channel of ['vqr-check-update', 'vqr-download-update', 'vqr-quit-install'])
    ipcMain.removeHandler(channel);
  registerUpdateChannels();
}

it('checks nothing in development', async () => {
  registerAnew(false);
  setUpUpdates(splashSend);
  expect(client.eventNames()).toEqual([]);
  expect(await request('vqr-check-update')).toEqual({ dev: true, version });
  expect(await request('vqr-download-update')).toEqual({ dev: true });
  expect(await request('vqr-quit-install')).toEqual({ dev: true });
});

it('checks, tells the page, and installs what it has downloaded', async () => {
  registerAnew(true);
  vi.useFakeTimers();
  setUpUpdates(splashSend);
  vi.advanceTimersByTime(3000);
  vi.useRealTimers();
  expect(client).toMatchObject({ autoDownload: true, autoInstallOnAppQuit: true });
  expect(client.checkForUpdates).toHaveBeenCalledOnce();

  // During the splash there is no page to tell.
  client.emit('update-available', { version: '2.0.0' });
  expect(log).toHaveBeenLastCalledWith('信息', '更新', '发现新版本 v2.0.0，当前 v1.0.0，自动下载中...');
  expect(splashSend).toHaveBeenLastCalledWith('发现新版本 v2.0.0，正在自动下载更新...', 'info', 6);
  main.window = { isDestroyed: () => false, webContents: { send } } as unknown as BrowserWindow;
  client.emit('update-available', { version: '2.0.0' });
  client.emit('download-progress', { percent: 41.6, transferred: 5, total: 12, bytesPerSecond: 3, delta: 1 });
  client.emit('update-not-available');
  client.emit('error', new Error(''));
  client.emit('update-downloaded', { version: '2.0.0' });
  expect(send.mock.calls).toEqual([
    ['update-available', { version: '2.0.0', currentVersion: '1.0.0', autoDownload: true }],
    ['update-progress', { percent: 42, transferred: 5, total: 12, bytesPerSecond: 3 }],
    ['update-not-available'],
    ['update-error', { message: '更新失败' }],
    ['update-downloaded'],
  ]);
  expect(client.quitAndInstall).toHaveBeenCalledExactlyOnceWith(true, true);
  expect(await request('vqr-check-update')).toEqual({ checking: true, version });
  expect(await request('vqr-download-update')).toEqual({ downloading: true });
});

it('ends at once for an installer, whoever asked for it, and goes on when there is none', async () => {
  registerAnew(true);
  register({} as HandlerDeps);
  attachQuitPaths();
  registerTools({
    channels,
    mainWindow: new BrowserWindow({ show: false }),
    writeLog: log,
  } as unknown as HandlerDeps);
  const quit = vi.spyOn(app, 'quit').mockReturnValue();
  /** Whether the program would end at once. */
  const requestQuit = () => {
    const preventDefault = vi.fn();
    electron.emit('before-quit', { preventDefault });
    return preventDefault.mock.calls.length === 0;
  };
  expect(await request('check-for-update')).toEqual({ success: true, info: { version: '2.0.0' } });
  expect(await request('start-update-download')).toEqual({ success: false, error: 'nothing to download' });

  expect(await request('quit-and-install')).toEqual({ success: true });
  expect(client.quitAndInstall).toHaveBeenLastCalledWith();
  expect(requestQuit()).toBe(true);
  expect(await request('vqr-quit-install')).toEqual({ ok: true });
  expect(requestQuit()).toBe(true);
  expect(quit).not.toHaveBeenCalled();

  // The client tells of it by its notice alone.
  client.quitAndInstall.mockImplementation(() => void client.emit('error', new Error('no installer')));
  expect(await request('vqr-quit-install')).toEqual({ error: 'no installer' });
  expect(await request('quit-and-install')).toEqual({ success: false, error: 'no installer' });

  // After one that couldn't start, it ignores a call.
  client.quitAndInstall.mockImplementationOnce(() => {}).mockImplementationOnce(startInstaller);
  expect(await request('vqr-quit-install')).toEqual({ ok: true });
  client.quitAndInstall.mockImplementation(() => {});
  expect(await request('vqr-quit-install')).toEqual({ error: expect.stringContaining('再试一次') });
  expect(isQuitting()).toBe(false);

  // Or only when it has asked the program to quit.
  const ends: boolean[] = [];
  const execution = newExecution();
  activeExecutions.add(execution);
  client.quitAndInstall.mockImplementation(() => {
    setImmediate(() => {
      autoUpdater.emit('before-quit-for-update');
      ends.push(requestQuit());
    });
    queueMicrotask(() => client.emit('error', new Error('spawn EPERM')));
  });
  expect(await request('vqr-quit-install')).toEqual({ error: 'spawn EPERM' });
  expect(ends).toEqual([false]);
  expect(execution.cancelled).toBe(false);
  expect([isQuitting(), quit.mock.calls]).toEqual([false, []]);

  expect(requestQuit()).toBe(false);
  expect(execution.cancelled).toBe(true);
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce());
});
