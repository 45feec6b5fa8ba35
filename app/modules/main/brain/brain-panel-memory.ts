// Reads the memory of the user and of the project for the cockpit, entry by entry.
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { MemoryRecord } from '../../../channels/cockpit';
import { attempt } from '../../../common/attempt';
import { knownPaths, ownKitTool } from './kit';
import { userBrainDir } from './user-brain';

export function memoryEntriesV2(root: string, userRoot = userBrainDir()): MemoryRecord[] {
  const { layers = {} } = ownKitTool('brain-memory')?.list(root, userRoot) ?? {};
  const entries = Object.entries(layers).flatMap(([key, { name, file, entries }]) =>
    entries.map(entry => ({ key, layer: name, file, entry })),
  );
  if (entries.length === 0) return entriesOfOldMemory(root);
  return entries.map(({ key, layer, file, entry }, place) => ({
    layer,
    file,
    ...splitSource(entry),
    idx: entry.i ?? place,
    key,
  }));
}

const SOURCE = /（来源:([^）]+)）\s*$/;

function splitSource({ text, source }: { text: string; source?: string }) {
  const note = SOURCE.exec(text);
  return note ? { text: text.slice(0, note.index).trim(), source: note[1]! } : { text, source: source ?? '' };
}

/** Projects from before the layers keep their memory in one file; the fuller one counts. */
function entriesOfOldMemory(root: string): MemoryRecord[] {
  const [file, other] = [knownPaths().memoryMdFile(root), join(root, 'VQR-AGENT-MEMORY.md')];
  const fuller = countEntries(other) > countEntries(file) ? other : file;
  return entryLines(fuller).map(line => ({
    layer: '记忆',
    file: basename(fuller),
    text: line.slice(2).trim(),
    source: '',
  }));
}

const SHORTEST_ENTRY = '- 三个字'.length;

const entryLines = (file: string): string[] =>
  attempt(() => readFileSync(file, 'utf8'), '')
    .split('\n')
    .map(line => line.trim())
    .filter(line => line.startsWith('- ') && line.length >= SHORTEST_ENTRY);

export const countEntries = (file: string): number => entryLines(file).length;

const SHOWN_LENGTH = 78;

/** The same entries, short enough for a list. */
export const memoryEntries = (entries: MemoryRecord[]): string[] =>
  entries.map(({ layer, text }) => {
    const shown = text.length > SHOWN_LENGTH ? `${text.slice(0, SHOWN_LENGTH)}…` : text;
    return `[${layer}]${shown}`;
  });
