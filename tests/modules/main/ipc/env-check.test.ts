import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { release, tmpdir, type } from 'node:os';
import { join } from 'node:path';
import { screen } from 'electron';
import { afterAll, expect, it, vi } from 'vitest';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/env-check';
import { shutdown } from '../../../../app/modules/main/processes/py_bridge';
import { setDesktop } from '../../../../standin/desktop/state';
import { channels, request } from '../../../channels';
import { onLinux } from '../../../on-linux';

register({ channels } as OverlayDeps);
afterAll(shutdown);

it('tells the model how many physical pixels there are', async () => {
  const monitor = (id: number, x: number, width: number, height: number, scaleFactor: number) => ({
    ...{ id, name: `${id}`, scaleFactor },
    bounds: { x, y: 0, width, height },
  });
  setDesktop({ monitors: [monitor(7, 0, 3441, 1442, 1.875), monitor(8, 3441, 1920, 1080, 1.5)] });
  expect(await request('get-env-snapshot')).toEqual({
    os: `${type()} ${release()} (${process.arch})`,
    shell: 'PowerShell (Windows)',
    screenPhysicalSize: { width: 3441, height: 1442 },
    scaleFactor: 1.875,
    displays: [
      {
        ...{ width: 3441, height: 1442, logicalWidth: 1835, logicalHeight: 769, scaleFactor: 1.875 },
        ...{ boundsX: 0, boundsY: 0, primary: true },
      },
      {
        ...{ width: 1920, height: 1080, logicalWidth: 1280, logicalHeight: 720, scaleFactor: 1.5 },
        ...{ boundsX: 1835, boundsY: 0, primary: false },
      },
    ],
    hint: '所有截图/点击的坐标参数都是【屏幕物理像素】。逻辑分辨率 = 物理 ÷ scaleFactor。 主屏物理 3441×1442，缩放比 1.875。',
  });

  vi.spyOn(screen, 'getAllDisplays').mockImplementationOnce(() => {
    throw new Error('x'.repeat(200));
  });
  const reduced = { os: `${type()} ${release()}`, shell: 'PowerShell (Windows)', _error: 'x'.repeat(120) };
  expect(await request('get-env-snapshot')).toEqual(reduced);
});

onLinux('starts the Python process when it checks it', async () => {
  const reply = await request('check-python-env');
  expect(reply).toMatchObject({
    python: { ok: true, version: expect.stringMatching(/^Python 3/) },
    npm_deps: { ok: true, missing: [], total: 5 },
    py_bridge: { ok: true, detail: '已启动' },
  });
  expect((await request('check-python-env')).py_bridge.detail).toBe('运行中');
});

it('shows and changes files of the user, and makes none', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'preview-'));
  const file = join(folder, '幻灯片.html');
  writeFileSync(file, 'old');
  expect(await request('preview-write-file', file, '中文')).toEqual({ ok: true, bytes: 6 });
  expect(Buffer.from(await request('preview-read-file', file)).toString()).toBe('中文');

  const missing = join(folder, 'missing');
  const long = 'x'.repeat(513);
  const large = 'x'.repeat(8 * 1024 * 1024);
  expect(await request('preview-write-file', file, large)).toEqual({ ok: true, bytes: large.length });
  await expect(request('preview-read-file', missing)).rejects.toThrow(`文件不存在: ${missing}`);
  await expect(request('preview-read-file', folder)).rejects.toThrow('EISDIR');
  const refusals: [unknown, unknown, string][] = [
    [long, 1, '非法路径'],
    [file, 1, '内容必须是字符串'],
    [file, `${large}x`, '内容过大（超过 8MB）'],
    [missing, '', `文件不存在（不新建，只改已有文件）: ${missing}`],
    [folder, '', `目标不是文件: ${folder}`],
  ];
  for (const [path, content, reason] of refusals) {
    await expect(request('preview-write-file', path, content)).rejects.toThrow(reason);
  }
  expect(existsSync(missing)).toBe(false);
  expect(readFileSync(file)).toHaveLength(large.length);
});
