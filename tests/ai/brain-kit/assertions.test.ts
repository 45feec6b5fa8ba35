// Both readers of assertions, the program's and the commit gate's, must take every line in the same way.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect } from 'vitest';
import { parseLine } from '../../../ai/brain-kit/assertions-runner';
import { onLinux } from '../../on-linux';

const GATE = join(import.meta.dirname, '../../../ai/brain-kit/precommit-check.py');

const sync = (when: string, files: string, other: string) => ({ form: 'sync', when, files, with: other });
const text = (form: string, files: string, words: string) => ({ form, files, text: words });

/**
 * Null stands for a line that is no assertion: paths without backticks, a missing arrow, a
 * strikethrough or plain words after the last path. A note in brackets may follow and is dropped.
 * Blanks around a path go, so `` ` c.ts ` `` gives `c.ts`, but blanks in searched words count: ` =
 * 1` keeps its own.
 */
const LINES: [line: string, assertion: object | null][] = [
  ['- 改了 `src/api/**` → 必须同步 `src/api/types.js`', sync('changed', 'src/api/**', 'src/api/types.js')],
  ['  * 改了`a b.ts`->必须同步` c.ts `。', sync('changed', 'a b.ts', 'c.ts')],
  ['- 新增 `src/**` => 必须同步 `package.json`', sync('added', 'src/**', 'package.json')],
  ['- `src/**.js` 必须含 `authRequired`（2026-05-01，登录）', text('contain', 'src/**.js', 'authRequired')],
  ['+ `src/**` 禁止出现 `eval(` (it runs text)', text('exclude', 'src/**', 'eval(')],
  ['- `a.ts` 禁止出现 ` = 1`', text('exclude', 'a.ts', ' = 1')],
  ['- 改了 src/** → 必须同步 `b`', null],
  ['- 改了 `a` 必须同步 `b`', null],
  ['- 改了 `a` → 必须同步 `b` 或者 `c`', null],
  ['- ~~改了 `a` → 必须同步 `b`~~', null],
  ['- ` ` 必须含 `b`', null],
  ['改了 `a` → 必须同步 `b`', null],
  ['> - `a` 必须含 `b`', null],
  ['- 提交前先跑测试', null],
];

onLinux('reads an assertion the same way in the program and in the gate', () => {
  const lines = LINES.map(([line]) => line);
  // The hyphen in the gate's file name rules out an `import` statement, so `runpy` runs the file
  // and hands back its names, `parse_line` among them.
  const script = `import json, runpy, sys
parse = runpy.run_path(sys.argv[1])["parse_line"]
print(json.dumps([parse(line) for line in json.loads(sys.argv[2])]))`;
  const read = execFileSync('python3', ['-c', script, GATE, JSON.stringify(lines)], { encoding: 'utf8' });
  for (const [index, [line, assertion]] of LINES.entries()) {
    // Python's `None` arrives through JSON as null, while `toEqual` tells undefined from null,
    // hence the `?? null` on this side.
    expect(parseLine(line) ?? null, line).toEqual(assertion);
    expect(JSON.parse(read)[index], line).toEqual(assertion);
  }
});
