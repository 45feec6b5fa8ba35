// How soon the impact scanner knows who refers to a file, in a project of 5,000 source files of real programs.
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { timeWork } from '../time-work.mjs';

const packages = fileURLToPath(new URL('../../node_modules/', import.meta.url));
const scannerFile = fileURLToPath(new URL('../../dist/ai/server/anomaly-scanner.js', import.meta.url));
const SOURCE_FILES = 5000;

const sourcesIn = folder =>
  readdirSync(folder, { recursive: true, withFileTypes: true }).filter(
    entry => entry.isFile() && /\.[cm]?[jt]s$/.test(entry.name),
  );

/** The installed packages, as often as it takes. Answers a file that many others require. */
function growProject(root) {
  const sources = sourcesIn(packages).map(entry => relative(packages, join(entry.parentPath, entry.name)));
  for (let copied = 0; copied < SOURCE_FILES; copied++) {
    const file = sources[copied % sources.length];
    const target = `program-${Math.floor(copied / sources.length)}/${file}`.replaceAll(
      'node_modules',
      'packages',
    );
    cpSync(join(packages, file), join(root, target));
  }
  return 'program-0/semver/classes/semver.js';
}

function walk(root) {
  for (const entry of sourcesIn(root)) readFileSync(join(entry.parentPath, entry.name), 'utf8');
}

export async function measure() {
  const { impactShallow, prepareImpact } = createRequire(import.meta.url)(scannerFile);
  const root = mkdtempSync(join(tmpdir(), 'bench-impact-'));
  try {
    const file = growProject(root);
    const plain = await timeWork(() => walk(root));
    const cold = await timeWork(() => prepareImpact(root, file).then(() => impactShallow(root, file)));
    const warm = await timeWork(() => impactShallow(root, file, { depth: 3 }));
    const symbol = await timeWork(() => prepareImpact(root, file, { symbol: 'SemVer' }));
    const users = cold.answer.items.length;
    return [
      { name: 'a plain walk over 5,000 source files', value: plain.time, unit: 'ms' },
      { name: `cold: ${users} files refer to ${basename(file)}`, value: cold.time, unit: 'ms', limit: 2000 },
      { name: 'cold: longest stop of the main process', value: cold.pause, unit: 'ms', limit: 50 },
      { name: 'warm, three steps away', value: warm.time, unit: 'ms', limit: 50 },
      { name: 'warm, who uses one class of it', value: symbol.time, unit: 'ms', limit: 50 },
    ];
  } finally {
    rmSync(root, { recursive: true });
  }
}
