// Windows only: its paths, and files that are hidden, protected or held open by others.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { load } from 'koffi';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ToolResult } from '../../app/common/tool-types';
import { copyOverFile } from '../../app/modules/main/files/copy-file';
import { executeTool } from '../../app/modules/main/tools';

let workspace: string;
beforeEach(() => {
  workspace = mkdtempSync(join(tmpdir(), 'Ws 工作-'));
});

const put = (name: string, content = 'old') => {
  writeFileSync(join(workspace, name), content);
  return join(workspace, name);
};
const run = async (tool: string, params: Record<string, unknown>, ctx = {}) =>
  (await executeTool(tool, params, {
    workspaceDir: workspace,
    permissionLevel: 'full',
    ...ctx,
  })) as ToolResult;

describe('a path', () => {
  it('leads to one file under every spelling', async () => {
    const file = put('Notes.TXT', 'one\r\ntwo\r\n');
    const read = await run('read', { path: file.toLowerCase().replaceAll('\\', '/') });
    expect(read['content']).toBe('one\r\ntwo\r\n');
    const edited = { path: file.toUpperCase(), old_string: 'two\r\n', new_string: '2\r\n' };
    expect(await run('edit', edited)).toMatchObject({ replaced: 1 });
    const ctx = { permissionLevel: 'workspace-write' };
    expect((await run('delete', { path: file.toUpperCase() }, ctx)).success).toBe(true);
    expect(readdirSync(workspace)).toEqual([]);
  });

  it('may change in its letter case alone, but takes the place of no file', async () => {
    put('Notes.txt');
    const other = put('other.txt', 'other');
    expect((await run('move', { from: 'notes.txt', to: 'NOTES.txt' })).success).toBe(true);
    for (const tool of ['move', 'copy']) {
      expect((await run(tool, { from: 'NOTES.txt', to: 'OTHER.TXT' })).error?.message).toMatch(/已存在/);
    }
    expect(readFileSync(other, 'utf8')).toBe('other');
  });

  it('that glob gives has the form that other tools and commands expect', async () => {
    const file = put('a.txt');
    expect((await run('glob', { path: '.', pattern: 'a.txt' }))['files']).toEqual([file]);
  });

  it('may be the root of a drive', async ({ skip }) => {
    try {
      writeFileSync('C:\\vqr root.txt', '');
      // What a run that was killed has left.
      rmSync('C:\\vqr copy.txt', { force: true });
    } catch {
      skip('only administrators write there');
    }
    const ctx = { workspaceDir: 'C:\\', permissionLevel: 'workspace-write' };
    expect((await run('copy', { from: 'C:\\vqr root.txt', to: 'C:vqr copy.txt' }, ctx)).success).toBe(true);
    expect((await run('glob', { path: 'C:', pattern: 'vqr *.txt' }))['total']).toBe(2);
    for (const name of ['root', 'copy']) {
      expect((await run('delete', { path: `vqr ${name}.txt` }, ctx)).success).toBe(true);
    }
  });

  it('may be longer than 260 characters', async () => {
    const folder = Array.from({ length: 12 }, (_, index) => `längeres-verzeichnis-${index}`).join('\\');
    const written = await run('write', { path: `${folder}\\a.txt`, content: 'needle', workdir: workspace });
    expect(written.success).toBe(true);
    await run('copy', { from: `${folder}\\a.txt`, to: `${folder}\\b.txt` });
    expect((await run('ls', { path: folder }))['entries']).toHaveLength(2);
    expect((await run('grep', { path: '.', pattern: 'needle' }))['total']).toBe(2);
    expect((await run('delete', { path: folder.split('\\')[0], recursive: true })).success).toBe(true);
  });
});

describe('a file that another program holds', () => {
  let holder: ChildProcess;
  beforeEach(async () => {
    // The command interpreter lets others read what it writes.
    holder = spawn('cmd', ['/c', 'pause>held.txt'], { cwd: workspace, stdio: ['pipe', 'ignore', 'ignore'] });
    await vi.waitFor(() => expect(readFileSync(join(workspace, 'held.txt'), 'utf8')).toMatch(/\S/));
  });
  afterEach(() => void holder.kill());

  it('is read and not written', async () => {
    expect((await run('read', { path: 'held.txt' }))['content']).toMatch(/\S/);
    const written = await run('write', { path: join(workspace, 'held.txt'), content: 'x' });
    expect(written.error?.message).toMatch(/EBUSY|EPERM|EACCES/);
    expect(readdirSync(workspace)).toEqual(['held.txt']);
  });
});

describe('a file that is written anew', () => {
  const rewrite = async (file: string) => {
    await run('read', { path: file });
    return (await run('write', { path: file, content: 'new' })).success;
  };

  it('keeps its text under write protection', async () => {
    const file = put('a.txt');
    put('b.txt', 'new');
    chmodSync(file, 0o444);
    expect(await rewrite(file)).toBe(false);
    expect((await run('copy', { from: 'b.txt', to: 'a.txt' })).success).toBe(false);
    expect(readFileSync(file, 'utf8')).toBe('old');
  });

  it('stays hidden', async () => {
    const file = put('a.txt');
    spawnSync('attrib', ['+h', file]);
    expect(await rewrite(file)).toBe(true);
    expect(String(spawnSync('attrib', [file]).stdout)).toMatch(/^A?\s+H/);
    expect(readFileSync(file, 'utf8')).toBe('new');
  });

  it('keeps its access rights', async () => {
    const { setRights, rightsOf } = accessRights();
    const file = put('a.txt');
    const usual = rightsOf(file);
    setRights(file, 'D:P(A;;FA;;;WD)');
    const own = rightsOf(file);
    expect(own).not.toEqual(usual);
    expect(await rewrite(file)).toBe(true);
    expect(rightsOf(file)).toEqual(own);
    await copyOverFile(put('b.txt', 'copied'), file);
    expect([readFileSync(file, 'utf8'), rightsOf(file)]).toEqual(['copied', own]);
  });
});

function accessRights() {
  const library = load('advapi32.dll');
  const read = library.func('bool GetFileSecurityW(str16, uint, _Out_ uint8_t *, uint, _Out_ uint *)');
  const write = library.func('bool SetFileSecurityW(str16, uint, void *)');
  const parse = library.func(
    'bool ConvertStringSecurityDescriptorToSecurityDescriptorW(str16, uint, _Out_ void **, _Out_ uint *)',
  );
  return {
    setRights(file: string, text: string) {
      const descriptor = [null];
      parse(text, 1, descriptor, [0]);
      expect(write(file, 4, descriptor[0])).toBe(true);
    },
    rightsOf(file: string) {
      const [descriptor, size] = [Buffer.alloc(4096), [0]];
      expect(read(file, 4, descriptor, descriptor.length, size)).toBe(true);
      return descriptor.toString('hex', 0, size[0]);
    },
  };
}
