import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import preflight from '../../../../app/modules/main/tools/pipeline_preflight';

const WORKSPACE = tmpdir();
const kit = { ...kitRoots };
afterEach(() => Object.assign(kitRoots, kit));

/** Puts a scanner in place that answers this. */
function answerWith(answer: unknown) {
  const resources = mkdtempSync(join(tmpdir(), 'kit-'));
  const ask = vi.fn().mockReturnValue(answer);
  Object.assign(globalThis, { ask });
  mkdirSync(join(resources, 'ai', 'server'), { recursive: true });
  writeFileSync(
    join(resources, 'ai', 'server', 'anomaly-scanner.js'),
    'exports.impactShallow = (...given) => globalThis.ask(...given);',
  );
  Object.assign(kitRoots, { resources });
  return ask;
}

const run = (params: object, workspaceDir = WORKSPACE) => preflight.run(params, { workspaceDir });

it('lists who refers to a file of a real project, also when it is asked first', async () => {
  const root = mkdtempSync(join(tmpdir(), 'ws-'));
  writeFileSync(
    join(root, 'a.ts'),
    'export function sum() {}\nexport const zero = 0;\nexport const one = 1;',
  );
  writeFileSync(join(root, 'b.ts'), "import { sum } from './a';");
  writeFileSync(join(root, 'c.ts'), "import { zero } from './a';");
  writeFileSync(join(root, 'NOTES.md'), 'a.ts');
  expect(await run({ file: ' a.ts ' }, root)).toEqual({
    success: true,
    output: [
      '**「a.ts」的影响面：共 3 处**',
      '其中真正要看的 **2 处**，其余 1 处是文档提及（已省略）',
      '',
      '### 🔴 代码依赖 2 处**（改接口/函数签名必炸，逐个确认）**',
      '  · b.ts',
      '  · c.ts',
      '',
      '### ⚪ 另有 1 处**文档/日志提及**（跟本次改动无直接关系，已省略）',
      '  （如果需要看具体哪些文件，传 `depth:2` 或直接 grep）',
      '',
      '👉 **重点确认 🔴 那几条**：改接口/改函数签名，它们会不会因此坏掉？',
    ].join('\n'),
    count: 3,
    refs: ['b.ts', 'c.ts'],
    breakdown: { require: 2, coupled: 0, log: 1, shown: 2 },
  });
  expect(await run({ file: 'a.ts', symbol: 'sum' }, root)).toMatchObject({
    output: expect.stringContaining('共 1 处**（已按符号 sum 收敛）\n'),
    refs: ['b.ts'],
  });
  expect(await run({ file: 'a.ts', symbol: 'one' }, root)).toMatchObject({
    output: expect.stringContaining('「a.ts」里的 one **没有找到引用方**'),
  });
  expect(await run({ file: 'b.ts' }, root)).toEqual({
    success: true,
    output:
      '「b.ts」**没有找到引用方**（可能是入口文件、新文件，或只被动态加载）。\n可以继续，但改完仍要自己验证。',
    count: 0,
  });
});

it('sorts the answers of every scanner by danger', async () => {
  answerWith({
    direct: [
      'src/a.go',
      'docs/readme.md',
      { file: 'AGENTS.md', kind: 'require' },
      { path: 'settings.md', type: 'Coupled' },
      { target: 'tool.py', via: 'IMPORT' },
    ],
    indirect: [{ file: 'other.py' }, { kind: 'link' }, { file: 'src\\a.go', kind: 'depends' }],
  });
  expect(await run({ file: 'x.ts' })).toMatchObject({
    count: 8,
    refs: ['src/a.go', 'tool.py', 'settings.md', 'other.py', '?'],
    breakdown: { require: 3, coupled: 3, log: 2, shown: 6 },
  });

  answerWith(Array.from({ length: 20 }, (_, i) => ({ file: `f${i}.ts` })));
  const { output, refs, breakdown } = (await run({ file: 'x.ts' })) as Record<string, unknown>;
  expect(output).toMatch(
    /🟡 面包屑声明的联动 20 处（可能需同步，看一眼）\n {2}· f0\.ts\n(.*\n){14} {2}…另有 5 处未列\n/,
  );
  expect(refs).toHaveLength(20);
  expect(breakdown).toMatchObject({ coupled: 20, shown: 15 });
});

it.each([
  [undefined, 1],
  [0, 1],
  ['many', 1],
  [2, 2],
  [7, 3],
])('follows a depth of %s for %i steps', async (depth, steps) => {
  const ask = answerWith([]);
  await run({ file: 'x.ts', depth });
  expect(ask).toHaveBeenCalledExactlyOnceWith(WORKSPACE, 'x.ts', { depth: steps, maxItems: 500, symbol: '' });
});

it('words every failure', async () => {
  const error = async (params: object, workspaceDir?: string) =>
    ((await run(params, workspaceDir)) as { error?: string }).error;
  expect(await error({ file: 'x.ts' }, ' ')).toBe(
    '拿不到工作区目录，没法扫描。请先在左下角「产物目录」选文件夹。',
  );
  expect(await error({ file: ' ' })).toBe('必须给 file 参数（要改哪个文件）');
  answerWith({ ok: false, reason: 'busy', items: ['a.ts'] });
  expect(await error({ file: 'x.ts' })).toBe('影响面扫描失败: busy');
  answerWith(undefined).mockImplementation(() => {
    throw new Error('broken');
  });
  expect(await error({ file: 'x.ts' })).toBe('影响面扫描失败: broken');
  Object.assign(kitRoots, { resources: undefined, base: undefined });
  expect(await error({ file: 'x.ts' })).toBe('影响面扫描器不可用（ai/server/anomaly-scanner 找不到）');
});
