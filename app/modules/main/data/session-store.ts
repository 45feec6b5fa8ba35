// The conversations that are kept on this machine. Each has a log to which lines are only ever added; everything else
// can be read from the logs again, so that a killed program loses nothing that was confirmed.
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, open, readdir, rm, stat, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import type { SessionEntry, SessionMeta } from '../../../channels/agents';
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { takeTurn } from '../../../common/take-turn';
import { readRecord } from '../files/json-file';
import { lineReader } from '../files/line-reader';
import { renameWhenFree } from '../files/rename';
import { onFailedFlush, replaceFile } from '../files/replace-file';
import { idOf } from './record-id';

/** A change of the meta data, or something that happened. */
type Line = { at: string } & ({ meta: SessionMeta } | { event: unknown });

const LOG_ENDING = '.jsonl';

const inStore = (...names: string[]) => join(app.getPath('userData'), 'sessions', ...names);
const logOf = (id: string) => inStore(id + LOG_ENDING);
const trash = () => inStore('trash');

/** One operation at a time: an index that is being written must not miss what is added meanwhile. */
const inTurn =
  <Given extends unknown[], Result>(work: (...given: Given) => Promise<Result>) =>
  (...given: Given) =>
    takeTurn('sessions', () => work(...given));

const newestFirst = (one: SessionEntry, other: SessionEntry) =>
  Number(one.updated_at < other.updated_at) - Number(one.updated_at > other.updated_at);

export const listSessions = inTurn(async () => [...(await readIndex()).values()].sort(newestFirst));

/** A conversation that is there stays as it is. */
export const createSession = inTurn(async (givenId: unknown, meta: unknown) => {
  const id = idOf(givenId);
  const existing = await entryOf(id);
  if (existing.created_at) return existing;
  return addLines(id, [{ at: now(), meta: isRecord(meta) ? meta : {} }], existing);
});

/** Answers how many events were added. */
export const appendEvents = inTurn(async (givenId: unknown, events: unknown) => {
  const id = existingId(givenId);
  if (!Array.isArray(events)) throw new Error('events 必须是列表');
  const at = now();
  await append(
    id,
    events.map(event => ({ at, event: event ?? null })),
  );
  return events.length;
});

export const loadSession = inTurn(async (givenId: unknown) => {
  const id = existingId(givenId);
  const events: unknown[] = [];
  const { meta } = await readLog(newEntry(id), event => events.push(event));
  return { meta, events };
});

export const patchSession = inTurn(async (givenId: unknown, patch: unknown) => {
  const id = existingId(givenId);
  if (!isRecord(patch)) throw new Error('patch 必须是对象');
  return addLines(id, [{ at: now(), meta: patch }]);
});

/** One that isn't there is gone already. */
export const deleteSession = inTurn(async (givenId: unknown) => {
  const id = idOf(givenId);
  // Left in the index, it would be taken for the next conversation of this id.
  const index = await storedIndex();
  if (index.delete(id)) await writeIndex(index);
  await mkdir(trash(), { recursive: true });
  // The same id may be used and deleted again.
  const place = join(trash(), `${id}.${Date.now()}${LOG_ENDING}`);
  if (existsSync(logOf(id))) await renameWhenFree(logOf(id), place);
  // What the server kept of it must not bring it back. On a full disk, conversations can still be deleted.
  await noteMigrated(id).catch(() => {});
  return { id };
});

export const purgeTrash = inTurn(async () => {
  const { length: count } = await sizesIn(trash());
  await rm(trash(), { recursive: true, force: true });
  return { count };
});

export const sessionUsage = inTurn(async () => {
  const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0);
  const sizes = await sizesIn(inStore());
  return { count: sizes.length, bytes: sum(sizes), trashBytes: sum(await sizesIn(trash())) };
});

export const rebuildIndex = inTurn(async () => {
  await removeIndex();
  return { count: (await readIndex()).size };
});

/** Takes over what the server kept of a conversation, once, and only where nothing has happened here. */
export const migrateSession = inTurn(async (givenId: unknown, detail: unknown) => {
  const id = idOf(givenId);
  const { done } = await readProgress();
  const isWanted = !done.includes(id) && (await entryOf(id)).events === 0;
  if (isWanted) await append(id, [{ at: now(), event: detail ?? null }]);
  await noteMigrated(id);
  return { id, migrated: isWanted };
});

export const migrateProgress = inTurn(readProgress);

const now = () => new Date().toISOString();

function existingId(value: unknown): string {
  const id = idOf(value);
  if (!existsSync(logOf(id))) throw new Error(`对话不存在: ${id}`);
  return id;
}

const logsIn = async (folder: string) =>
  (await readdir(folder).catch(() => [])).filter(name => name.endsWith(LOG_ENDING));

const sizesIn = async (folder: string) =>
  Promise.all((await logsIn(folder)).map(async name => (await stat(join(folder, name))).size));

/** A damaged file counts as empty. */
const membersOf = (file: string) => new Map(Object.entries(attempt(() => readRecord(file)) ?? {}));

const progressFile = () => inStore('migrated.json');

async function readProgress(): Promise<{ done: string[] }> {
  const done = membersOf(progressFile()).get('done');
  return { done: Array.isArray(done) ? done : [] };
}

async function noteMigrated(id: string): Promise<void> {
  const { done } = await readProgress();
  if (!done.includes(id)) await replaceFile(progressFile(), JSON.stringify({ done: [...done, id] }));
}

const indexFile = () => inStore('index.json');

/** As the file was when it was last read or written: to read thousands of entries holds the program up. */
let stored = { version: '', index: new Map<string, unknown>() };

const indexVersion = () =>
  stat(indexFile()).then(
    ({ ino, size, mtimeMs }) => [ino, size, mtimeMs].join(),
    () => '',
  );

async function storedIndex(): Promise<Map<string, unknown>> {
  const version = await indexVersion();
  if (!version || version !== stored.version) stored = { version, index: membersOf(indexFile()) };
  return stored.index;
}

/** Where it can't be written, the logs are read each time: on a full disk, conversations can still be deleted. */
async function writeIndex(index: Map<string, unknown>): Promise<void> {
  try {
    await replaceFile(indexFile(), JSON.stringify(Object.fromEntries(index)));
    stored = { version: await indexVersion(), index };
  } catch {
    await removeIndex();
  }
}

const removeIndex = () => rm(indexFile(), { recursive: true, force: true });

const AT_A_TIME = 64;

/** What is in the logs, as far as possible without reading them: the index knows how long they were. */
async function readIndex(): Promise<Map<string, SessionEntry>> {
  const before = await storedIndex();
  const index = new Map<string, SessionEntry>();
  const ids = (await logsIn(inStore())).map(name => name.slice(0, -LOG_ENDING.length));
  // A log that can't be read just now costs no other its place in the list, nor itself.
  const find = (id: string) =>
    entryOf(id, before).catch(() => (before.get(id) ?? newEntry(id)) as SessionEntry);
  for (let next = 0; next < ids.length; next += AT_A_TIME) {
    const entries = await Promise.all(ids.slice(next, next + AT_A_TIME).map(find));
    for (const entry of entries) if (entry.created_at) index.set(entry.id, entry);
  }
  const isKnown = (entry: SessionEntry) => before.get(entry.id) === entry;
  if (index.size !== before.size || ![...index.values()].every(isKnown)) await writeIndex(index);
  return index;
}

const newEntry = (id: string): SessionEntry => ({
  id,
  meta: {},
  created_at: '',
  updated_at: '',
  events: 0,
  bytes: 0,
});

/** Without a time of creation there is no such conversation, or a killed program has only begun it. */
async function entryOf(id: string, index?: Map<string, unknown>): Promise<SessionEntry> {
  const listed = (index ?? (await storedIndex())).get(id);
  const { size } = await stat(logOf(id)).catch(() => ({ size: 0 }));
  const known = isRecord(listed) ? (listed as unknown as SessionEntry) : newEntry(id);
  if (known.bytes === size) return known;
  return readLog(known.bytes < size ? known : newEntry(id));
}

/** The entry with what the log holds beyond it. A line that was cut off by the end of the program is passed over. */
async function readLog(known: SessionEntry, onEvent?: (event: unknown) => void): Promise<SessionEntry> {
  const entry = { ...known };
  const takeLine = (text: string) => {
    const line = attempt<unknown>(() => JSON.parse(text));
    if (!isRecord(line) || typeof line['at'] !== 'string') return;
    entry.created_at ||= line['at'];
    entry.updated_at = line['at'];
    if (isRecord(line['meta'])) entry.meta = { ...entry.meta, ...line['meta'] };
    if (!('event' in line)) return;
    entry.events++;
    onEvent?.(line['event']);
  };
  const read = lineReader(takeLine);
  for await (const piece of createReadStream(logOf(known.id), { start: known.bytes })) {
    entry.bytes += piece.length;
    read(piece);
  }
  read(Buffer.from('\n'));
  return entry;
}

async function addLines(id: string, lines: Line[], known?: SessionEntry): Promise<SessionEntry> {
  const entry = known ?? (await entryOf(id));
  await append(id, lines);
  return readLog(entry);
}

/** All of the lines or none: who is told of a failure will try again. */
async function append(id: string, lines: Line[]): Promise<void> {
  const text = lines.map(line => `${JSON.stringify(line)}\n`).join('');
  await mkdir(inStore(), { recursive: true });
  const file = await open(logOf(id), 'a+');
  try {
    const { size } = await file.stat();
    const last = Buffer.from('\n');
    if (size > 0) await file.read(last, 0, 1, size - 1);
    const isTorn = last.toString() !== '\n';
    try {
      await file.appendFile(isTorn ? `\n${text}` : text);
      await file.datasync().catch(onFailedFlush);
    } catch (error) {
      await truncate(logOf(id), size);
      throw error;
    }
  } finally {
    await file.close();
  }
}
