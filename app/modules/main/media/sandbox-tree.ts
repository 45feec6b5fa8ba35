// What a conversation's folder holds, as a text for the model and as a list. There may be very many files, so this
// runs on a thread.
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { type Entry, entriesOfSync } from '../files/folder-entries';

export interface SandboxFile {
  /** From the conversation's folder, with slashes; that of a folder ends with one. */
  rel: string;
  size: number;
  isDir: boolean;
}

export type SandboxTree =
  | { notFound: true; text: string }
  /** The files' ways, thousands in one text with zero bytes between them: the main thread takes long lists slowly. */
  | { notFound: false; text: string; isEmpty: boolean; ways: string[]; sizes: Float64Array };

const WAYS_IN_ONE = 5000;

/** Folders are opened down to this level below the first. */
const MAX_DEPTH = 4;
/** Named, but not opened: no product lies in them, and thousands of their files would hide the products. */
const UNOPENED = ['.git', 'node_modules', '.venv', 'venv', '__pycache__'];
const NAMES_SHOWN = 20;

/** Older versions put what they made into these. */
const AGREED_FOLDERS = ['聊天产物/', '视频成片/', '拖入文件/'];

export function listSandbox(root: string, subdir = '', absolute = false): SandboxTree {
  if (!root || !existsSync(root)) return { notFound: true, text: noSandbox(root) };
  // Nothing in it can lead out of the conversation's folder.
  const way = subdir
    .trim()
    .split(/[\\/]+/)
    .filter(name => !['', '.', '..'].includes(name));
  if (!existsSync(join(root, ...way))) return { notFound: true, text: noSubfolder(root, way) };

  const entries = _collect(root, way.map(name => `${name}/`).join(''));
  const files = entries.filter(entry => !entry.isDir);
  return {
    notFound: false,
    text: textOf(root, entries, absolute),
    isEmpty: entries.length === 0,
    ways: Array.from({ length: Math.ceil(files.length / WAYS_IN_ONE) }, (_, piece) => {
      const start = piece * WAYS_IN_ONE;
      return files
        .slice(start, start + WAYS_IN_ONE)
        .map(file => file.rel)
        .join('\0');
    }),
    sizes: Float64Array.from(files, file => file.size),
  };
}

const inOrder = new Intl.Collator().compare;

/** Folders first, each followed by what is in it. Links aren't followed. */
export function _collect(root: string, way: string, depth = 0): SandboxFile[] {
  if (depth > MAX_DEPTH) return [];
  const found: Entry[] = attempt(() => entriesOfSync(join(root, way)), []);
  const sorted = found.sort(
    (one, other) => Number(other.isDirectory()) - Number(one.isDirectory()) || inOrder(one.name, other.name),
  );
  return sorted.flatMap(entry => {
    const rel = way + entry.name;
    if (!entry.isDirectory()) {
      const size = attempt(() => statSync(join(root, rel)).size, 0);
      return { rel, size, isDir: false };
    }
    const inside = UNOPENED.includes(entry.name) ? [] : _collect(root, `${rel}/`, depth + 1);
    return [{ rel: `${rel}/`, size: 0, isDir: true }, ...inside];
  });
}

const UNITS = [
  { unit: 'B', bytes: 1, digits: 0 },
  { unit: 'KB', bytes: 1024, digits: 1 },
  { unit: 'MB', bytes: 1024 ** 2, digits: 1 },
  { unit: 'GB', bytes: 1024 ** 3, digits: 2 },
];

export function _fmtSize(size: number): string {
  const { unit, bytes, digits } = UNITS.findLast(({ bytes }) => size >= bytes) ?? UNITS[0]!;
  return (size / bytes).toFixed(digits) + unit;
}

function textOf(root: string, entries: SandboxFile[], absolute: boolean): string {
  const indent = (rel: string) => ' '.repeat(rel.split('/').length - 1);
  const folders = entries.filter(entry => entry.isDir).map(entry => entry.rel);
  const agreed = AGREED_FOLDERS.filter(name => folders.includes(name));
  return [
    `沙盒工作目录: ${root}`,
    ...folders.map(rel => `${indent(rel)}📁 ${absolute ? join(root, rel) : rel}`),
    ...entries
      .filter(entry => !entry.isDir)
      .map(({ rel, size }) => `${indent(rel)}📄 ${absolute ? join(root, rel) : rel}  (${_fmtSize(size)})`),
    ...(agreed.length ? [`约定子目录: ${agreed.join(' / ')}`] : []),
    ...(entries.length
      ? []
      : ['（目录**存在但里面是空的**——这说明**还没有产物**，不是工具出错；先跑生成操作再来看）']),
  ].join('\n');
}

const noSandbox = (root: string) =>
  [
    `⚠️ 沙盒工作目录**还不存在**（root=${root || '空'}）。`,
    '这说明**当前对话还没有产生任何产物**（不是工具出错）。',
    '👉 先跑一个会产出文件的操作（生图/生视频/录音/写文件），再回来 ls。',
  ].join('\n');

const noSubfolder = (root: string, way: string[]) =>
  [
    `⚠️ 子目录**不存在**：${way.join('/')}`,
    '（沙盒根目录本身是存在的，只是这个子路径没有。）',
    `👉 沙盒根目录下真实有这些：${readdirSync(root).slice(0, NAMES_SHOWN).join(' / ') || '（根目录是空的）'}`,
    '👉 产物是**平铺在沙盒根目录**的（没有"聊天产物"这类子文件夹）——去掉 subdir 再 ls 一次即可。',
  ].join('\n');
