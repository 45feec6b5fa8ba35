// `npm run bench [topic ...]`: builds, then prints the figures of every topic in dev/bench/ beside their limits.
import { fork } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';

const folder = new URL('bench/', import.meta.url);

/** Answers nothing when it failed; it has said why. Each topic sets the program up in its own way, so none shares it. */
const measureAside = file =>
  new Promise(resolve => {
    const child = fork(fileURLToPath(import.meta.url), [new URL(file, folder).href]);
    child.once('message', resolve);
    child.once('exit', () => resolve(undefined));
  });

async function compare(wanted) {
  await build();
  let missed = 0;
  for (const file of readdirSync(fileURLToPath(folder)).filter(name => name.endsWith('.mjs'))) {
    const topic = basename(file, '.mjs');
    if (wanted.length > 0 && !wanted.includes(topic)) continue;
    console.log(`\n${topic}`);
    const figures = await measureAside(file);
    if (!figures) missed += 1;
    for (const { name, value, unit, limit } of figures ?? []) {
      const over = limit !== undefined && value > limit;
      if (over) missed += 1;
      const bound = limit === undefined ? '' : `  (limit ${limit} ${unit}${over ? ', MISSED' : ''})`;
      console.log(`  ${name.padEnd(60)} ${value.toFixed(value < 10 ? 3 : 0).padStart(9)} ${unit}${bound}`);
    }
  }
  process.exitCode = missed > 0 ? 1 : 0;
}

if (process.send) {
  /** A topic answers rows of {name, value, unit, limit}; a row without a limit only informs. */
  const { measure } = await import(process.argv[2]);
  process.send(await measure(), () => process.exit());
} else await compare(process.argv.slice(2));
