// Where the project brain keeps its files: in the project's `.vqr` folder, in `ai` where an older version set it up, and
// in the user's brain folder, which all projects share.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../app/common/attempt';

export interface BrainFile {
  key: string;
  title: string;
  desc: string;
  /** An absolute path. */
  file: string;
  /** The file is a folder of Markdown files. */
  dir?: boolean;
  /** Stands for the project's gate, which has no text to show. */
  gate?: boolean;
}

/** Files that only the brain writes: an `ai` folder without any of them is the project's own. */
const OLD_MARKS = ['brain.json', 'locks.json', 'telemetry.jsonl', 'MEMORY.md'];

/** An entry of the project brain: where it is, or where it is to be made. */
export function brainEntry(root: string, name: string): string {
  const current = join(root, '.vqr', name);
  const old = join(root, 'ai', name);
  return !existsSync(current) && existsSync(old) && hasOldBrain(root) ? old : current;
}

const hasOldBrain = (root: string) => OLD_MARKS.some(mark => existsSync(join(root, 'ai', mark)));

const OLD_ENTRIES = [
  ...OLD_MARKS,
  'unauthorized.jsonl',
  'unauthorized-archive.jsonl',
  'tmp-manifest.json',
  'tmp-archive',
  'lifecycle-log.jsonl',
  'preflight.md',
  'selfcheck.md',
  'assertions',
  'gate',
  'memory',
  'skills',
];

/** What belongs to the brain in the project's `ai` folder: the project may have files of its own beside it. */
export const oldEntries = (root: string): string[] =>
  hasOldBrain(root) ? OLD_ENTRIES.map(name => `ai/${name}`) : [];

export const telemetryFile = (root: string) => brainEntry(root, 'telemetry.jsonl');
export const skillsDir = (root: string) => brainEntry(root, 'skills');
export const gateDir = (root: string) => brainEntry(root, 'gate');
export const memoryDir = (root: string) => brainEntry(root, 'memory');
export const assertionsDir = (root: string) => brainEntry(root, 'assertions');
export const preflightFile = (root: string) => brainEntry(root, 'preflight.md');
export const selfcheckFile = (root: string) => brainEntry(root, 'selfcheck.md');
export const skillsCacheDir = (root: string) => join(root, '.vqr', 'skills-cache');

/** The memory of projects that were set up before it had layers. */
export const memoryMdFile = (root: string) => brainEntry(root, 'MEMORY.md');

export const projectFiles = (root: string): BrainFile[] => [
  {
    key: 'preflight',
    title: '本项目预案',
    desc: '改代码之前，这个项目要额外想到的分支和坑',
    file: preflightFile(root),
  },
  {
    key: 'selfcheck',
    title: '本项目自检',
    desc: '改完代码之后，这个项目要额外核对的事故点',
    file: selfcheckFile(root),
  },
  {
    key: 'assertions',
    title: '本项目断言',
    desc: '机器能判的项目规矩，提交时由闸门检查',
    file: assertionsDir(root),
    dir: true,
  },
  { key: 'gate', title: '提交闸门', desc: '每次提交时自动运行的检查', file: gateDir(root), gate: true },
];

const USER_GLOBAL = [
  { key: 'rules', title: '我的全局规则', desc: '跨项目通用的规矩，每次对话都会带上' },
  { key: 'selfcheck', title: '我的全局自检', desc: '改完代码之后，每个项目都要核对的事' },
  { key: 'preflight', title: '我的全局预案', desc: '改代码之前，每个项目都要想到的事' },
  { key: 'assertions', title: '我的全局闸门断言', desc: '机器能判的通用规矩，提交时由闸门检查' },
  { key: 'observations', title: '我的全局观察池', desc: '踩过但还定不下来的坑，攒够次数再晋级' },
];

export const userGlobalFiles = (userDir: string): BrainFile[] =>
  USER_GLOBAL.map(entry => ({ ...entry, file: join(userDir, `G-${entry.key}.md`) }));

/** The one pool of all projects, whichever project asks. */
export const observationsFile = (_root: string) => join(userBrainDir(), 'G-observations.md');

/** The user's brain folder, for programs outside the desktop too. */
export function userBrainDir(): string {
  const chosen = process.env['VQR_USER_BRAIN']?.trim();
  return chosen || attempt(shellBrainDir) || join(homedir(), '.vqr', 'brain');
}

function shellBrainDir(): string | undefined {
  // Outside the desktop, the name stands for the npm package, which fetches a whole browser when it is loaded.
  if (/[\\/]node_modules[\\/]/.test(require.resolve('electron'))) return undefined;
  const { app } = require('electron') as typeof import('electron');
  return join(app.getPath('userData'), 'brain');
}

/** Advice for a project whose brain still lies in `ai`. */
export function legacyHint(root: string): string | undefined {
  const left = OLD_MARKS.filter(name => brainEntry(root, name) === join(root, 'ai', name));
  if (left.length === 0) return undefined;
  return `本项目的大脑文件还在旧目录 ai/（${left.join('、')}）→ 建议移到 .vqr/，旧目录仍可读取。`;
}
