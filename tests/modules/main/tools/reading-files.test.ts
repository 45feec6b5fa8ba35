import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { encode } from 'iconv-lite';
import sharp from 'sharp';
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { ToolResult } from '../../../../app/modules/main/tool-types';
import { executeTool } from '../../../../app/modules/main/tools';

const workspace = mkdtempSync(join(tmpdir(), 'reading-'));

function put(name: string, content: string | Buffer = '') {
  const file = join(workspace, name);
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, content);
  return file;
}

const run = async (tool: string, params: Record<string, unknown>, workspaceDir = workspace) =>
  (await executeTool(tool, params, { workspaceDir })) as ToolResult;

afterEach(() => vi.unstubAllEnvs());

describe('read', () => {
  it.each([
    ['UTF-8 with a mark', Buffer.from('\u{FEFF}中\n'), undefined],
    ['GBK', encode('中\n', 'cp936'), 'gbk'],
    ['UTF-16', Buffer.from('\u{FEFF}中\n', 'utf16le'), 'utf-16le'],
  ])('decodes a %s file, whole and by range', async (_name, bytes, encoding) => {
    put('text', bytes);
    const whole = await run('read', { file_path: '', path: 'text' });
    const part = await run('read', { path: 'text', offset: 2 });
    expect([whole['content'], whole['encoding']]).toEqual(['中\n', encoding]);
    expect([part['content'], part['encoding']]).toEqual(['', encoding]);
  });

  it.each([
    [{ limit: 2 }, '1\r\n2\r', [1, 2, 4, true]],
    [{ offset: 2.7, limit: 99 }, '2\r\n3\r\n', [2, 4, 4, false]],
    [{ offset: -1, limit: 0 }, '1\r\n2\r\n3\r\n', [1, 4, 4, false]],
    [{ offset: 3, limit: 1 }, '3\r', [3, 3, 4, true]],
  ])('selects the lines of %j', async (params, content, [startLine, endLine, totalLines, hasMore]) => {
    put('lines', '1\r\n2\r\n3\r\n');
    const result = await run('read', { path: 'lines', ...params });
    expect(result).toMatchObject({ content, range: { startLine, endLine, totalLines, hasMore } });
  });

  it('says how long the file is when asked for lines past its end', async () => {
    const file = put('empty');
    expect(await run('read', { path: 'empty', offset: null })).not.toHaveProperty('range');
    expect((await run('read', { path: file, offset: 2 })).error?.message).toBe(
      `「${file}」共 1 行，但你请求从第 2 行开始读（超出文件末尾）——请把 offset 改小（文件从第 1 行开始）。`,
    );
  });

  it('gives pictures by their name, with the type that the bytes show', async () => {
    const jpeg = await sharp({ create: { width: 2, height: 2, channels: 3, background: 'red' } })
      .jpeg()
      .toBuffer();
    put('photo.PNG', jpeg);
    put('text.png', 'text');
    expect(await run('read', { path: 'photo.PNG', offset: 1 })).toMatchObject({
      type: 'image',
      base64: jpeg.toString('base64'),
      mime: 'image/jpeg',
    });
    expect(await run('read', { path: 'text.png' })).toMatchObject({ base64: 'dGV4dA==', mime: 'image/png' });
  });

  it('takes a folder of the call before the workspace', async () => {
    put('sub/a.txt', 'sub');
    expect(await run('read', { path: 'a.txt', workdir: join(workspace, 'sub') })).toMatchObject({
      content: 'sub',
    });
    expect((await run('read', { path: 'sub' })).error?.message).toMatch(/^执行失败：EISDIR/);
  });
});

describe('ls', () => {
  it('lists one level, links as files', async () => {
    put('listed/.hidden');
    put('listed/sub/deep.txt');
    symlinkSync('sub', join(workspace, 'listed', 'link'));
    const { entries } = (await run('ls', { path: ' listed ' })) as unknown as { entries: { name: string }[] };
    expect(entries.sort((a, b) => a.name.localeCompare(b.name))).toEqual([
      { name: '.hidden', type: 'file' },
      { name: 'link', type: 'file' },
      { name: 'sub', type: 'dir' },
    ]);
  });

  it.each([
    ['~', homedir()],
    ['~/none', join(homedir(), 'none')],
    ['%SOME_DIR%/none', '/some$&/none'],
    ['$ENV:some_dir/none', '/some$&/none'],
    ['%constructor%', join(workspace, '%constructor%')],
    ['~other', join(workspace, '~other')],
  ])('understands %s as a shell does', async (path, folder) => {
    vi.stubEnv('SOME_DIR', '/some$&');
    const { success, error } = await run('ls', { path });
    expect(success ? homedir() : error?.message).toBe(
      success ? folder : `「${folder}」不存在——先 find 或 dir 确认真实路径（禁止心算路径）`,
    );
  });

  it('tells a file from a folder', async () => {
    const file = put('plain.txt');
    expect((await run('ls', { path: 'plain.txt' })).error?.message).toMatch(`「${file}」是文件不是目录`);
  });
});
