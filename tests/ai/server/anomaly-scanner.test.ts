/*
 * Writes small projects into temporary folders and checks which links between files the scanner
 * finds, and whom a change to a file affects. `scanFileGraph` reads a project at once and gives
 * the links. `impactShallow` answers at once too, but only from what an awaited `prepareImpact`
 * has read before, and throws when it has nothing usable. The tests therefore ask first, prepare,
 * and ask again, and move the clock to let that knowledge grow old.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { impactShallow, prepareImpact, scanFileGraph } from '../../../ai/server/anomaly-scanner';

/**
 * Paths are relative to the new folder and use `/`; missing folders are made on the way, so a row
 * may list its files in any order.
 */
function projectOf(files: Record<string, string>): string {
  const root = mkdtempSync(join(tmpdir(), 'project-'));
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  return root;
}

/** Each link as `from > to`, with its kind where it is no require. */
const linksOf = (files: Record<string, string>) =>
  scanFileGraph(projectOf(files))
    .links.map(({ source, target, kind }) => `${source} > ${target}${kind === 'require' ? '' : ` (${kind})`}`)
    .sort();

// Each row gives a title, the files and the complete list of links. Many files are there to be
// left out: `react` is a package although `react.ts` lies in the root, `import logging` in
// `app/store.py` isn't its neighbour `app/logging.py`, and `job.pyc` isn't `job.py`. A C# file
// gets no link to a Java class, while Kotlin does. `./b.js` finds `src/b.ts`, as source may be
// imported under its compiled name. `/out/` in `.gitignore` holds for the root alone, so
// `src/out/b.ts` stays, but `temp` without a slash holds at any depth.
it.each<[string, Record<string, string>, string[]]>([
  [
    'JavaScript: modules, folders, compiled names, the source folder and packages of the project',
    {
      'src/a.ts': `import { b } from './b.js';\nexport * from '../lib';\nconst c = await import("@/deep/c");`,
      'src/b.ts': `import react from 'react';\nrequire('@team/kit/tools');`,
      'src/deep/c.vue': `<script>import '../a'</script>`,
      'lib/index.js': '',
      'lib/deep/d.js': `require('../')`,
      'packages/kit/package.json': '{"name": "@team/kit"}',
      'packages/kit/src/tools.ts': '',
      'react.ts': '',
    },
    [
      'lib/deep/d.js > lib/index.js',
      'src/a.ts > lib/index.js',
      'src/a.ts > src/b.ts',
      'src/a.ts > src/deep/c.vue',
      'src/b.ts > packages/kit/src/tools.ts',
      'src/deep/c.vue > src/a.ts',
    ],
  ],
  [
    'Python: whole and relative paths, packages, and no standard module for a neighbour of its name',
    {
      'app/__init__.py': '',
      'app/models/user.py': 'from ..store import (\n  save,  # keeps\n  load,\n)\nimport json',
      'app/store.py': 'import logging, app.models.user as user',
      'app/logging.py': '',
      'run.py': 'from app.models import user\nimport json',
      'json.py': '',
      '报表/读.py': 'from .数据 import 行',
      '报表/数据.py': '',
    },
    [
      'app/models/user.py > app/store.py',
      'app/models/user.py > json.py',
      'app/store.py > app/models/user.py',
      'run.py > app/models/user.py',
      'run.py > json.py',
      '报表/读.py > 报表/数据.py',
    ],
  ],
  [
    'Go, Rust, Ruby and PHP',
    {
      'go.mod': 'module example.com/shop\n',
      'main.go': 'import (\n\t"net/http"\n\tc "example.com/shop/cart"\n)',
      'cart/cart.go': '',
      'cart/cart_test.go': '',
      'http/http.go': '',
      'src/main.rs': 'mod config;\nuse crate::net::client::Client;',
      'src/config.rs': 'mod file;',
      'src/config/file.rs': '',
      'src/net/client.rs': '',
      'bin/run.rb': "require_relative '../lib/tool'\nrequire 'tool/part'",
      'lib/tool.rb': '',
      'lib/tool/part.rb': '',
      'page.php': "require_once __DIR__ . '/inc/head.php'; new Cart();",
      'inc/head.php': '',
      'model/Cart.php': '',
    },
    [
      'bin/run.rb > lib/tool.rb',
      'bin/run.rb > lib/tool/part.rb',
      'main.go > cart/cart.go',
      'page.php > inc/head.php',
      'page.php > model/Cart.php',
      'src/config.rs > src/config/file.rs',
      'src/main.rs > src/config.rs',
      'src/main.rs > src/net/client.rs',
    ],
  ],
  [
    'types that are used without a path: the nearest of a name',
    {
      'shop/Order.java': 'class Order { User user; }',
      'shop/User.java': '',
      'blog/User.java': '',
      'blog/Post.kt': 'class Post(val author: User)',
      'ui/Main.cs': 'new Order()',
    },
    ['blog/Post.kt > blog/User.java', 'shop/Order.java > shop/User.java'],
  ],
  [
    'names in texts, also between Chinese words; one that several files bear means none',
    {
      'a/run.ts': 'spawn("tools/job.py"); // see index.ts',
      'tools/job.py': '',
      'a/index.ts': '',
      'b/index.ts': '',
      '日志.md': '修改了tools/job.py，见《规则.md》',
      '规则.md': 'C:\\work\\a\\run.ts 和 job.pyc',
    },
    [
      'a/run.ts > a/index.ts (coupled)',
      'a/run.ts > tools/job.py (coupled)',
      '日志.md > tools/job.py (mention)',
      '日志.md > 规则.md (mention)',
      '规则.md > a/run.ts (mention)',
    ],
  ],
  [
    'only what belongs to the project',
    {
      '.gitignore': '# made\n/out/\ntemp\n*.log\n',
      'a.ts': '',
      'out/a.ts': 'import "../a"',
      'src/out/b.ts': 'import "../../a"',
      'src/temp/c.ts': 'import "../../a"',
      'node_modules/x/d.ts': 'import "../../a"',
      '.cache/e.ts': 'import "../a"',
    },
    ['src/out/b.ts > a.ts'],
  ],
])('links %s', (_, files, links) => {
  // The comparison is exact, so a link too many fails like a missing one. `linksOf` sorts by
  // character code, and a row must list its links in that order, Chinese names after Latin ones.
  expect(linksOf(files)).toEqual(links);
});

it('says who is affected once a thread has read the project', async () => {
  const root = projectOf({
    'src/queue.ts': 'export class Queue {}\nexport const size = 1;',
    'src/worker.ts': "import { Queue } from './queue';",
    'src/all.ts': "export * from './queue';",
    'src/meter.ts': "import { size } from './queue';",
    'main.ts': "import './src/worker';",
    'README.md': 'src/queue.ts holds the jobs',
    'a/same.ts': '',
    'b/same.ts': '',
  });
  // The call can't wait, so the first question about a project throws the message that it is being
  // scanned.
  expect(() => impactShallow(root, 'src/queue.ts')).toThrow('正在扫描');
  await prepareImpact(root, 'src/queue.ts');
  const files = (
    ...question: Parameters<typeof impactShallow> extends [string, ...infer Rest] ? Rest : never
  ) => impactShallow(root, ...question).items.map(({ file, kind }) => `${file} ${kind}`);

  // Files that import come before those that merely mention the name in text.
  const direct = ['src/all.ts require', 'src/meter.ts require', 'src/worker.ts require'];
  expect(files('src/queue.ts')).toEqual([...direct, 'README.md mention']);
  // A bare name, other slashes with other case, and an absolute path all lead to the same file.
  // With `maxItems` 3 the fourth item, the mention in the README, is cut off.
  for (const name of ['queue.ts', '.\\src\\Queue.ts', join(root, 'src/queue.ts')]) {
    expect(files(name, { maxItems: 3 })).toEqual(direct);
  }
  // `main.ts` imports only `src/worker.ts`, which imports the queue, so it takes a second step to
  // reach it.
  expect(files('src/queue.ts', { depth: 2 })).toContain('main.ts require');
  // An unknown file is no error, since nothing can depend on it yet. A bare name that fits two
  // files is one, and the message lists both so that the caller can choose.
  expect(impactShallow(root, 'new.ts')).toEqual({ ok: true, items: [] });
  expect(impactShallow(root, 'same.ts')).toMatchObject({
    ok: false,
    error: expect.stringContaining('a/same.ts、b/same.ts'),
  });

  // A question about a symbol needs a preparation of its own; the one for the whole file isn't
  // enough.
  expect(() => impactShallow(root, 'queue.ts', { symbol: 'Queue' })).toThrow('Queue');
  await prepareImpact(root, 'queue.ts', { symbol: 'Queue' });
  // `src/meter.ts` takes only `size` and drops out, as does the README. `src/all.ts` stays,
  // because `export *` passes `Queue` on.
  expect(files('queue.ts', { symbol: 'Queue' })).toEqual(['src/all.ts require', 'src/worker.ts require']);
});

it('renews what it knows: whoever can wait gets the new state, the others the last one', async () => {
  const root = projectOf({ 'a.ts': '', 'b.ts': 'import "./a"' });
  await prepareImpact(root, 'a.ts');
  writeFileSync(join(root, 'c.ts'), 'import "./a"');
  const now = Date.now();
  // After two minutes the knowledge is due for renewal but still usable: the direct question finds
  // only `b.ts`, and after the awaited preparation `c.ts` is there as well.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now + 120_000);
  expect(impactShallow(root, 'a.ts').items).toHaveLength(1);
  await prepareImpact(root, 'a.ts');
  expect(impactShallow(root, 'a.ts').items).toHaveLength(2);
  // Counted from the last preparation, which ran at two minutes on this clock, 58 minutes have
  // passed. That is too old even for a caller who can't wait.
  clock.mockReturnValue(now + 3_600_000);
  expect(() => impactShallow(root, 'a.ts')).toThrow();
  clock.mockRestore();
});

it('fails for a project that is not there, until it is', async () => {
  const root = join(tmpdir(), 'gone');
  // The folder has a fixed name, so an earlier run may have left it behind.
  rmSync(root, { recursive: true, force: true });
  await expect(prepareImpact(root, 'a.ts')).rejects.toThrow('ENOENT');
  // The failed scan is reported with its own error, not as one still running.
  expect(() => impactShallow(root, 'a.ts')).toThrow('ENOENT');
  expect(() => scanFileGraph(root)).toThrow('ENOENT');
  mkdirSync(root);
  // The failure must not be remembered for good: once the folder exists, the next preparation
  // reads it, and that `a.ts` is missing there doesn't matter.
  await expect(prepareImpact(root, 'a.ts')).resolves.toBeUndefined();
});
