import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { app } from 'electron';
import { afterAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getMediaOutDir, setVideoOutBase } from '../../../../app/modules/main/data/rpa-paths';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/sandbox-media';
import { shutdown, start } from '../../../../app/modules/main/processes/py_bridge';
import { openedElsewhere, shell } from '../../../../standin/electron/desktop';
import { channels, request } from '../../../channels';
import { putPrograms } from '../../../programs';

register({ channels } as OverlayDeps);

let sandbox: string;
/** Made at the time given, in minutes. */
function make(minute: number, ...names: string[]): string {
  const file = join(...names);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, 'content');
  utimesSync(file, minute * 60, minute * 60);
  return file;
}
async function listed(): Promise<string[]> {
  const reply = await request('sandbox-list-files');
  return reply.success ? reply.files.map(({ name }) => name) : [reply.error];
}

beforeEach(() => {
  sandbox = mkdtempSync(join(tmpdir(), 'sandbox-'));
  setVideoOutBase(sandbox);
});
afterAll(shutdown);

it('lists the media of the sandbox, the newest first, and nothing that the program keeps for itself', async () => {
  const film = make(9, sandbox, 'b', 'clip.MP4');
  const dir = dirname(film);
  for (const name of ['c.png', 'a.png', 'b.wav']) make(5, sandbox, name);
  make(4, sandbox, '1', '2', '3', '4', '5', 'deep.svg');
  make(3, sandbox, 'b', '_Preview', 'own.gif');
  for (const hidden of ['_vqr_thumbs', '_vqrx', '_preview', '1/2/3/4/5/6']) make(9, sandbox, hidden, 'x.png');
  for (const name of ['notes.txt', 'png']) make(9, sandbox, name);

  expect(await listed()).toEqual(['clip.MP4', 'a.png', 'b.wav', 'c.png', 'deep.svg', 'own.gif']);
  expect(await request('sandbox-list-files')).toMatchObject({
    dir: sandbox,
    files: [{ path: film, dir, size: 7, mtime: 540_000, ext: '.MP4', category: 'video' }, {}, {}, {}, {}, {}],
  });
});

it('keeps the order of files of the same time among thousands', async () => {
  // One after the other, but never in the way of the test runner, which gives up a worker that is silent for a minute.
  for (let file = 0; file < 2500; file++) {
    const path = join(sandbox, `${file}.png`.padStart(8, '0'));
    await writeFile(path, '');
    await utimes(path, (file % 3) * 60, (file % 3) * 60);
  }
  const names = await listed();
  expect(names).toHaveLength(2500);
  const order = names.map(name => [-(Number.parseInt(name, 10) % 3), name] as const);
  expect(order).toEqual([...order].sort(([a, x], [b, y]) => a - b || (x < y ? -1 : 1)));
});

it('lists the common folders when no sandbox is chosen', async () => {
  setVideoOutBase('');
  // Installed in a folder of its own: other test files use the built program's.
  make(1, sandbox, 'vqr.exe');
  app.setPath('exe', join(sandbox, 'vqr.exe'));
  Object.assign(app, { isPackaged: true });
  onTestFinished(() => void Object.assign(app, { isPackaged: false }));
  const file = make(1, getMediaOutDir(), 'common.png');
  expect(await listed()).toEqual(['common.png']);
  expect(await request('sandbox-list-files')).toMatchObject({ dir: '' });
  expect(dirname(file)).toBe(join(sandbox, '聊天产物'));
});

it('shows folders and files in other programs', async () => {
  const file = make(1, sandbox, 'a.png');
  expect(await request('video-open-out-dir')).toEqual({ success: true, dir: sandbox });
  expect(await request('sandbox-open-root')).toEqual({ success: true, dir: sandbox });
  const path = file.replaceAll(sep, '//');
  expect(await request('reveal-path', { path })).toEqual({ success: true, action: 'reveal', path });
  const open = { path: file, mode: 'open' };
  expect(await request('reveal-path', open)).toEqual({ success: true, action: 'open', path: file });
  expect(openedElsewhere).toEqual([
    { by: 'openPath', target: sandbox },
    { by: 'openPath', target: sandbox },
    { by: 'showItemInFolder', target: file },
    { by: 'openPath', target: file },
  ]);

  vi.spyOn(shell, 'openPath').mockResolvedValue('没有关联的程序');
  expect(await request('reveal-path', open)).toEqual({ success: false, error: '没有关联的程序' });
  expect(await request('reveal-path')).toEqual({ success: false, error: '路径为空' });
  expect(await request('reveal-path', { path: 'package.json' })).toMatchObject({ error: '只支持绝对路径' });
  rmSync(sandbox, { recursive: true });
  expect(await request('reveal-path', open)).toMatchObject({
    error: `文件不存在（可能已被移动或删除）: ${file}`,
  });
  const error = '沙盒根未设置（先在底部选沙盒）';
  expect(await request('sandbox-open-root')).toEqual({ success: false, error, dir: sandbox });
});

it('takes pictures out of films through the Python bridge', async () => {
  const film = make(1, sandbox, 'film.mp4');
  expect(await request('sandbox-video-thumb', '')).toEqual({ success: false, error: '视频路径为空' });
  expect(await request('video-extract-last-frame', `${film}x`)).toMatchObject({ error: '视频文件不存在' });
  expect(await request('sandbox-video-thumb', film)).toMatchObject({ error: 'Python 进程未启动' });

  putPrograms({
    python: `#!${process.execPath}
if (process.argv[2].startsWith('-')) process.exit(0);
const answers = {
  video_thumbnail: path => ({ thumbUrl: 'url of ' + path, thumbPath: path, cached: true, more: 1 }),
  video_extract_last_frame: path => (path.includes('broken') ? { error: '没有画面' } : { path: path + '.jpg' }),
};
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, cmd, args } = JSON.parse(line);
  const data = args?.path?.includes('silent') ? null : (answers[cmd] ?? (() => ({})))(args?.path);
  console.log(JSON.stringify({ id, ok: true, data }));
});`,
  });
  await start();
  const thumbnail = { success: true, thumbUrl: `url of ${film}`, thumbPath: film, cached: true };
  expect(await request('sandbox-video-thumb', film)).toEqual(thumbnail);
  expect(await request('video-extract-last-frame', film)).toEqual({ success: true, path: `${film}.jpg` });
  const failures = { 'broken.mp4': '没有画面', 'silent.mp4': 'py-bridge 无返回' };
  for (const [name, error] of Object.entries(failures)) {
    expect(await request('video-extract-last-frame', make(1, sandbox, name))).toEqual({
      success: false,
      error,
    });
  }
});
