import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import imageTool from '../../../../app/modules/main/tools/image';
import readImageTool from '../../../../app/modules/main/tools/read_image';
import { type FileServer, serveFiles } from '../../../file-server';
import { onLinux } from '../../../on-linux';

const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
const file = (name: string) => join(folder, name);
let png: Buffer;

beforeAll(async () => {
  const picture = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: 'coral' } });
  png = await picture(100, 80).png().toBuffer();
  writeFileSync(file('small.png'), png);
  writeFileSync(
    file('photo.JPG'),
    await picture(4000, 3000)
      .withExif({ IFD0: { Model: 'camera' } })
      .jpeg()
      .toBuffer(),
  );
  writeFileSync(file('screenshot'), png);
  writeFileSync(file('notes.txt'), 'notes');
  writeFileSync(file('notes'), 'notes');
  writeFileSync(file('text.png'), 'text');
  writeFileSync(file('empty.png'), '');
  writeFileSync(file('old.bmp'), 'BM\0\0\0\0');
  writeFileSync(file('film.mp4'), '\0\0\0 ftypisom');
  mkdirSync(file('shots.png'));
});

describe('image', () => {
  it('gives a file with its own size, smaller where the model needs it', async () => {
    expect(await imageTool.run({ path: file('small.png') })).toMatchObject({
      ...{ base64: png.toString('base64'), mime: 'image/png', size: png.length, width: 100, height: 80 },
    });
    const photo = await imageTool.run({ path: 'photo.JPG' }, { workspaceDir: folder });
    expect(photo).toMatchObject({ mime: 'image/jpeg', width: 4000, height: 3000 });
    const sent = await sharp(Buffer.from(String(photo['base64']), 'base64')).metadata();
    expect(sent.width * sent.height).toBeLessThanOrEqual(2_000_000);
  });

  onLinux('refuses what the model does not see, and names a way', async () => {
    const large = join(folder, 'large.png');
    writeFileSync(large, png);
    truncateSync(large, 64 * 1024 * 1024 + 1);
    execFileSync('mkfifo', [file('pipe.png')]);
    const refusals = {
      'old.bmp':
        /是一张 BMP 或 TIFF 图片，模型看不了——请用 ocr .* pwsh 转成 PNG：`.*FromFile\('.*old\.bmp'\)/,
      'text.png': /是文本文件，模型看不了——请用 read 读/,
      'film.mp4': /是音频或视频，.*video/,
      'large.png': /一张太大的图片（超过 64 MB）/,
      'pipe.png': /不是文件，而是管道或设备/,
    };
    for (const [name, refusal] of Object.entries(refusals)) {
      expect((await imageTool.run({ path: file(name) })).summary).toMatch(refusal);
    }
  });

  it.each([
    {},
    { path: '', url: '' },
    { url: 'nonsense' },
    { url: 'file:///etc/passwd' },
    { path: '/none.png' },
  ])('%o fails', async params => {
    expect(await imageTool.run(params)).toMatchObject({ success: false, error: { code: 'ERROR' } });
  });

  describe('from the web', () => {
    let server: FileServer;
    beforeAll(async () => {
      server = await serveFiles({
        '/moved': '/a.png',
        '/a.png': png,
        '/old.bmp': Buffer.from('BM\0\0'),
        '/slow': 'silence',
      });
    });
    afterAll(() => server.close());

    it('goes before a file, also when it has moved', async () => {
      expect(await imageTool.run({ url: `${server.url}/moved`, path: '/none.png' })).toMatchObject({
        ...{ success: true, base64: png.toString('base64'), mime: 'image/png', size: png.length },
      });
    });

    it('takes no error page for a picture, and does not wait for ever', async () => {
      const messageFor = async (path: string) => (await imageTool.run({ url: server.url + path })).summary;
      expect(await messageFor('/none.png')).toContain('HTTP 404');
      expect(await messageFor('/old.bmp')).toMatch(
        /请先用 pwsh 下载：`Invoke-WebRequest .*\/old\.bmp' -OutFile '(.*old\.bmp)'`，再用 ocr .*FromFile\('\1'\)/,
      );
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
      const message = messageFor('/slow');
      await vi.waitFor(() => expect(server.requests).toContain('/slow'));
      vi.advanceTimersByTime(15_000);
      expect(await message).toContain('超时');
      vi.useRealTimers();
    });
  });
});

describe('read_image', () => {
  it('gives picture files, also those without an extension', async () => {
    expect(await readImageTool.run({ file_path: file('small.png'), path: file('none') })).toMatchObject({
      ...{ type: 'image', base64: png.toString('base64'), mime: 'image/png', bytes: png.length },
    });
    expect(await readImageTool.run({ path: file('photo.JPG') })).toMatchObject({ mime: 'image/jpeg' });
    expect(await readImageTool.run({ path: file('screenshot') })).toMatchObject({ mime: 'image/png' });
  });

  it.each([
    ['', '缺少 file_path'],
    ['none.png', '找不到这个文件'],
    ['shots.png', '不是一个文件'],
    ['notes.txt', '不是图片（扩展名 .txt）'],
    ['notes', '是文本文件，模型看不了——请用 read 读'],
    ['text.png', '是文本文件'],
    ['empty.png', '是个空文件（0 字节）'],
  ])('says of "%s": %s', async (name, message) => {
    const result = await readImageTool.run({ file_path: name && file(name) });
    expect(result).toMatchObject({ success: false, error: { message: expect.stringContaining(message) } });
  });
});
