// How long the main process stands still while a shell command floods it with output, and what it keeps of that.
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { timeBest } from '../time-work.mjs';

const dist = fileURLToPath(new URL('../../dist/', import.meta.url));
const require = createRequire(import.meta.url);

const BYTES = 200_000_000;
/**
 * The same amount as plain text, as Chinese text in either encoding, and with an end that must be diagnosed; and much
 * less that comes in very many pieces.
 */
const COMMANDS = {
  '200 MB, lines of one letter': `yes | head -c ${BYTES}`,
  '200 MB, Chinese in UTF-8': `yes 一二三四五六七八九十 | head -c ${BYTES}`,
  '200 MB, Chinese in code page 936': `yes "$(printf '\\326\\320\\316\\304')" | head -c ${BYTES}`,
  '200 MB, and a failure': `yes error | head -c ${BYTES}; exit 3`,
  '300,000 lines one by one': 'stdbuf -oL seq 300000',
};

/** Other programs hold up this one too, but not in the same place each time. */
const RUNS = 3;

export async function measure() {
  process.env.PATH = `${dist}standin/bin${delimiter}${process.env.PATH}`;
  // Long outputs are saved there.
  process.env.TMPDIR = mkdtempSync(join(tmpdir(), 'bench-exec-'));
  require(`${dist}standin/register.js`);
  const { default: pwsh } = require(`${dist}app/modules/main/tools/exec.js`);
  await pwsh.run({ command: 'true' });

  const rows = [];
  for (const [name, command] of Object.entries(COMMANDS)) {
    const { answer, time, pause } = await timeBest(RUNS, () => pwsh.run({ command }));
    rows.push(
      { name: `${name}: longest pause`, value: pause, unit: 'ms', limit: 50 },
      { name: `${name}: whole run`, value: time, unit: 'ms' },
      { name: `${name}: characters answered`, value: answer.stdout.length, unit: '', limit: 17_000 },
    );
  }
  rmSync(process.env.TMPDIR, { recursive: true });
  delete process.env.TMPDIR;
  return rows;
}
