// What the file tools cost on large trees and large files.
import { execFileSync } from 'node:child_process';
import { closeSync, mkdirSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const dist = fileURLToPath(new URL('../../dist/', import.meta.url));
const require = createRequire(import.meta.url);

const MiB = 1024 * 1024;
const LINE = 'const value = compute(first, second); // one line of an ordinary file\n';

/** 50,000 files of 2 KB; "needle" stands in every hundredth. */
function growTree(root) {
  const text = LINE.repeat(30);
  for (let folder = 0; folder < 500; folder++) {
    const path = join(root, `${folder % 20}`, `${folder}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < 100; file++) {
      writeFileSync(join(path, `${file}.ts`), file === 0 ? `${text}needle\n` : text);
    }
  }
}

function growFile(path, mebibytes) {
  const piece = Buffer.from(LINE.repeat(Math.ceil(MiB / LINE.length))).subarray(0, MiB);
  const file = openSync(path, 'w');
  for (let written = 0; written < mebibytes; written++) writeSync(file, piece);
  closeSync(file);
}

/** The least of several runs of each, in turn: what other programs take of the machine is not what is measured. */
async function leastMs(...actions) {
  const times = actions.map(() => []);
  for (let run = 0; run < 5; run++) {
    for (const [index, action] of actions.entries()) {
      const start = performance.now();
      await action();
      times[index].push(performance.now() - start);
    }
  }
  return times.map(taken => Math.min(...taken));
}

/** In a process of its own, whose peak of memory is that of the one call. */
function peakOfReading(path) {
  const script = `
    require(${JSON.stringify(`${dist}standin/register.js`)});
    const { default: read } = require(${JSON.stringify(`${dist}app/modules/main/tools/read.js`)});
    const peak = () => process.resourceUsage().maxRSS / 1024;
    (async () => {
      await read.run({ path: __filename, limit: 1 });
      const before = peak();
      const start = performance.now();
      await read.run({ path: ${JSON.stringify(path)}, offset: 1000, limit: 100 });
      console.log(JSON.stringify({ ms: performance.now() - start, mebibytes: peak() - before }));
    })();`;
  const file = `${path}.cjs`;
  writeFileSync(file, script);
  return JSON.parse(execFileSync(process.execPath, [file], { encoding: 'utf8' }));
}

export async function measure() {
  require(`${dist}standin/register.js`);
  const tool = name => require(`${dist}app/modules/main/tools/${name}.js`).default;
  const { rgPath } = await import('@vscode/ripgrep');
  const root = mkdtempSync(join(tmpdir(), 'bench-files-'));
  try {
    const tree = join(root, 'tree');
    growTree(tree);
    const rows = [];
    // The second pattern stands in every line: ripgrep reports 400 MB of matches, which somebody has to read.
    for (const pattern of ['needle', 'value']) {
      const args = ['--json', '-m', '200', '--max-filesize', '5M', '--', pattern, tree];
      const [own, ours] = await leastMs(
        () => execFileSync('sh', ['-c', '"$0" "$@" | cat > /dev/null', rgPath, ...args]),
        () => tool('grep').run({ path: tree, pattern }),
      );
      const name = `grep "${pattern}", 50,000 files`;
      rows.push(
        { name: `${name}: ripgrep's own run`, value: own, unit: 'ms' },
        { name: `${name}: whole call`, value: ours, unit: 'ms', limit: Math.round(own * 1.2 + 30) },
      );
    }
    const [globbing] = await leastMs(() => tool('find').run({ path: tree, pattern: '*.ts' }));
    rows.push({ name: 'glob, 50,000 files', value: globbing, unit: 'ms' });

    const large = join(root, 'large.txt');
    growFile(large, 1024);
    const reading = peakOfReading(large);
    rows.push(
      { name: 'read 100 lines of 1 GiB: memory taken', value: reading.mebibytes, unit: 'MiB', limit: 16 },
      { name: 'read 100 lines of 1 GiB', value: reading.ms, unit: 'ms' },
    );

    const edited = join(root, 'edited.ts');
    growFile(edited, 10);
    writeFileSync(edited, 'needle', { flag: 'a' });
    const params = { path: edited, old_string: 'needle', new_string: 'needle' };
    const [editing] = await leastMs(() => tool('edit').run(params, { permissionLevel: 'full' }));
    rows.push({ name: 'edit, 10 MiB', value: editing, unit: 'ms', limit: 200 });
    return rows;
  } finally {
    rmSync(root, { recursive: true });
  }
}
