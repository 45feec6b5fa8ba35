// The four layers of memory, two that follow the user and two that follow the project, and the observations that wait
// for the user's decision. An entry is a line that begins with a hyphen and a blank.
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../app/common/attempt';
import { readRecord, writeRecord } from '../../app/modules/main/files/json-file';
import { replaceFileSync } from '../../app/modules/main/files/replace-file';
import { memoryDir } from './brain-paths';

interface Folders {
  root: string;
  /** The user's brain folder, where there is one. */
  userRoot?: string | null;
}

const inUserMemory =
  (file: string) =>
  ({ userRoot }: Folders) =>
    userRoot ? join(userRoot, 'memory', file) : undefined;
const inProjectMemory =
  (file: string) =>
  ({ root }: Folders) =>
    join(memoryDir(root), file);

const LAYERS = {
  L1: { name: '个人偏好', fileIn: inUserMemory('L1-user.md') },
  L2: { name: '通用经验', fileIn: inUserMemory('L2-experience.md') },
  L3: { name: '项目记忆', fileIn: inProjectMemory('L3-project.md') },
  L4: { name: '项目铁律', fileIn: inProjectMemory('L4-rules.md') },
};
const PLACES = {
  ...LAYERS,
  review: {
    name: '观察池',
    fileIn: ({ userRoot }: Folders) => (userRoot ? join(userRoot, 'G-observations.md') : undefined),
  },
};
type Layer = keyof typeof LAYERS;
type Place = keyof typeof PLACES;

export interface MemoryEntry {
  /** Without the note that names the source. */
  text: string;
  source: string;
  /** Its place among the entries of its file. */
  i: number;
}

export interface MemoryList {
  ok: true;
  layers: Partial<Record<Layer, { name: string; file: string; entries: MemoryEntry[] }>>;
  review: MemoryEntry[];
}

export interface MemoryOperation {
  /** `keep` and `discard` are about an observation, the others about an entry of a layer. */
  type: 'change' | 'delete' | 'move' | 'keep' | 'discard';
  layer?: Layer;
  i: number;
  /** The entry as the page shows it: one that has changed since stays as it is. */
  text: string;
  newText?: string;
  /** A kept observation becomes the user's own experience where no layer is named. */
  to?: Layer;
}

export type MemoryResult = { ok: true } | { ok: false; error: string };

export function list(root: string, userRoot?: string | null): MemoryList {
  const folders = { root, userRoot };
  attempt(() => finishMove(folders));
  const layers: MemoryList['layers'] = {};
  for (const [key, { name, fileIn }] of Object.entries(LAYERS)) {
    const file = fileIn(folders);
    if (file) layers[key as Layer] = { name, file: basename(file), entries: readEntries(file).map(shown) };
  }
  return { ok: true, layers, review: readEntries(PLACES.review.fileIn(folders)).map(shown) };
}

export function ops(root: string, operation: MemoryOperation, userRoot?: string | null): MemoryResult {
  const { type, i, text, newText = '', to = type === 'keep' ? 'L2' : undefined } = operation;
  const folders = { root, userRoot };
  attempt(() => finishMove(folders));

  const from: Place | undefined = type === 'keep' || type === 'discard' ? 'review' : operation.layer;
  const file = from && PLACES[from]?.fileIn(folders);
  if (!file) return { ok: false, error: '没有这一层记忆' };
  const entry = readEntries(file)[i];
  if (!entry || entry.text !== text) return { ok: false, error: '这条记忆已经变了，请刷新后再试' };

  switch (type) {
    case 'delete':
    case 'discard':
      replaceLine(file, entry.at);
      return { ok: true };
    case 'change': {
      const changed = newText.replace(/\s*[\r\n]+\s*/g, ' ').trim();
      if (!changed) return { ok: false, error: '记忆内容不能为空' };
      replaceLine(file, entry.at, `- ${changed}${entry.note}`);
      return { ok: true };
    }
    case 'move':
    case 'keep':
      if (!to || !LAYERS[to]?.fileIn(folders)) return { ok: false, error: '没有要移到的那一层记忆' };
      if (to !== from) moveLine(folders, { root, from, to, line: entry.line });
      return { ok: true };
    default:
      return { ok: false, error: `未知的记忆操作：${type}` };
  }
}

interface EntryLine extends MemoryEntry {
  /** The number of its line in the file. */
  at: number;
  line: string;
  note: string;
}

/** Who or what an entry comes from, as the user or the agent's tools note it at its end. */
const NOTE = /（(?:来源:([^）]+)|(\d{4}-\d\d-\d\d，[^）]*))）$/;

const linesOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []);

/** Examples in comments are no entries. */
function readEntries(file: string | undefined): EntryLine[] {
  if (!file) return [];
  const lines = linesOf(file)
    .join('\n')
    .replace(/<!--[\s\S]*?-->/g, comment => comment.replace(/[^\n]/g, ''))
    .split('\n');
  return lines
    .flatMap((text, at) => (/^- +\S/.test(text) ? [{ line: text.trimEnd(), at }] : []))
    .map(({ line, at }, i) => {
      const [note = '', named, dated] = NOTE.exec(line) ?? [];
      const text = line.slice(2, line.length - note.length).trim();
      return { text, source: named ?? dated ?? '', i, at, line, note };
    });
}

const shown = ({ text, source, i }: EntryLine): MemoryEntry => ({ text, source, i });

/** Without a new line, the old one goes. The others stay byte for byte, whatever editor has written them. */
function replaceLine(file: string, at: number, ...line: string[]) {
  const lines = readFileSync(file, 'latin1').split('\n');
  lines.splice(at, 1, ...line.map(text => Buffer.from(text).toString('latin1')));
  replaceFileSync(file, Buffer.from(lines.join('\n'), 'latin1'));
}

interface Move {
  root: string;
  from: Place;
  to: Layer;
  line: string;
}

const pendingMove = ({ root, userRoot }: Folders) =>
  join(userRoot ? join(userRoot, 'memory') : memoryDir(root), '.move.json');

/** Two files change: what is to be done is written down first, so that a crash between them leaves no entry twice. */
function moveLine(folders: Folders, move: Move) {
  writeRecord(pendingMove(folders), move);
  finishMove(folders);
}

function finishMove(folders: Folders) {
  const pending = pendingMove(folders);
  const move = readRecord<Move>(pending);
  if (!move) return;
  // A file that came with a project speaks for that project only.
  const places = { ...folders, root: folders.userRoot ? move.root : folders.root };
  const source = PLACES[move.from].fileIn(places);
  const target = LAYERS[move.to].fileIn(places);
  const entry = readEntries(source).find(({ line }) => line === move.line);
  if (source && target && entry) {
    if (!readEntries(target).some(({ line }) => line === move.line)) addLine(target, move.line, move.to);
    replaceLine(source, entry.at);
  }
  rmSync(pending);
}

function addLine(file: string, line: string, layer: Layer) {
  const stored = existsSync(file) ? readFileSync(file) : Buffer.alloc(0);
  const heading = stored.length === 0 ? `# ${LAYERS[layer].name}\n\n` : '';
  const gap = heading || stored.toString('latin1').endsWith('\n') ? '' : '\n';
  mkdirSync(dirname(file), { recursive: true });
  replaceFileSync(file, Buffer.concat([stored, Buffer.from(`${heading}${gap}${line}\n`)]));
}
