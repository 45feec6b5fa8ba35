// Who works on which files of a project: a conversation claims them, and others are told before they change one.
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../app/common/attempt';
import { isRecord } from '../../app/common/is-record';
import { readSoundRecord, writeRecord } from '../../app/modules/main/files/json-file';
import { brainEntry } from './brain-paths';
import { appendRecords, readRecords } from './json-lines';

export interface LockEntry {
  /** The conversation that holds it. */
  task_id: string;
  /** Relative to the project. */
  files: string[];
  /** What the holder does, for display. */
  task: string;
  session: { tool?: string; name?: string; step?: string; progress?: string };
  opened_at: string;
  heartbeat_at: string;
  /** The holder waits for the user: others may go ahead. */
  soft?: boolean;
  soft_reason?: string;
  soft_at?: string;
}

/** Long enough for the work between two stations, short enough after a crash. */
export const EXPIRY_MS = 2 * 60 * 60_000;

/** All conversations of a day write into the same change log. */
const SHARED_FILE = /(^|\/)变更日志-\d{4}-\d\d-\d\d\.md$/;

const lockFile = (root: string) => brainEntry(root, 'locks.json');

/** Every stored entry, expired ones included. A damaged file holds none. */
export function readLocks(root: string): LockEntry[] {
  const stored = readSoundRecord<{ locks?: LockEntry[] }>(lockFile(root));
  return Array.isArray(stored?.locks) ? stored.locks.filter(isRecord) : [];
}

export const writeLocks = (root: string, locks: LockEntry[]) => writeRecord(lockFile(root), { locks });

const slashed = (file: string) => String(file).replaceAll('\\', '/');
const isExclusive = (file: string) => !SHARED_FILE.test(slashed(file));

/** An agent may declare a whole path, and Windows takes names in other capitals for the same file. */
const sameFileKey = (root: string) => (file: string) => resolve(root, slashed(file)).toLowerCase();

const isExpired = ({ heartbeat_at, opened_at }: LockEntry) =>
  !(Date.now() - Date.parse(heartbeat_at || opened_at) <= EXPIRY_MS);

/** A task that has passed its last station changes nothing any more. */
function isFinished({ session }: LockEntry): boolean {
  const [done, total] = (session?.progress ?? '').split('/');
  return Boolean(total) && done === total;
}

const refusesOthers = (entry: LockEntry) => !entry.soft && !isExpired(entry) && !isFinished(entry);

export type Declaration = Pick<LockEntry, 'task_id' | 'files' | 'task' | 'session'>;

export interface ClaimAnswer {
  ok: boolean;
  /** Why not, for the user. */
  human?: string;
  error?: string;
}

/**
 * A claim of the same task replaces what it declared before; a soft mark stays until it is cleared. A file that another
 * task holds stays with that one alone, and the answer says so.
 */
export function claim(root: string, declaration: Declaration): ClaimAnswer {
  const { task_id, files, task, session } = declaration;
  const locks = readLocks(root);
  const conflicts = findConflicts(root, locks, declaration);
  const taken = new Set(conflicts.flatMap(conflict => conflict.taken).map(sameFileKey(root)));
  const now = new Date().toISOString();
  const own = locks.find(entry => entry.task_id === task_id);
  const free = files.filter(file => !taken.has(sameFileKey(root)(file)));
  const entry = { opened_at: now, ...own, task_id, files: free, task, session, heartbeat_at: now };
  writeLocks(root, [...locks.filter(other => other !== own && !isExpired(other)), entry]);
  // The claim holds without it.
  attempt(() => remember(root, declaration));
  if (conflicts.length === 0) return { ok: true };
  const human = conflicts.map(({ holder, taken }) => `「${holder}」正在改 ${taken.map(slashed).join('、')}`);
  return { ok: false, error: 'conflict', human: human.join('；') };
}

/** The files are spelled as their holder declared them. */
function findConflicts(root: string, locks: LockEntry[], { task_id, files }: Declaration) {
  const wanted = new Set(files.filter(isExclusive).map(sameFileKey(root)));
  return locks
    .filter(entry => entry.task_id !== task_id && refusesOthers(entry))
    .map(entry => ({
      holder: entry.session?.name || entry.task_id,
      taken: (entry.files ?? []).filter(file => wanted.has(sameFileKey(root)(file))),
    }))
    .filter(({ taken }) => taken.length > 0);
}

/** Those of the files that other tasks still work on, and this one hasn't claimed. */
export function filesOfOthers(
  root: string,
  {
    task_id,
    files,
    isAtWork,
  }: Pick<Declaration, 'task_id' | 'files'> & { isAtWork(task_id: string): boolean },
): string[] {
  const locks = readLocks(root);
  const claimedIn = (entries: LockEntry[]) =>
    new Set(entries.flatMap(entry => entry.files ?? []).map(sameFileKey(root)));
  const own = claimedIn(locks.filter(entry => entry.task_id === task_id));
  const others = claimedIn(
    locks.filter(
      entry =>
        entry.task_id !== task_id && !isExpired(entry) && !isFinished(entry) && isAtWork(entry.task_id),
    ),
  );
  const isOthers = (key: string) => others.has(key) && !own.has(key);
  return files.filter(file => isExclusive(file) && isOthers(sameFileKey(root)(file)));
}

export function heartbeat(root: string, { task_id }: { task_id: string }): { ok: boolean; error?: string } {
  const locks = readLocks(root);
  const own = locks.find(entry => entry.task_id === task_id);
  if (!own) return { ok: false, error: '没有这把锁' };
  own.heartbeat_at = new Date().toISOString();
  writeLocks(root, locks);
  return { ok: true };
}

/** Whether the declared files are committed isn't asked: only forced releases are offered. */
export function release(
  root: string,
  { task_id }: { task_id: string; force: true },
): { ok: boolean; error?: string } {
  const locks = readLocks(root);
  const others = locks.filter(entry => entry.task_id !== task_id);
  if (others.length < locks.length) writeLocks(root, others);
  return { ok: true };
}

export const peek = (root: string) => ({ locks: readLocks(root) });

/** The entries that still count. */
export const status = (root: string) => ({ locks: readLocks(root).filter(entry => !isExpired(entry)) });

const historyFile = (root: string) => join(dirname(lockFile(root)), 'locks-history.jsonl');

const declaredBefore = (root: string): Set<string> =>
  new Set(
    readRecords(historyFile(root)).flatMap(({ files }) =>
      Array.isArray(files) ? files.map(sameFileKey(root)) : [],
    ),
  );

/** Every path once: a line for each declaration that names new ones. */
function remember(root: string, { task_id, files }: Declaration): void {
  const known = declaredBefore(root);
  const fresh = files.map(slashed).filter(file => !known.has(sameFileKey(root)(file)));
  if (fresh.length === 0) return;
  appendRecords(historyFile(root), { at: new Date().toISOString(), task_id, files: fresh });
}

/** Whether any task ever declared the file, also one whose lock is gone. */
export const everDeclaredInHistory = (root: string, file: string) =>
  declaredBefore(root).has(sameFileKey(root)(file));
