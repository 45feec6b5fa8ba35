// What the danger rules cost a command line: everyday ones, and those that are made to take long.
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const require = createRequire(import.meta.url);

/** Just under 2 KB, the longest line that Windows starts, and one that it doesn't. */
const SHORT = 2000;
const LONG = 32_000;
const TOO_LONG = 300_000;

const ORDINARY = {
  'a script': `$f = Join-Path $PWD 'a b.txt'; if (Test-Path $f) { Get-Content $f | Set-Content "out\\$f" } # copy\n`,
  'a document': `@'\n<p class="x">It's 5 > 3 (really)</p>\n'@ | Set-Content index.html\n`,
};

const HOSTILE = {
  'many deletions': 'Remove-Item D:\\ws\\a.txt -Force; ',
  'many folders': 'cd a;',
  'many pipes': 'gci|rm|',
  'brackets in each other': '((((((({})))))))',
  'shells in each other': 'cmd /c ',
  'many redirections': 'a >b ',
  'many words': 'rm ',
  'many number signs': 'a\n####\n',
  'variables in each other': '$a="$a$a";iex $a;',
};

/** The least of many runs: whatever else the machine does can only add to it. */
function leastMs(runs, action) {
  let least = Number.POSITIVE_INFINITY;
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    action();
    least = Math.min(least, performance.now() - start);
  }
  return least;
}

export async function measure() {
  const home = mkdtempSync(join(tmpdir(), 'bench-danger-'));
  // The log of what was held back lies there.
  const { HOME } = process.env;
  process.env.HOME = home;
  require('../../dist/standin/register.js');
  const { _checkDangerous } = require('../../dist/app/modules/main/tools/exec.js');
  const judge = line => _checkDangerous(line, 'workspace-write', 'D:\\ws', ['write-outside', 'delete-many']);

  const row = (name, piece, length, limit) => {
    const line = piece.repeat(length / piece.length);
    return { name, value: leastMs(length > SHORT ? 10 : 500, () => judge(line)), unit: 'ms', limit };
  };
  const rows = [
    ...Object.entries(ORDINARY).map(([name, piece]) => row(`${name}, 2 KB`, piece, SHORT, 1)),
    ...Object.entries({ ...ORDINARY, ...HOSTILE }).flatMap(([name, piece]) => [
      row(`${name}, 32 KB`, piece, LONG, 100),
      row(`${name}, 300 KB`, piece, TOO_LONG, 50),
    ]),
  ];
  process.env.HOME = HOME;
  rmSync(home, { recursive: true, force: true });
  return rows;
}
