// Linux only: shell scripts take the place of the installer.
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import type { AppUpdater } from 'electron-updater';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { _setActiveWriteLog } from '../../../../app/common/logger';
import { ipcMain } from '../../../../standin/electron/ipc-main';
import { request } from '../../../channels';
import { type FileServer, serveFiles } from '../../../file-server';

const load = createRequire(import.meta.url);
const clientPath = load.resolve('electron-updater');
const { NsisUpdater } = load('electron-updater') as typeof import('electron-updater');
const modulePath = load.resolve('../../../../dist/app/modules/main/ipc/update.js');
const disk: typeof import('node:fs') = load('node:fs');

const installer = Buffer.from('no program');
const sha512 = createHash('sha512').update(installer).digest('base64');
let server: FileServer;
let home: string;
const log: string[] = [];
const quit = vi.fn();

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'update-'));
  app.setPath('userData', home);
  const release = Buffer.from(
    `version: 2.0.0\nfiles:\n  - url: setup.exe\n    sha512: ${sha512}\n    size: ${installer.length}\n`,
  );
  server = await serveFiles({ 'latest-linux.yml': release, 'setup.exe': installer });
  writeFileSync(
    join(home, 'app-update.yml'),
    `provider: generic\nurl: ${server.url}\nupdaterCacheDirName: cache\n`,
  );
  // Asked whether the installer may change the computer, the user says no.
  writeFileSync(join(home, 'elevate.exe'), `#!/bin/sh\necho asked >> '${home}/asked'\nexit 1\n`, {
    mode: 0o755,
  });
  Object.assign(process, { resourcesPath: home });
  (app as { isPackaged: boolean }).isPackaged = true;
  _setActiveWriteLog((_level: string, _tag: string, message: string) => void log.push(message));
  quit.mockClear();
  log.length = 0;
});
afterAll(() => {
  (app as { isPackaged: boolean }).isPackaged = false;
  Reflect.deleteProperty(process, 'resourcesPath');
});

/** The program starts anew, finds the new version, and does with it what it does. */
async function start(): Promise<void> {
  const client = new NsisUpdater(undefined, {
    version: '1.0.0',
    name: 'program',
    isPackaged: true,
    appUpdateConfigPath: join(home, 'app-update.yml'),
    userDataPath: home,
    baseCachePath: home,
    whenReady: async () => {},
    relaunch() {},
    quit,
    onQuit() {},
  });
  const fetched = async (url: URL | string) => Buffer.from(await (await fetch(url)).arrayBuffer());
  Object.assign(client, {
    logger: null,
    disableDifferentialDownload: true,
    httpExecutor: {
      request: async ({ protocol, hostname, port, path }: Record<string, string>) =>
        String(await fetched(`${protocol}//${hostname}:${port}${path}`)),
      download: async (url: URL, file: string) => writeFileSync(file, await fetched(url)),
    },
  });
  load.cache[clientPath]!.exports = { autoUpdater: client satisfies AppUpdater };
  for (const channel of ['vqr-check-update', 'vqr-download-update', 'vqr-quit-install'])
    ipcMain.removeHandler(channel);
  delete load.cache[modulePath];
  const update = load(modulePath) as typeof import('../../../../app/modules/main/ipc/update');
  update.registerUpdateChannels();
  const isDownloaded = new Promise(resolve => client.once('update-downloaded', resolve));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  update.setUpUpdates(() => {});
  vi.advanceTimersByTime(3000);
  vi.useRealTimers();
  await isDownloaded;
  await new Promise(resolve => setImmediate(resolve));
}

const timesAsked = () =>
  existsSync(join(home, 'asked')) ? readFileSync(join(home, 'asked'), 'utf8').trim().split('\n').length : 0;

it('runs on after an installer that was refused, until the user asks for it or a day has passed', async () => {
  await start();
  await vi.waitFor(() => expect([timesAsked(), quit.mock.calls.length]).toEqual([1, 1]));
  for (const _start of [1, 2, 3]) await start();
  expect([timesAsked(), quit.mock.calls.length]).toEqual([1, 1]);
  expect(log.filter(line => line.includes('暂不自动安装：一天内已尝试安装过'))).toHaveLength(3);

  expect(await request('vqr-quit-install')).toEqual({ ok: true });
  await vi.waitFor(() => expect([timesAsked(), quit.mock.calls.length]).toEqual([2, 2]));
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 25 * 60 * 60 * 1000);
  await start();
  await vi.waitFor(() => expect([timesAsked(), quit.mock.calls.length]).toEqual([3, 3]));
  vi.mocked(Date.now).mockRestore();
});

it('installs when the user asks for it again after Windows has refused the installer', async () => {
  const elevate = readFileSync(join(home, 'elevate.exe'));
  rmSync(join(home, 'elevate.exe'));
  await start();
  expect(log.at(-1)).toContain('ENOENT');
  writeFileSync(join(home, 'elevate.exe'), elevate, { mode: 0o755 });
  expect(await request('vqr-quit-install')).toEqual({ ok: true });
  await vi.waitFor(() => expect(timesAsked()).toBe(1));
});

it('leaves the old version in place where the new one may not fit', async () => {
  const statfs = vi.spyOn(disk, 'statfsSync').mockReturnValue({ bavail: 1, bsize: 2 ** 30 } as never);
  await start();
  expect(quit).not.toHaveBeenCalled();
  expect(log).toContain('新版本 v2.0.0 已下载，暂不自动安装：磁盘剩余空间不足 2 GB');
  statfs.mockRestore();
  await start();
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce());
});
