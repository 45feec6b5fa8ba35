import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  countAsserts,
  countLiteChecks,
  countPyAssertions,
  stats,
} from '../../../../app/modules/main/brain/brain-gate-stats';
import { kitRoots } from '../../../../app/modules/main/brain/kit';

let root: string;
function write(file: string, text: string) {
  const path = join(root, file);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'project-'));
  kitRoots.base = root;
  write('ai/tools/brain-paths.js', 'exports.gateDir = () => { throw new Error("no gate") }');
  write('ai/brain-kit/assertions-runner.js', 'exports.parseLine = line => line.includes("必须")');
});

const ASSERTIONS = `# 断言
<!-- 例：
- 改了 \`x\` → 必须同步 \`y\`
-->
- 改了 \`a\` → 必须同步 \`b\`
  * \`a\` 必须含 \`b\`
- > 说明
> - 引用
-
+ 备份数据库
`;

it('counts the gates and the assertions that take effect', () => {
  expect(stats(root)).toMatchObject({ available: false, lite: null, mother: null, summary: '' });
  write('.vqr/assertions/README.md', ASSERTIONS);
  write('.vqr/assertions/项目断言.md', ASSERTIONS);
  write('ai/gate/precommit-lite', '// 本闸门做 8 项\n// 检查 1\n');
  write('scripts/vqr-precommit-check.py', 'TARGETED_ASSERTIONS = [\n  ("a.js", 1),\n]\n');
  expect(stats(root)).toEqual({
    available: true,
    lite: { file: `${root.replaceAll('\\', '/')}/ai/gate/precommit-lite`, checks: 8, kb: 0 },
    mother: {
      file: 'scripts/vqr-precommit-check.py',
      targeted: 1,
      forbidden: 0,
      total: 1,
      files: 1,
      kb: 0,
    },
    asserts: {
      total: 3,
      judgeable: 2,
      files: 1,
      sources: [{ label: '项目/项目断言.md', total: 3, judgeable: 2 }],
    },
    summary: '通用 8 项 · 断言 2 条生效（共 3 条） · 事故断言 1 条',
  });
});

it("adds the user's own assertions where they are asked for", () => {
  write('brain/G-assertions.md', ASSERTIONS);
  vi.stubEnv('VQR_USER_BRAIN', join(root, 'brain'));
  expect(countAsserts(root, 'user').sources.map(({ label }) => label)).toEqual(['全局/G-assertions.md']);
  expect([countAsserts(root, 'project').total, countAsserts(root).total]).toEqual([0, 3]);
});

it('shows nothing without the kit, and no assertion that nothing can check', () => {
  write('.vqr/assertions/a.txt', ASSERTIONS);
  kitRoots.base = join(root, 'elsewhere');
  expect(stats(root).available).toBe(false);
  expect(countAsserts(root, 'project')).toMatchObject({ total: 3, judgeable: 0 });
});

it.each([
  ['', 0],
  ['// 本闸门做8项\n// 检查 1', 8],
  ['// 检查1\n//【2】\nx // 检查 3', 2],
  ['print("【1/9】")\nprint("【2/15】")', 15],
  ['nothing', 0],
])('reads the number of checks from %j', (text, checks) => {
  expect(countLiteChecks(text)).toBe(checks);
});

it('counts the entries of the two Python lists', () => {
  const script = `FORBIDDEN_PATTERNS = [
    ("eval(", "why"),
    # ("commented", 1),
]
TARGETED_ASSERTIONS = [
    ("a.js", "x"),
    ( [ "b.js", "c.js"], "y"),
    ("a.js",
     "z"),
    (variable, 1),
]
OTHER = [
    ("d.js", 1),
]`;
  expect(countPyAssertions(script)).toEqual({ targeted: 4, forbidden: 1, total: 5, files: 2 });
});
