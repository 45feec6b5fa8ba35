import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { findKitFile, findKitModule, kitRoots } from '../../../../app/modules/main/brain/kit';

const FOLDERS = ['resources/ai/tools', 'base/ai/tools'] as const;
const built = { ...kitRoots };

beforeEach(() => {
  const root = mkdtempSync(join(tmpdir(), 'kit-'));
  Object.assign(kitRoots, { resources: join(root, 'resources'), base: root, application: join(root, 'app') });
});

function write(file: string, code: string) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, code);
}

const memoryDirOf = (fits?: () => boolean) =>
  findKitModule('brain-paths', FOLDERS, fits)?.memoryDir('any project');

it('takes the first module that loads and fits, keeps it, and looks for a missing one again', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(memoryDirOf()).toBeUndefined();
  const second = join(kitRoots.base, 'ai/tools/brain-paths.js');
  write(second, 'exports.memoryDir = () => "second"');
  expect(memoryDirOf()).toBe('second');
  write(join(kitRoots.resources!, 'ai/tools/brain-paths.js'), 'throw new Error("broken")');
  write(second, 'exports.memoryDir = () => "changed"');
  expect([memoryDirOf(), memoryDirOf()]).toEqual(['second', 'second']);
  expect(warned).toHaveBeenCalledOnce();
  expect(memoryDirOf(() => false)).toBeUndefined();
});

it('finds scripts, and nothing where Electron names no resources folder', () => {
  Object.assign(kitRoots, { resources: undefined });
  const script = join(kitRoots.base, 'ai/brain-kit/check.py');
  expect(findKitFile('check.py', ['resources/ai/brain-kit', 'base/ai/brain-kit'])).toBeUndefined();
  write(script, '');
  expect(findKitFile('check.py', ['resources/ai/brain-kit', 'base/ai/brain-kit'])).toBe(script);
});

it('finds the kit that the program was built with', () => {
  Object.assign(kitRoots, built);
  expect(findKitModule('brain-paths', FOLDERS)?.memoryDir('/p')).toBe(join('/p', '.vqr', 'memory'));
});
