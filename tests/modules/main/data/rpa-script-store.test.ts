import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import * as store from '../../../../app/modules/main/data/rpa-script-store';

const dist = createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'));

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'scripts-'));
  setScriptsDir(root);
});

function write(files: Record<string, unknown>): void {
  for (const [file, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), typeof content === 'string' ? content : JSON.stringify(content));
  }
}
const filesIn = (folder: string) => readdirSync(join(root, folder)).sort();
const click = { action: 'click' };
const anchored = (imageFile: string) => ({ ...click, anchor: { imageFile } });

it.each([
  [' 报表 ver.2 ', '报表_ver_2'],
  ['../a\\b c', '___a_b_c'],
  ['  ', ''],
  [undefined, ''],
  ['x'.repeat(70), 'x'.repeat(60)],
  ['😀', '__'],
])('cleans the name %j', (name, clean) => expect(store.sanitizeName(name)).toBe(clean));

it.each([
  ['录屏\\日报.JSON', '录屏', '日报'],
  ['x/y/z', 'x_y', 'z'],
  ['/a', '', 'a'],
  ['a.json.json', '', 'a.json'],
  ['../../etc/x', '______etc', 'x'],
])('finds %s inside the recording folder', (rel, folder, base) => {
  expect(store.splitRel(rel)).toEqual({ folder, base });
  expect(store.resolveScriptFile(rel)).toBe(join(root, folder, `${base}.json`));
});

it('names images from the recording folder, and none outside', () => {
  expect(store.resolveImageFile('f/a.anchor1.png')).toBe(join(root, 'f', 'a.anchor1.png'));
  for (const reference of ['../a.png', 'f/../../a.png', '', '.', 5]) {
    expect(store.resolveImageFile(reference)).toBeUndefined();
  }
});

it('lists scripts of the folder and one level below, and nothing else', () => {
  write({
    'b.json': { name: '日报', createdAt: 'then', description: '发日报', steps: [click, {}] },
    // As a Windows editor saves it.
    'empty.json': `\uFEFF${JSON.stringify({ steps: [], description: 5 })}`,
    'duty.json': { steps: [{ text: 'x' }] },
    'list.json': [click],
    'broken.json': '{',
    'CAPITALS.JSON': { steps: [] },
    '朋友圈/点赞.json': { steps: [click] },
    '朋友圈/deeper/x.json': { steps: [click] },
    'not clean/x.json': { steps: [click] },
  });
  const entry = { createdAt: '', folder: '', description: '' };
  expect(store.listScriptsTree()).toEqual({
    success: true,
    scripts: [
      { name: 'b.json', label: '日报', steps: 2, createdAt: 'then', folder: '', description: '发日报' },
      { ...entry, name: 'empty.json', label: 'empty', steps: 0 },
      { ...entry, name: '朋友圈/点赞.json', label: '点赞', steps: 1, folder: '朋友圈' },
    ],
  });
  expect(store.listFolders()).toEqual({ success: true, folders: ['朋友圈'] });
  expect(store.readScript('朋友圈/点赞')).toEqual({ steps: [click] });
  expect([store.readScript('broken'), store.readScript('none')]).toEqual([null, null]);
});

it('moves nothing out of a folder or into it, whatever a journal that came with it says', () => {
  const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
  const [mine, theirs] = ['mine.txt', 'theirs.txt'].map(name => join(elsewhere, name)) as [string, string];
  writeFileSync(mine, 'mine');
  write({
    'gift/script.json': { steps: [] },
    'gift/theirs': 'theirs',
    'gift/x.saving': [
      { temporary: mine, target: join(root, 'gift', 'taken.txt') },
      { temporary: join(root, 'gift', 'theirs'), target: theirs },
    ],
  });
  expect(store.listScriptsTree()).toMatchObject({ scripts: [{ name: 'gift/script.json' }] });
  expect(readdirSync(elsewhere)).toEqual(['mine.txt']);
  expect(filesIn('gift')).toEqual(['script.json', 'theirs.txt']);
});

it.each(['f/', ''])('renames a script in "%s" with its images and what refers to them', prefix => {
  write({
    [`${prefix}a.json`]: {
      name: 'a',
      steps: [
        anchored(`${prefix}a.anchor1.png`),
        { ...click, waitAct: { imageFile: `${prefix}a.anchorW2.png` } },
        anchored(`${prefix}ab.anchor1.png`),
        anchored(`${prefix}a.anchor4.png`),
        null,
      ],
    },
    [`${prefix}a.anchor1.png`]: 'one',
    [`${prefix}a.anchorW2.png`]: 'two',
    [`${prefix}ab.anchor1.png`]: 'of another',
    [`${prefix}a.anchor4.png`]: 'stays',
    // Takes the place of the last image's new name, so that it can't be moved.
    [`${prefix}team_b.anchor4.png/x`]: '',
  });
  expect(store.renameScript(`${prefix}a`, ' team/b.JSON')).toEqual({
    success: true,
    newName: `${prefix}team_b.json`,
    renamedAnchors: 2,
  });
  const { name, steps } = JSON.parse(readFileSync(join(root, `${prefix}team_b.json`), 'utf8'));
  expect(name).toBe('team_b');
  expect(
    [steps[0].anchor, steps[1].waitAct, steps[2].anchor, steps[3].anchor].map(each => each.imageFile),
  ).toEqual(
    ['team_b.anchor1.png', 'team_b.anchorW2.png', 'ab.anchor1.png', 'a.anchor4.png'].map(
      file => prefix + file,
    ),
  );
  for (const { imageFile } of [steps[0].anchor, steps[3].anchor])
    expect(filesIn(prefix)).toContain(imageFile.slice(prefix.length));
  expect(filesIn(prefix)).not.toContain('a.json');
});

it('refuses a rename that would lose something, and leaves all as it was', () => {
  write({ 'a.json': { steps: [] }, 'a.anchor1.png': '', 'b.json': { steps: [] }, 'broken.json': '{' });
  const before = filesIn('');
  const refusals = [
    ['a', 'b', '已存在同名脚本'],
    ['a', '  ', '参数缺失或新名称不合法'],
    ['', 'b', '参数缺失或新名称不合法'],
    ['none', 'c', '原脚本不存在'],
    ['f/a', 'c', '脚本目录不存在'],
    ['broken', 'c', '脚本解析失败：文件内容不是脚本'],
  ] as const;
  for (const [from, to, error] of refusals)
    expect(store.renameScript(from, to)).toEqual({ success: false, error });
  expect(store.renameScript('a.json', 'a')).toEqual({ success: true, newName: 'a.json', renamedAnchors: 1 });
  expect(filesIn('')).toEqual(before);
});

it('keeps a script and its images together until the renamed one is written', () => {
  write({ 'a.json': { steps: [anchored('a.anchor1.png')] }, 'a.anchor1.png': 'one' });
  const before = filesIn('');
  vi.spyOn(dist('./modules/main/files/json-file.js'), 'writeRecord').mockImplementationOnce(() => {
    expect(filesIn('')).toEqual(expect.arrayContaining(before));
    throw new Error('disk full');
  });
  expect(() => store.renameScript('a', 'b')).toThrow('disk full');
  expect(filesIn('')).toEqual(before);
});

it('deletes a script with its images alone', () => {
  write({ 'a.json': {}, 'a.anchor1.png': '', 'a.anchorW2.png': '', 'ab.anchor1.png': '' });
  expect(store.deleteScript('a.json')).toEqual({ success: true, deletedAnchors: 2 });
  expect(filesIn('')).toEqual(['ab.anchor1.png']);
  const refusals = [store.deleteScript('a'), store.deleteScript('f/a'), store.deleteScript('f/')];
  expect(refusals.map(reply => 'error' in reply && reply.error)).toEqual([
    '脚本不存在',
    '脚本目录不存在',
    '参数缺失',
  ]);
});
