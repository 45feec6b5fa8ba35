import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { app, BrowserWindow } from 'electron';
import { expect, it, vi } from 'vitest';
import { feedComfyProgress } from '../../../../app/modules/main/engines/comfy-progress';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/workspace';
import { getActiveWebviewId } from '../../../../app/modules/main/own-windows/workspace_browser_state';
import { preparedAnswers, shownDialogs } from '../../../../standin/electron/dialog';
import { channels, request, send } from '../../../channels';

const mainWindow = new BrowserWindow();
register({ channels, mainWindow } as unknown as HandlerDeps);

it('makes the default workspace only when it is asked to', async () => {
  app.setPath('documents', mkdtempSync(join(tmpdir(), 'documents-')));
  const path = join(app.getPath('documents'), 'Velquor工作空间');
  expect(await request('get-default-workspace')).toEqual({ path, exists: false });
  expect(await request('ensure-workspace', path)).toEqual({ success: true, path });
  expect(await request('get-default-workspace')).toEqual({ path, exists: true });
  const file = join(path, 'file');
  writeFileSync(file, '');
  expect(await request('ensure-workspace', file)).toEqual({ success: true, path: file });
  expect(await request('ensure-workspace', join(file, 'below'))).toMatchObject({ success: false });
  expect(existsSync(join(file, 'below'))).toBe(false);
  expect(await request('ensure-workspace')).toMatchObject({ success: false, error: expect.any(String) });
});

it('lets the user pick folders and videos', async () => {
  const files = [join('/films', 'a.mp4'), join('/films', 'b.mov')];
  preparedAnswers.showOpenDialog = [
    { filePaths: files },
    { filePaths: files },
    { filePaths: files },
    { canceled: true },
  ];
  expect(await request('select-workspace')).toEqual({ canceled: false, path: files[0] });
  expect(await request('select-video-file')).toEqual({ canceled: false, path: files[0], name: 'a.mp4' });
  expect(await request('select-video-files')).toEqual({
    canceled: false,
    files: [
      { path: files[0], name: 'a.mp4' },
      { path: files[1], name: 'b.mov' },
    ],
  });
  expect(await request('select-video-file')).toEqual({ canceled: true });
  expect(shownDialogs.at(-1)!.options).toMatchObject({
    defaultPath: dirname(files[0]!),
    filters: [{ name: '视频' }],
    properties: ['openFile'],
  });
});

it('keeps the id of the browser view while it is one', () => {
  for (const [reported, kept] of [
    [12, 12],
    ['12', null],
    [7, 7],
    [-1, null],
    [3, 3],
    [undefined, null],
  ]) {
    send(mainWindow.webContents, 'workspace-browser-set-active', reported);
    expect(getActiveWebviewId()).toBe(kept);
  }
});

it("relays what the engine's console shows of its progress", () => {
  const pushed = vi.spyOn(mainWindow.webContents, 'send');
  const pieces = [
    'loading\r  3%|▎         | 1/3',
    '0 [01:22<39:40, 82.07s/it]',
    '\r\n45%|████      |\n100%|█| 30/30, 10%| 1/5\n 50%| 1/',
    'x'.repeat(1_000_001),
    `\n${'1'.repeat(300_000)}`,
    '\n50%| 2/4\n',
  ];
  const start = process.cpuUsage();
  for (const piece of pieces) feedComfyProgress(Buffer.from(piece));
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000);
  expect(pushed.mock.calls).toEqual([
    ['comfy-sampling-progress', { pct: 3, step: 1, total: 30 }],
    ['comfy-sampling-progress', { pct: 100, step: 30, total: 30 }],
    ['comfy-sampling-progress', { pct: 50, step: 2, total: 4 }],
  ]);
  vi.spyOn(mainWindow, 'isDestroyed').mockReturnValue(true);
  feedComfyProgress('50%| 3/4\n');
  expect(pushed).toHaveBeenCalledTimes(3);
});
