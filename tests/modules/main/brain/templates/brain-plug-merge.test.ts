import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import {
  BEGIN,
  checkVersion,
  END,
  hasPlug,
  mergeInto,
  mergeMdc,
  write,
} from '../../../../../app/modules/main/brain/templates/brain-plug-merge';

const folder = mkdtempSync(join(tmpdir(), 'plug-'));
const block = (body: string) => `${BEGIN}\n${body}\n${END}`;
const old = block('old');
const fresh = block('new');

it.each([
  ['', `${fresh}\n`, 'created'],
  ['text', `text\n\n${fresh}\n`, 'appended'],
  ['text\n', `text\n\n${fresh}\n`, 'appended'],
  [`before${old}\r\nafter`, `before${fresh}\r\nafter`, 'replaced'],
  [`${END} ${BEGIN}\n`, `${END} ${BEGIN}\n\n${fresh}\n`, 'appended'],
])('merges the plug into %j', (existing, text, action) => {
  expect(mergeInto(existing, '\n new\n\n')).toEqual({ text, action });
});

it.each([
  ['---\na: 1\n---\nrules', `---\na: 1\n---\n\n${fresh}\n\nrules`, 'appended-after-frontmatter'],
  [
    '---\r\na: 1\r\n---\r\n\r\nrules',
    `---\r\na: 1\r\n---\r\n\n${fresh}\r\nrules`,
    'appended-after-frontmatter',
  ],
  ['---\na: 1\n---', `---\na: 1\n---\n\n${fresh}`, 'appended-after-frontmatter'],
  [`---\na: 1\n---\nrules\n${old}`, `---\na: 1\n---\nrules\n${fresh}`, 'replaced'],
  ['rules\n', `rules\n\n${fresh}\n`, 'appended'],
])('keeps the front matter first in %j', (existing, text, action) => {
  expect(mergeMdc(existing, 'new')).toEqual({ text, action });
});

it('writes the plug with its folders, once, and leaves a file alone that it cannot read', () => {
  const file = join(folder, '.cursor', 'rules', 'brain-coding.mdc');
  expect([hasPlug(file), write(file, 'old'), write(file, 'new')]).toEqual([
    false,
    { ok: true, action: 'created' },
    { ok: true, action: 'replaced' },
  ]);
  expect([hasPlug(file), readFileSync(file, 'utf8')]).toEqual([true, `${fresh}\n`]);

  const gbk = Buffer.from([0xb9, 0xe6, 0xd4, 0xf2]);
  const other = join(folder, 'CLAUDE.md');
  writeFileSync(other, gbk);
  expect(write(other, 'new')).toMatchObject({ ok: false, action: 'failed' });
  expect(readFileSync(other)).toEqual(gbk);
});

it('tells which plugs are older than the program', () => {
  const verdict = (text: string) => {
    const file = join(folder, 'AGENTS.md');
    writeFileSync(file, text);
    const { reason, stale, found } = checkVersion(file);
    return [reason, stale, found];
  };
  const mark = (version: string) => block(`<!-- VQR-BRAIN-PLUG ${version} -->`);
  expect(verdict(mark('v2'))).toEqual(['ok', false, 'v2']);
  expect(verdict(mark('v10'))).toEqual(['ok', false, 'v10']);
  expect(verdict(mark('v1'))).toEqual(['outdated', true, 'v1']);
  expect(verdict(`VQR-BRAIN-PLUG v2 ${old}`)).toEqual(['legacy-v1', true, null]);
  expect(verdict(`${END}${BEGIN}`)).toEqual(['no-block', false, null]);
  expect(checkVersion(join(folder, 'none'))).toEqual({
    stale: false,
    found: null,
    current: 'v2',
    reason: 'no-file',
  });
  expect(checkVersion(folder).reason).toBe('read-error');
});
