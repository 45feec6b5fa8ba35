import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { app, BrowserWindow } from 'electron';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { saveImage } from '../../../../app/modules/main/data/attachment-store';
import { setVideoOutBase } from '../../../../app/modules/main/data/rpa-paths';
import { getComfyUIBasedir } from '../../../../app/modules/main/data/vqr-root';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/sandbox-save';
import { serveLocalFile } from '../../../../app/modules/main/own-windows/local-media';
import { preparedAnswers } from '../../../../standin/electron/dialog';
import { channels, request } from '../../../channels';
import { onLinux } from '../../../on-linux';

register({ channels, mainWindow: new BrowserWindow(), writeLog() {} } as unknown as OverlayDeps);

let sandbox: string;
let elsewhere: string;
function make(folder: string, name: string, content = 'content'): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

beforeEach(() => {
  sandbox = mkdtempSync(join(tmpdir(), 'sandbox-'));
  elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
  setVideoOutBase(sandbox);
});

describe('deleting', () => {
  const OUTSIDE = '路径不在合法沙盒/线索目录内，拒绝删除（保护系统文件）';

  it('takes single files of the sandbox only', async () => {
    const file = make(sandbox, 'a.png');
    const neighbour = make(`${sandbox}2`, 'a.png');
    const refused = {
      '': '路径为空',
      [neighbour]: OUTSIDE,
      [join(sandbox, '..', 'a.png')]: OUTSIDE,
      [`${file}x`]: '文件不存在',
      [sandbox]: '是目录不是文件（删除目录请用专门接口）',
    };
    for (const [path, error] of Object.entries(refused)) {
      expect(await request('sandbox-delete-file', path)).toEqual({ success: false, error });
    }
    expect(await request('sandbox-delete-file', `${sandbox}${sep}.${sep}a.png`)).toEqual({
      success: true,
      path: file,
    });
    expect(existsSync(file)).toBe(false);
    expect(existsSync(neighbour)).toBe(true);
  });

  onLinux('never reaches through links', async () => {
    const file = make(elsewhere, 'a.png');
    symlinkSync(elsewhere, join(sandbox, 'folder'));
    symlinkSync(file, join(sandbox, 'link.png'));
    const throughFolder = await request('sandbox-delete-file', join(sandbox, 'folder', 'a.png'));
    expect(throughFolder).toEqual({ success: false, error: OUTSIDE });
    expect(await request('sandbox-delete-file', join(sandbox, 'link.png'))).toMatchObject({ success: true });
    expect(readdirSync(sandbox)).toEqual(['folder']);
    expect(existsSync(file)).toBe(true);

    // A sandbox may itself be reached through a link.
    const linked = join(sandbox, 'folder');
    setVideoOutBase(linked);
    expect(await request('sandbox-delete-file', join(linked, 'a.png'))).toMatchObject({ success: true });
  });
});

describe('remote media', () => {
  const server = createServer(({ url }, reply) => {
    reply.statusCode = url === '/missing' ? 404 : 200;
    if (url !== '/broken.png') return void reply.end('picture');
    reply.setHeader('Content-Length', 100);
    reply.write('pict', () => reply.destroy());
  });
  let address: string;
  beforeAll(async () => {
    await once(server.listen(0), 'listening');
    address = `http://localhost:${(server.address() as AddressInfo).port}`;
  });
  afterAll(() => void server.close());

  it.each([
    ['/a.png', '', 'a.png'],
    ['/a.png?sign=b/c', undefined, 'a.png'],
    ['/a.png', 'result', 'result.bin'],
    ['/a.png', 'a:b.png', 'ab.png'],
    ['/a.png', `海\n边${'，落日'.repeat(99)}.png`, expect.stringMatching(/^海边(，落日){21}，\.png$/)],
    ['/x?filename=..%2F..%2F%E5%9B%BE.png&y=1', '', '....图.png'],
    ['/x?filename=%E5%.png', '', '%E5%.png'],
    ['/', '', expect.stringMatching(/^media_\d{13}\.bin$/)],
  ])('saves %s with the hint %j under a name of its own', async (path, hint, name) => {
    const reply = await request('save-remote-media', address + path, hint, ` ${elsewhere} `);
    expect(reply).toMatchObject({ success: true });
    expect(readdirSync(elsewhere)).toEqual([name]);
  });

  it('never writes two files into one', async () => {
    const url = `${address}/a.png`;
    const save = () => request('save-remote-media', url, 'a.png', join(elsewhere, 'gone'));
    const replies = await Promise.all([save(), save(), save()]);
    const paths = replies.map(reply => reply.success && reply.localPath);
    expect(paths.sort()).toEqual(['a-1.png', 'a-2.png', 'a.png'].map(name => join(sandbox, name)));
    expect(readdirSync(sandbox)).toHaveLength(3);
  });

  it('says why there is no file', async () => {
    expect(await request('save-remote-media', 'file:///etc/passwd')).toEqual({
      success: false,
      error: '非法 URL',
    });
    const missing = await request('save-remote-media', `${address}/missing`);
    expect(missing).toEqual({ success: false, error: 'HTTP 404' });
    expect(await request('save-remote-media', `${address}/broken.png`)).toMatchObject({ success: false });
    expect(readdirSync(sandbox)).toEqual([]);
  });
});

it('copies dropped files once', async () => {
  const source = make(elsewhere, 'a.b.txt', '12');
  const drop = () => request('sandbox-save-import', source);
  const first = { success: true, localPath: join(sandbox, 'a.b.txt'), size: 2, reused: false };
  expect(await Promise.all([drop(), drop()])).toEqual([first, { ...first, reused: true }]);
  writeFileSync(source, '123');
  expect(await drop()).toEqual({ ...first, localPath: join(sandbox, 'a.b_1.txt'), size: 3 });
  writeFileSync(source, '21');
  expect(await drop()).toEqual({ ...first, localPath: join(sandbox, 'a.b_2.txt') });
  expect(readFileSync(join(sandbox, 'a.b.txt'), 'utf8')).toBe('12');

  expect(await request('sandbox-save-import')).toMatchObject({ error: '源路径为空' });
  expect(await request('sandbox-save-import', '/no')).toMatchObject({ error: '源文件不存在: /no' });
  const folder = await request('sandbox-save-import', elsewhere);
  expect(folder).toMatchObject({ error: '仅支持复制文件（目录请打包成压缩包再拖入）' });
});

describe('data URLs', () => {
  it('are made of small media files', async () => {
    const dataUrl = 'data:audio/mpeg;base64,c291bmQ=';
    const sound = make(elsewhere, 'a.b.MP3', 'sound');
    expect(await request('local-file-read-data-url', sound)).toEqual({ success: true, dataUrl });
    const largest = make(elsewhere, 'a.png', 'x'.repeat(5 * 1024 * 1024));
    expect(await request('local-file-read-data-url', largest)).toMatchObject({ success: true });

    const refused = {
      '': '路径为空',
      '/no.png': '文件不存在: /no.png',
      [elsewhere]: '仅支持文件',
      [make(elsewhere, 'a.txt')]: '仅支持图片/音频/视频文件',
      [make(elsewhere, 'b.txt', 'x'.repeat(5 * 1024 * 1024 + 1))]:
        '文件超过 5MB，跳过视觉读取（走工具路径编辑）',
    };
    for (const [path, error] of Object.entries(refused)) {
      expect(await request('local-file-read-data-url', path)).toEqual({ success: false, error });
    }
  });

  it.each([
    ['image/webp', Buffer.from('RIFF....WEBPVP8 ')],
    ['image/jpeg', Buffer.from([0xff, 0xd8, 0xff, 0xe0])],
    ['image/png', Buffer.from('BM......')],
  ])('are made of stored attachments: %s', async (mime, picture) => {
    const { attachmentId } = await saveImage(picture);
    expect(await request('get-attachment', attachmentId)).toEqual({
      success: true,
      dataUrl: `data:${mime};base64,${picture.toString('base64')}`,
      bytes: picture.length,
      mime,
    });
  });

  it('name an attachment that is missing', async () => {
    const error = `附件不存在：${'x'.repeat(40)}`;
    expect(await request('get-attachment', 'x'.repeat(50))).toEqual({ success: false, error });
  });

  it('become files that the page can show', async () => {
    vi.spyOn(Date, 'now').mockReturnValue(1_700_000_000_000);
    const save = (dataUrl: string) => request('save-base64-media', dataUrl, elsewhere);
    const replies = await Promise.all([
      save('data:image/jpeg;base64,cGlj\ndHVyZQ=='),
      save('data:image/jpeg,eA=='),
    ]);
    await save('data:text/plain;base64,eA==');
    const names = ['media_1700000000000.bin', 'media_1700000000000.jpg', 'media_1700000000000_1.jpg'];
    expect(readdirSync(elsewhere).sort()).toEqual(names);
    const [reply] = replies;
    const shown = await serveLocalFile(new Request(reply!.success ? reply!.url : ''), () => {});
    expect(await shown.text()).toBe('picture');

    expect(await save('picture')).toEqual({ success: false, error: '非法 data URL' });
    for (const broken of ['data:image/png;base64,', 'data:image/png', 'data:a;b;c,eA==', 'data:,?']) {
      expect(await save(broken)).toEqual({ success: false, error: 'data URL 解析失败' });
    }
  });
});

describe('outputs of the workflow engine', () => {
  let output: string;
  beforeEach(() => {
    vi.stubEnv('APPDATA', mkdtempSync(join(tmpdir(), 'engine-')));
    output = join(getComfyUIBasedir(), 'ComfyUI', 'output');
  });
  afterAll(() => vi.unstubAllEnvs());

  it('are moved under a free name', async () => {
    const move = async (file: object) => {
      const reply = await request('move-comfy-output', { sandboxPath: sandbox, ...file });
      return reply.success ? reply.localPath : reply.error;
    };
    make(sandbox, 'a.png');
    const source = make(output, join('sub', 'a.png'));
    expect(await move({ filename: 'a.png', subfolder: 'sub' })).toBe(join(sandbox, 'a-1.png'));
    expect(existsSync(source)).toBe(false);
    make(output, 'b.webm');
    expect(await move({ filename: 'b.webm', hintName: '海边?' })).toBe(join(sandbox, '海边.png'));
    expect(await move({})).toBe('缺少产物文件名');
  });

  onLinux('are copied when they lie on another drive', async () => {
    const source = make(output, 'a.png', 'picture');
    // Shared memory is a drive of its own.
    const drive = mkdtempSync('/dev/shm/sandbox-');
    const reply = await request('move-comfy-output', { filename: 'a.png', sandboxPath: drive });
    expect(reply).toMatchObject({ success: true, localPath: join(drive, 'a.png') });
    expect(readFileSync(join(drive, 'a.png'), 'utf8')).toBe('picture');
    expect(existsSync(source)).toBe(false);
  });

  onLinux('are the only files that can be moved', async () => {
    const file = make(elsewhere, 'a.png');
    const above = make(join(output, '..'), 'main.py');
    make(output, join('folder', 'a.png'));
    symlinkSync(elsewhere, join(output, 'linked'));
    symlinkSync(file, join(output, 'link.png'));
    const names = [
      ['', '../main.py'],
      ['..', 'main.py'],
      ['linked', 'a.png'],
      ['', 'link.png'],
      ['', 'folder'],
      ['', '.'],
      ['', 'missing.png'],
    ] as const;
    for (const [subfolder, filename] of names) {
      const error = `ComfyUI 产物不存在: ${join(output, subfolder, filename)}`;
      expect(await request('move-comfy-output', { subfolder, filename })).toEqual({ success: false, error });
    }
    expect(existsSync(file) && existsSync(above)).toBe(true);
  });
});

it("keeps the page's choices and picks folders", async () => {
  app.setPath('userData', elsewhere);
  expect(await request('sandbox-conv-save', '', { level: 'a' })).toEqual({ success: false });
  expect(await request('sandbox-conv-save', 'chat_1', { level: 'a', path: sandbox })).toEqual({
    success: true,
  });
  expect(await request('sandbox-conv-load')).toEqual({ chat_1: { level: 'a', path: sandbox } });
  expect(await request('ui-pref-save', 'model', null)).toEqual({ success: true });
  expect(await request('ui-pref-load')).toEqual({ model: null });

  app.setPath('documents', elsewhere);
  const path = join(elsewhere, 'VQR产物');
  expect(await request('get-default-out-dir')).toEqual({ success: true, path });

  preparedAnswers.showOpenDialog = [{ canceled: true }, { filePaths: [sandbox] }];
  expect(await request('zodur-pick-save-dir')).toEqual({ success: true, canceled: true, dir: '' });
  expect(await request('zodur-pick-save-dir')).toEqual({ success: true, canceled: false, dir: sandbox });
  expect(await request('zodur-open-save-dir', sandbox)).toEqual({ success: true, error: '' });
  expect(await request('zodur-open-save-dir')).toEqual({ success: false, error: '路径为空' });
});
