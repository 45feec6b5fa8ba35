// Compares a project with how it was at the last look, and logs what has happened since.
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Warning } from '../../../../channels/cockpit';
import { changedAt, memoryFiles, planFile } from './day-files';
import type { ProjectGit } from './project-git';
import { logEvents, type SeenEvent } from './telemetry';

interface Snapshot {
  root: string;
  head?: string;
  subject: string;
  /** Changed code files to their times; a deleted one has none. */
  files: Map<string, number | undefined>;
  planAt?: number;
  memoryAt?: number;
}

/** Of the project that was looked at last. */
let before: Snapshot | undefined;

export async function look(root: string, day: string, { changes, lastCommit }: ProjectGit): Promise<Warning> {
  const paths = (changes ?? []).map(({ path }) => path).filter(isOwnCode);
  const now: Snapshot = {
    root,
    head: lastCommit?.hash,
    subject: lastCommit?.subject ?? '',
    files: await timesOf(root, paths),
    planAt: changedAt(planFile(root, day))?.getTime(),
    memoryAt: memoryFiles(root).map(changedAt)[0]?.getTime(),
  };
  if (before?.root === root) logEvents(root, eventsBetween(before, now));
  before = now;
  const skipWarn = paths.length > 0 && now.planAt === undefined;
  return { skipWarn, skipFiles: skipWarn ? paths.slice(0, 5) : [] };
}

const CODE = /\.(?:js|cjs|mjs|py|css|html)$/i;
/** Helpers, packages and what programs write, by the beginning of any name on the way. */
const NOT_OWN = /(?:^|[\\/])(?:_|node_modules|\.git|logs|dist|tests[\\/]screenshots|\.tmp)/i;

const isOwnCode = (path: string) => CODE.test(path) && !NOT_OWN.test(path);

const AT_A_TIME = 8;

async function timesOf(root: string, paths: string[]): Promise<Snapshot['files']> {
  const files: Snapshot['files'] = new Map(paths.map(path => [path, undefined]));
  const rest = paths.values();
  const examineNext = async () => {
    for (const path of rest) {
      const status = await stat(join(root, path)).catch(() => undefined);
      files.set(path, status?.mtimeMs);
    }
  };
  await Promise.all(Array.from({ length: AT_A_TIME }, examineNext));
  return files;
}

const MAX_SAVED = 6;

function eventsBetween(old: Snapshot, now: Snapshot): SeenEvent[] {
  const paths = [...now.files.keys()];
  const begun = paths.filter(path => !old.files.has(path));
  const saved = paths.filter(path => hasChanged(old.files.get(path), now.files.get(path)));
  const events: SeenEvent[] = [...begun, ...saved.slice(0, MAX_SAVED)].map(path => ({
    event: 'file_change',
    detail: `📝 ${path}`,
  }));
  if (hasChanged(old.head, now.head)) {
    events.push({ event: 'commit_pass', detail: `🔀 提交: ${now.subject.slice(0, 60)}` });
  }
  if (old.planAt === undefined && now.planAt !== undefined) {
    events.push({ event: 'voucher_ready', detail: '🚦 三问三答凭证已产出（门1通过）' });
  }
  if (hasChanged(old.memoryAt, now.memoryAt)) {
    events.push({ event: 'memory_update', detail: '🧠 记忆已更新' });
  }
  return events;
}

/** What is new or gone has not changed. */
const hasChanged = <Value>(old: Value | undefined, now: Value | undefined) =>
  old !== undefined && now !== undefined && old !== now;
