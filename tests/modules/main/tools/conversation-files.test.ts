import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import type { ToolResult } from '../../../../app/common/tool-types';
import { getVideoOutDir, setVideoOutBase } from '../../../../app/modules/main/data/rpa-paths';
import { executeTool } from '../../../../app/modules/main/tools';

const folder = mkdtempSync(join(tmpdir(), 'sandbox-'));

function put(name: string, size = 1) {
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), '');
  truncateSync(join(folder, name), size);
}

const run = async (tool: string, params: object, workspaceDir = '') =>
  (await executeTool(tool, { ...params }, { workspaceDir })) as ToolResult;

beforeEach(() => {
  rmSync(folder, { recursive: true });
  mkdirSync(folder);
  setVideoOutBase(folder);
});

describe('sandbox_ls', () => {
  it('lists folders, then files, each with its way from the sandbox', async () => {
    put('b.mp4', 1_048_576);
    put('a.txt', 1023);
    put('聊天产物/1/2/3/4.txt', 1536);
    put('聊天产物/1/2/3/4/5.txt');
    put('聊天产物/1/2/3/4/5/6.txt');
    put('.git/config');
    const result = await run('sandbox_ls', {});
    expect(result).toMatchObject({ success: true, outcome: 'ok', sandboxDir: folder, empty: false });
    expect(result['files']).toEqual([
      { rel: '聊天产物/1/2/3/4.txt', size: 1536, isDir: false },
      { rel: 'a.txt', size: 1023, isDir: false },
      { rel: 'b.mp4', size: 1_048_576, isDir: false },
    ]);
    expect(result['text']).toBe(
      [
        `沙盒工作目录: ${folder}`,
        ' 📁 .git/',
        ' 📁 聊天产物/',
        '  📁 聊天产物/1/',
        '   📁 聊天产物/1/2/',
        '    📁 聊天产物/1/2/3/',
        '     📁 聊天产物/1/2/3/4/',
        '    📄 聊天产物/1/2/3/4.txt  (1.5KB)',
        '📄 a.txt  (1023B)',
        '📄 b.mp4  (1.0MB)',
        '约定子目录: 聊天产物/',
      ].join('\n'),
    );

    const part = await run('sandbox_ls', { subdir: ' \\..//聊天产物\\1\\./2/3/4 ', absolute: true });
    expect(part['text']).toBe(
      [
        `沙盒工作目录: ${folder}`,
        `      📁 ${join(folder, '聊天产物/1/2/3/4/5/')}`,
        `      📄 ${join(folder, '聊天产物/1/2/3/4/5/6.txt')}  (1B)`,
        `     📄 ${join(folder, '聊天产物/1/2/3/4/5.txt')}  (1B)`,
      ].join('\n'),
    );
  });

  it('tells an empty folder from one that is not there', async () => {
    expect(await run('sandbox_ls', { subdir: '/../' })).toMatchObject({
      outcome: 'empty',
      files: [],
      text: `沙盒工作目录: ${folder}\n（目录**存在但里面是空的**——这说明**还没有产物**，不是工具出错；先跑生成操作再来看）`,
    });
    put('a');
    const missing = await run('sandbox_ls', { subdir: '../b/c' });
    expect(missing).toMatchObject({ success: true, outcome: 'not_found', empty: true, notFound: true });
    expect(missing).not.toHaveProperty('files');
    expect((missing['text'] as string).split('\n').slice(0, 3)).toEqual([
      '⚠️ 子目录**不存在**：b/c',
      '（沙盒根目录本身是存在的，只是这个子路径没有。）',
      '👉 沙盒根目录下真实有这些：a',
    ]);
    setVideoOutBase('');
    expect(await run('sandbox_ls', {})).toMatchObject({ sandboxDir: getVideoOutDir() });
  });
});

describe('present', () => {
  it('declares files where the conversation works', async () => {
    put('a.txt', 1023);
    put('sub/b.pdf', 5 * 1024 ** 2);
    const files = [
      { path: ' a.txt ' },
      { path: join(folder, 'sub', '..', 'sub/b.pdf'), description: ' 报告 ' },
    ];
    const result = await run('present', { files }, folder);
    expect(result).toMatchObject({
      success: true,
      outcome: 'ok',
      count: 2,
      files: [
        { path: 'a.txt', absPath: join(folder, 'a.txt'), description: '', bytes: 1023 },
        {
          path: files[1]!.path,
          absPath: join(folder, 'sub', 'b.pdf'),
          description: '报告',
          bytes: 5_242_880,
        },
      ],
    });
    expect(result['output']).toBe(
      [
        '✅ 已声明 2 个交付文件：',
        '· a.txt（1023 B）',
        `· ${files[1]!.path} — 报告（5120.0 KB）`,
        '（用户会看到这些文件的卡片。接下来在回复正文里说明它们是什么即可。）',
      ].join('\n'),
    );
  });

  it.each([
    [[], 'present 至少要有 1 个文件（收到 0 个）'],
    [Array(9).fill('a'), 'present 一次最多 8 个文件（收到 9 个）'],
    [['a', ' '], 'present 的第 2 个文件路径是空的'],
    [['a', 'a', 'no'], '无法交付「no」：文件不存在。'],
    [['.'], '无法交付「.」：这不是一个普通文件'],
  ])('refuses %j as a whole', async (paths, error) => {
    put('a');
    const result = await run('present', { files: paths.map(path => ({ path })) }, folder);
    expect(result).toMatchObject({
      success: false,
      outcome: 'error',
      error: { message: expect.stringContaining(error) },
    });
    expect(result).not.toHaveProperty('files');
  });
});
