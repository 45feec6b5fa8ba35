import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { executeTool, getAllSchemas, resolveName, scan, tools } from '../../../../app/modules/main/tools';

function folderOf(modules: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'tools-'));
  for (const [file, text] of Object.entries(modules)) writeFileSync(join(folder, file), text);
  return folder;
}

const plainTool = (name: string, aliases: string) =>
  `module.exports = {schema: {name: '${name}', aliases: ${aliases}}, run: (...given) => ['${name}', ...given]};`;

it('registers the tools of a folder, by name and alias, and survives a broken module', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const error = vi.spyOn(console, 'error').mockReturnValue();
  tools.clear();
  scan(
    folderOf({
      'a.js': plainTool('seek', '["hunt", "take", "", 5]'),
      'b.js': plainTool('take', '"grab"'),
      'broken.js': 'throw new Error("no engine");',
      'helper.js': 'exports.check = () => true;',
      'panel.page.js': 'document.title;',
      'tool-migrate.js': plainTool('migrate', '[]'),
    }),
  );
  expect(error).toHaveBeenCalledExactlyOnceWith('[VQR Tools] load failed: broken.js no engine');
  expect(log).toHaveBeenCalledExactlyOnceWith('[VQR Tools] 已加载 2 个工具（模具格式 0 / 传统格式 2）');
  expect(getAllSchemas().map(schema => schema.name)).toEqual(['seek', 'take']);

  const ctx = { step_id: 's' };
  expect(await executeTool('hunt', undefined, ctx)).toEqual(['seek', {}, ctx]);
  expect(await executeTool('take', { a: 1 })).toEqual(['take', { a: 1 }, undefined]);
  expect(resolveName('hunt')).toBe('seek');
  for (const name of ['grab', 'constructor', '__proto__', 'helper']) {
    await expect(executeTool(name)).rejects.toThrow(`未知工具: ${name}`);
  }
});

it('loads every tool that the program has', () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const error = vi.spyOn(console, 'error').mockReturnValue();
  scan(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'modules', 'main', 'tools'));
  expect(error.mock.calls).toEqual([]);
});
