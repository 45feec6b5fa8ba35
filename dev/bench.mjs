// `npm run bench [topic ...]`: builds, then prints the figures of every topic in dev/bench/ beside their limits.
import { readdirSync } from 'node:fs';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';

const folder = new URL('bench/', import.meta.url);
const wanted = process.argv.slice(2);
const topics = readdirSync(fileURLToPath(folder)).filter(file => file.endsWith('.mjs'));

await build();
let missed = 0;
for (const file of topics) {
  const topic = basename(file, '.mjs');
  if (wanted.length > 0 && !wanted.includes(topic)) continue;
  console.log(`\n${topic}`);
  /** A topic answers rows of {name, value, unit, limit}; a row without a limit only informs. */
  const { measure } = await import(new URL(file, folder).href);
  for (const { name, value, unit, limit } of await measure()) {
    const over = limit !== undefined && value > limit;
    if (over) missed += 1;
    const bound = limit === undefined ? '' : `  (limit ${limit} ${unit}${over ? ', MISSED' : ''})`;
    console.log(`  ${name.padEnd(60)} ${value.toFixed(value < 10 ? 3 : 0).padStart(9)} ${unit}${bound}`);
  }
}
process.exitCode = missed > 0 ? 1 : 0;
