import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { buildSnapshot } from '../../../../../app/modules/main/brain/memory-snapshot';
import {
  DOCS,
  type Step,
  writeSkeleton,
} from '../../../../../app/modules/main/brain/templates/brain-skeleton';
import {
  ASSERTIONS_README_TPL,
  BRAIN_JSON_TPL,
  PLUG_TPL,
  PLUG_TPL_POINTER,
  pickPlugTpl,
  USER_GLOBAL_TPL,
} from '../../../../../app/modules/main/brain/templates/brain-templates';

/** What the cockpit and the gate take for entries. */
const entriesOf = (text: string) => text.replace(/<!--[\s\S]*?-->/g, '').match(/^- .*/gm) ?? [];

it('begins with no rules but seven assertions, in an order that writers rely on', () => {
  expect(Object.entries(USER_GLOBAL_TPL).map(([name, text]) => [name, entriesOf(text).length])).toEqual([
    ['G-rules.md', 0],
    ['G-selfcheck.md', 0],
    ['G-preflight.md', 0],
    ['G-assertions.md', 7],
    ['G-observations.md', 0],
  ]);
  expect(entriesOf(ASSERTIONS_README_TPL)).toEqual([]);

  const userRoot = mkdtempSync(join(tmpdir(), 'brain-'));
  for (const [name, text] of Object.entries(USER_GLOBAL_TPL)) writeFileSync(join(userRoot, name), text);
  // The model gets the examples, as examples.
  expect(buildSnapshot({ userRoot }).files.map(({ items }) => items)).toEqual([2, 1]);
});

it('gives CLAUDE.md the short plug beside a host that reads AGENTS.md', () => {
  const pick = (path: string, ids?: string[]) =>
    pickPlugTpl(path, ids && [null, ...ids.map(id => ({ id }))], '$& 工具', PLUG_TPL, PLUG_TPL_POINTER);
  const full = PLUG_TPL('$& 工具');
  expect(full.split('\n').slice(0, 2)).toEqual([
    '<!-- $& 工具 · 共享大脑注入插头 -->',
    '<!-- VQR-BRAIN-PLUG v2 -->',
  ]);
  expect(pick('C:\\p\\claude.md', ['claude', 'codex'])).toBe(PLUG_TPL_POINTER('$& 工具'));
  const cases: [string, string[]?][] = [
    ['/p/AGENTS.md', ['codex']],
    ['/p/CLAUDE.md', ['claude']],
    ['/p/CLAUDE.md'],
    ['CLAUDE.md', ['zid']],
  ];
  expect(cases.map(([path, ids]) => pick(path, ids) === full)).toEqual([true, true, true, true]);
});

it('marks a project with its name', () => {
  const text = BRAIN_JSON_TPL('店"铺');
  const { created_at, memory, ...rest } = JSON.parse(text);
  expect(rest).toEqual({ name: '店"铺', version: 1 });
  expect(new Date(created_at).toISOString()).toBe(created_at);
  expect(memory.sop).toHaveLength(4);
});

it('lays out the development documents and never touches one that is there', () => {
  const root = mkdtempSync(join(tmpdir(), 'project-'));
  const documents = join(root, '开发文档');
  const lay = () => {
    const steps: Step[] = [];
    writeSkeleton(root, steps);
    return steps;
  };
  const step = (written: number, kept: number) => [
    { step: '开发文档骨架', ok: true, detail: `七件套新建 ${written}（已存在跳过 ${kept}）+ 5 目录` },
  ];
  expect(lay()).toEqual(step(13, 0));
  const files = readdirSync(documents, { recursive: true, withFileTypes: true }).filter(entry =>
    entry.isFile(),
  );
  expect([files.length, files.filter(({ name }) => name === '.gitkeep').length]).toEqual([18, 5]);
  expect(readdirSync(join(documents, '00-必读')).sort()).toEqual(Object.keys(DOCS).sort());

  writeFileSync(join(documents, '待办事项.md'), 'mine');
  rmSync(join(documents, '02-项目参考', 'README.md'));
  expect(lay()).toEqual(step(1, 8));
  expect(readFileSync(join(documents, '待办事项.md'), 'utf8')).toBe('mine');
});
