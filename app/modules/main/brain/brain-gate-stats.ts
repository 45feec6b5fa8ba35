// Counts what the commit gate of a project checks, for a card of the cockpit that shows no more than that.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { AssertionCount, GateStats } from '../../../channels/cockpit';
import { attempt } from '../../../common/attempt';
import { findKitModule } from './kit';
import { chosenUserBrainDir } from './user-brain';

const LITE_GATE = /^precommit-lite(\.[cm]?js)?$/;
/** Only the product's own repository has this one. */
const MOTHER_GATE = 'scripts/vqr-precommit-check.py';

interface PyAssertions {
  targeted: number;
  forbidden: number;
  total: number;
  files: number;
}

const noAssertions = (): AssertionCount => ({ total: 0, judgeable: 0, files: 0, sources: [] });

export function stats(rootPath: string): GateStats {
  const found: GateStats = {
    available: false,
    lite: null,
    mother: null,
    asserts: noAssertions(),
    summary: '',
  };
  const paths = rootPath && findKitModule('brain-paths', ['base/ai/tools']);
  if (!paths) return found;
  try {
    const folders = [
      attempt(() => paths.gateDir(rootPath)),
      join(rootPath, '.vqr', 'gate'),
      join(rootPath, 'ai', 'gate'),
    ];
    found.lite = liteGate(folders.filter(folder => folder !== undefined));
    found.mother = motherGate(rootPath);
    found.asserts = countAsserts(rootPath, 'project');
    found.available = Boolean(found.lite || found.mother || found.asserts.total > 0);
    found.summary = summarize(found);
  } catch {
    found.available = false;
  }
  return found;
}

const readText = (file: string) => attempt(() => readFileSync(file, 'utf8'), '');
const kilobytes = (file: string) => Math.round(statSync(file).size / 1024);

/** From the first folder that holds one. */
function liteGate(folders: string[]): GateStats['lite'] {
  const files = folders.flatMap(folder =>
    attempt(() => readdirSync(folder), [])
      .filter(name => LITE_GATE.test(name))
      .map(name => join(folder, name)),
  );
  const file = files[0];
  if (!file) return null;
  return {
    file: file.replaceAll('\\', '/'),
    checks: countLiteChecks(readText(file)),
    kb: kilobytes(file),
  };
}

function motherGate(root: string): GateStats['mother'] {
  const file = join(root, MOTHER_GATE);
  if (!existsSync(file)) return null;
  return { file: MOTHER_GATE, ...countPyAssertions(readText(file)), kb: kilobytes(file) };
}

function summarize({ lite, mother, asserts: { total, judgeable } }: GateStats): string {
  const all = total > judgeable ? `（共 ${total} 条）` : '';
  return [
    lite?.checks && `通用 ${lite.checks} 项`,
    judgeable && `断言 ${judgeable} 条生效${all}`,
    mother?.total && `事故断言 ${mother.total} 条`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** The number that the script states; else its check headings; else the last of marks such as 【3/15】. */
export function countLiteChecks(text: string): number {
  const stated = /本闸门做\s*(\d+)\s*项/.exec(text)?.[1];
  if (stated) return Number(stated);
  const headings = text.match(/^[^\S\n]*\/\/[^\S\n]*(?:检查|【)[^\S\n]*\d/gm);
  if (headings) return headings.length;
  return Number([...text.matchAll(/【\d+\/(\d+)】/g)].at(-1)?.[1] ?? 0);
}

export function countPyAssertions(text: string): PyAssertions {
  const lines = text.split('\n');
  const targeted = entriesOfList(lines, 'TARGETED_ASSERTIONS');
  const forbidden = entriesOfList(lines, 'FORBIDDEN_PATTERNS').length;
  const files = targeted.flatMap(entry => /^\s*\(\s*(?:\[\s*)?"([^"]+)"/.exec(entry)?.[1] ?? []);
  return {
    targeted: targeted.length,
    forbidden,
    total: targeted.length + forbidden,
    files: new Set(files).size,
  };
}

/** The tuples of a list at the top level of a Python script, up to the next such list. */
function entriesOfList(lines: string[], name: string): string[] {
  const listName = (line: string) => /^([A-Z_]+)\s*=\s*\[/.exec(line)?.[1];
  const start = lines.findIndex(line => listName(line) === name);
  if (start === -1) return [];
  const rest = lines.slice(start + 1);
  const end = rest.findIndex(line => listName(line));
  return rest.slice(0, end === -1 ? undefined : end).filter(line => /^\s*\(/.test(line));
}

type Scope = 'project' | 'user' | 'all';

export function countAsserts(rootPath: string, scope: Scope = 'all'): AssertionCount {
  const count = noAssertions();
  try {
    const parseLine = findKitModule('assertions-runner', ['base/ai/brain-kit'])?.parseLine;
    for (const { label, file } of assertionFiles(rootPath, scope)) {
      const entries = entriesOf(readText(file));
      if (entries.length === 0) continue;
      const judgeable = entries.filter(entry => parseLine?.(entry)).length;
      count.total += entries.length;
      count.judgeable += judgeable;
      count.files += 1;
      count.sources.push({ label, total: entries.length, judgeable });
    }
  } catch {
    // What was counted so far is shown.
  }
  return count;
}

function assertionFiles(root: string, scope: Scope): { label: string; file: string }[] {
  const folder = join(root, '.vqr', 'assertions');
  const project = scope !== 'user' && existsSync(folder) ? readdirSync(folder) : [];
  const userDir = scope === 'project' ? undefined : chosenUserBrainDir();
  return [
    ...project
      .filter(name => /\.(md|txt)$/i.test(name) && !/^readme/i.test(name))
      .map(name => ({ label: `项目/${name}`, file: join(folder, name) })),
    ...(userDir ? [{ label: '全局/G-assertions.md', file: join(userDir, 'G-assertions.md') }] : []),
  ];
}

/** List lines that are no quotes, outside of comments. */
const entriesOf = (text: string): string[] =>
  text
    .replace(/<!--[\s\S]*?-->/g, '')
    .split('\n')
    .filter(line => /^\s*[-*+]\s*[^\s>]/.test(line));
