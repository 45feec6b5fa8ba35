/*
 * Checks the reading and editing of memories kept as Markdown lists, one entry to a line. L1 and
 * L2 lie in the user's folder, L3 and L4 in the project, and observations in a file of their own
 * beside the user's memory. `list` reads them all, and `ops` changes one entry, named by its index
 * and its text together. Each test writes the files itself, calls these two and compares either
 * the lists or the exact content of the files.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { list, ops } from '../../../ai/tools/brain-memory';

let root: string;
let userRoot: string;
const project = (file: string) => join(root, '.vqr', 'memory', file);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'project-'));
  userRoot = mkdtempSync(join(tmpdir(), 'user-'));
  mkdirSync(join(root, '.vqr', 'memory'), { recursive: true });
});

const texts = (layer: 'L1' | 'L2' | 'L3' | 'L4') =>
  list(root, userRoot).layers[layer]?.entries.map(({ text }) => text);

it('lists the entries of each layer and the observations, with their sources, and no examples', () => {
  writeFileSync(
    project('L3-project.md'),
    '# 记忆\r\n- 接口走 /v2（来源:用户）\r\n<!--\r\n- 例子\r\n-->\r\n- 第二条\r\n',
  );
  writeFileSync(
    join(userRoot, 'G-observations.md'),
    '> 说明\n- （踩 2 次）缓存 → 先清（2026-01-02，AI 沉淀）',
  );
  // The index counts entries, not lines: the example in the HTML comment gets none, so the second
  // entry has 1. The source is cut from the text, and Windows line ends leave no trace.
  expect(list(root, userRoot)).toEqual({
    ok: true,
    layers: {
      L1: { name: '个人偏好', file: 'L1-user.md', entries: [] },
      L2: { name: '通用经验', file: 'L2-experience.md', entries: [] },
      L3: {
        name: '项目记忆',
        file: 'L3-project.md',
        entries: [
          { text: '接口走 /v2', source: '用户', i: 0 },
          { text: '第二条', source: '', i: 1 },
        ],
      },
      L4: { name: '项目铁律', file: 'L4-rules.md', entries: [] },
    },
    review: [{ text: '（踩 2 次）缓存 → 先清', source: '2026-01-02，AI 沉淀', i: 0 }],
  });
  // Without a user folder the layers kept there are absent, not empty.
  expect(Object.keys(list(root).layers)).toEqual(['L3', 'L4']);
});

it('changes, deletes and moves the entry that the page shows, and no other', () => {
  const file = project('L3-project.md');
  writeFileSync(file, '# 记忆\n- 甲（来源:用户）\n- 乙\n- 丙');
  const entry = { layer: 'L3', i: 1, text: '乙' } as const;
  // Index 0 holds another text by now, so nothing is deleted. This protects an entry when the page
  // shows an old state.
  expect(ops(root, { type: 'delete', ...entry, i: 0 }, userRoot)).toEqual({
    ok: false,
    error: '这条记忆已经变了，请刷新后再试',
  });
  // A line break would split the entry in two and becomes a blank. The source is kept.
  expect(ops(root, { type: 'change', layer: 'L3', i: 0, text: '甲', newText: '新\n甲' }, userRoot).ok).toBe(
    true,
  );
  expect(ops(root, { type: 'move', ...entry, to: 'L1' }, userRoot).ok).toBe(true);
  // After the last move this entry has come up from 2 to 1. Moving it to its own layer succeeds
  // and leaves it in place.
  expect(ops(root, { type: 'move', layer: 'L3', i: 1, text: '丙', to: 'L3' }, userRoot).ok).toBe(true);
  expect(readFileSync(file, 'utf8')).toBe('# 记忆\n- 新 甲（来源:用户）\n- 丙');
  expect(readFileSync(join(userRoot, 'memory', 'L1-user.md'), 'utf8')).toBe('# 个人偏好\n\n- 乙\n');
  expect(ops(root, { type: 'delete', layer: 'L3', i: 0, text: '新 甲' }, userRoot).ok).toBe(true);
  expect(texts('L3')).toEqual(['丙']);
  // L1 has nowhere to go without a user folder.
  expect(ops(root, { type: 'move', layer: 'L3', i: 0, text: '丙', to: 'L1' }, null).ok).toBe(false);
});

it('keeps an observation as memory or discards it', () => {
  writeFileSync(join(userRoot, 'G-observations.md'), '- 一\n- 二\n- 三\n');
  // Without `to` an observation goes to L2. The index is 0 each time, since the next one moves up.
  expect(ops(root, { type: 'keep', i: 0, text: '一' }, userRoot).ok).toBe(true);
  expect(ops(root, { type: 'keep', i: 0, text: '二', to: 'L4' }, userRoot).ok).toBe(true);
  expect(ops(root, { type: 'discard', i: 0, text: '三' }, userRoot).ok).toBe(true);
  expect([texts('L2'), texts('L4'), list(root, userRoot).review]).toEqual([['一'], ['二'], []]);
});

it('ends a move that a crash interrupted, at whichever step', () => {
  mkdirSync(join(userRoot, 'memory'));
  // The crash came either before the line reached its new file or after it, but before it left the
  // old one. Both must end with the entry once in L4: repeating the whole move in the second case
  // would double it.
  for (const moved of ['', '- 甲\n']) {
    writeFileSync(project('L3-project.md'), '- 甲\n');
    writeFileSync(project('L4-rules.md'), moved);
    writeFileSync(
      join(userRoot, 'memory', '.move.json'),
      JSON.stringify({ root, from: 'L3', to: 'L4', line: '- 甲' }),
    );
    expect([texts('L3'), texts('L4')]).toEqual([[], ['甲']]);
  }
  // `list` has finished the move and taken the note about it away.
  expect(readdirSync(join(userRoot, 'memory'))).toEqual([]);
});

it('leaves the other lines of a file in another encoding as they are', () => {
  const [file, target] = [project('L3-project.md'), project('L4-rules.md')];
  // These bytes aren't valid UTF-8. Decoding the whole file and writing it back would replace them
  // for good, so the edits must leave the other lines byte for byte.
  const foreign = Buffer.from([0x23, 0xbc, 0xc7, 0xd2, 0xe4, 0x0a]);
  writeFileSync(file, Buffer.concat([foreign, Buffer.from('- one\n- two')]));
  writeFileSync(target, foreign);
  const entry = { layer: 'L3', i: 0, text: 'one' } as const;
  expect(ops(root, { type: 'change', ...entry, newText: '一' }, userRoot).ok).toBe(true);
  expect(ops(root, { type: 'move', ...entry, text: '一', to: 'L4' }, userRoot).ok).toBe(true);
  expect(readFileSync(file)).toEqual(Buffer.concat([foreign, Buffer.from('- two')]));
  expect(readFileSync(target)).toEqual(Buffer.concat([foreign, Buffer.from('- 一\n')]));
});
