// Watches the open project for changes to its code that no lock covers. They are noted for the cockpit; none is held up
// or undone.
import { existsSync, type FSWatcher, statSync, watch } from 'node:fs';
import { join } from 'node:path';
import type * as brainLock from '../../../../ai/tools/brain-lock';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { ownKitTool } from './kit';

export const WATCH_EXT = ['.js', '.cjs', '.mjs', '.ts', '.tsx', '.jsx', '.vue', '.py', '.css', '.html'];
export const SKIP_DIRS = ['.git', 'node_modules', 'dist', 'build', 'deploy', '.vqr'];
export const LOCK_FRESH_MS = 600_000;

/** The events of one write come close together. */
const CONFIRM_MS = 60;
const START_TOLERANCE_MS = 500;

let root: string | undefined;
let watcher: FSWatcher | undefined;
let startedAt = 0;
/** By relative path, as which a file was recorded last. */
const fingerprints = new Map<string, string>();
const pending = new Map<string, NodeJS.Timeout>();
const confirmed = new Set<string>();

/** The watch begins anew; on the same project the watcher stays, since making one can take long. */
export function start(rootPath: string): { ok: true } | { ok: false; reason: string } {
  const exists = Boolean(rootPath) && existsSync(rootPath);
  if (exists && rootPath === root) forgetChanges();
  else stop();
  if (!exists) return { ok: false, reason: 'bad-root' };
  root = rootPath;
  startedAt = Date.now();
  try {
    watcher ??= watchFolder(rootPath);
    return { ok: true };
  } catch (error) {
    return { ok: false, reason: messageOf(error) };
  }
}

export function stop(): void {
  attempt(() => watcher?.close());
  watcher = undefined;
  root = undefined;
  startedAt = 0;
  forgetChanges();
}

function forgetChanges(): void {
  for (const timer of pending.values()) clearTimeout(timer);
  for (const changes of [fingerprints, pending, confirmed]) changes.clear();
}

function watchFolder(folder: string): FSWatcher {
  const top = `${slashed(folder)}/`;
  const created = watch(folder, { recursive: true }, (_event, name) => {
    if (name) _onChange(slashed(name).replace(top, ''));
  });
  // A broken one reports nothing more: the next start makes another.
  created.on('error', () => {
    attempt(() => created.close());
    if (watcher === created) watcher = undefined;
  });
  return created;
}

const slashed = (path: string) => path.replaceAll('\\', '/');

/** Files for a moment, by the names that people and programs give them. */
const TEMPORARY = /^(?:_|(?:tmp|temp|test|bak|old|copy)[\w.-]*\.(?:js|cjs|mjs|ts|py|sh|txt|json)$)/i;
const TEST_HELPER = /(?:^|\/)tests?\/_/;

export function isWatched(rel: string): boolean {
  const path = slashed(rel);
  const segments = path.split('/');
  if (segments.some(segment => SKIP_DIRS.includes(segment)) || TEST_HELPER.test(path)) return false;
  return (
    !TEMPORARY.test(segments.at(-1)!) && WATCH_EXT.includes(/\.[^.]*$/.exec(path)?.[0].toLowerCase() ?? '')
  );
}

export function _onChange(rel: string): void {
  if (!root || !isWatched(rel) || !newFingerprint(root, rel)) return;
  clearTimeout(pending.get(rel));
  pending.set(rel, setTimeout(confirm, CONFIRM_MS, rel));
}

/** None when the file is gone, was not written since the start, or is as it was recorded. */
function newFingerprint(folder: string, rel: string): string | undefined {
  const status = attempt(() => statSync(join(folder, rel)));
  if (!status || status.mtimeMs <= startedAt + START_TOLERANCE_MS) return undefined;
  const fingerprint = `${status.size}:${status.mtimeMs}`;
  return fingerprint === fingerprints.get(rel) ? undefined : fingerprint;
}

function confirm(rel: string): void {
  pending.delete(rel);
  if (confirmed.size === 0) setImmediate(recordNext);
  confirmed.add(rel);
}

/** One at a turn: another branch brings thousands of changes at once. */
function recordNext(): void {
  const [rel] = confirmed;
  if (!root || rel === undefined) return;
  recordUnlessCovered(root, rel);
  confirmed.delete(rel);
  if (confirmed.size > 0) setImmediate(recordNext);
}

function recordUnlessCovered(folder: string, rel: string): void {
  try {
    const fingerprint = newFingerprint(folder, rel);
    const records = ownKitTool('brain-unauthorized');
    if (!fingerprint || !records || lockHolders(folder, rel).locked || everDeclared(folder, rel)) return;
    fingerprints.set(rel, fingerprint);
    records.record(folder, { file: rel, reason: 'no-lock', holders: [] });
  } catch {
    // The next write of the file is looked at again.
  }
}

const findLocks = (): Partial<typeof brainLock> | undefined => ownKitTool('brain-lock');

const lists = ({ files }: Partial<brainLock.LockEntry>, rel: string) =>
  (files ?? []).some(file => slashed(file) === rel);

const isFresh = ({ heartbeat_at, opened_at }: brainLock.LockEntry) =>
  Date.now() - Date.parse(heartbeat_at || opened_at) <= LOCK_FRESH_MS;

/** Who works on the file right now. Without an answer it counts as nobody's. */
export function lockHolders(folder: string, rel: string): { locked: boolean; holders: string[] } {
  const locks = attempt(() => findLocks()?.status?.(folder).locks) ?? [];
  const holders = locks
    .filter(entry => lists(entry, rel) && isFresh(entry))
    .map(({ session, task_id }) => session?.name || task_id);
  return { locked: holders.length > 0, holders };
}

/** Whether any lock has ever named the file, however old. Asking changes no lock. */
export function everDeclared(folder: string, rel: string): boolean {
  const locks = findLocks();
  const isListed = attempt(() => locks?.peek?.(folder).locks.some(entry => lists(entry, rel)));
  return isListed || attempt(() => locks?.everDeclaredInHistory?.(folder, rel)) || false;
}
