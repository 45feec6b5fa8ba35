// What the danger rules cost a command line: everyday ones, and those that are made to take long.
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const require = createRequire(import.meta.url);

/** Just under 2 KB, and the longest line that Windows starts. */
const SHORT = 2000;
const LONG = 32_000;

const PIECES = {
  'a script': `$f = Join-Path $PWD 'a b.txt'; if (Test-Path $f) { Get-Content $f | Set-Content "out\\$f" } # copy\n`,
  'a document': `@'\n<p class="x">It's 5 > 3 (really)</p>\n'@ | Set-Content index.html\n`,
  'many deletions': 'Remove-Item D:\\ws\\a.txt -Force; ',
  'many folders': 'cd a;',
  'many pipes': 'gci|rm|',
  'brackets in each other': '((((((({})))))))',
  'shells in each other': 'cmd /c ',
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

  const rows = Object.entries(PIECES).flatMap(([name, piece]) => {
    const short = piece.repeat(SHORT / piece.length);
    const long = piece.repeat(LONG / piece.length);
    return [
      { name: `${name}, 2 KB`, value: leastMs(500, () => judge(short)), unit: 'ms', limit: 1 },
      { name: `${name}, 32 KB`, value: leastMs(10, () => judge(long)), unit: 'ms', limit: 100 },
    ];
  });
  process.env.HOME = HOME;
  rmSync(home, { recursive: true, force: true });
  return rows;
}
