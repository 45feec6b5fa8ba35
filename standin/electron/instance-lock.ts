// One running program for each user-data folder. A second one tells the first of its start through a file there.
import type { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, readlinkSync, rmSync, symlinkSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { lastDuties } from './ending';
import { preventable } from './events';

const NOTICE = /^second-start-\d+\.json$/;

/** Tells a process from a later one with the same id, where the system says when it was started. */
function identify(pid: number): string {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return `${pid} ${stat.slice(stat.lastIndexOf(')')).split(' ')[20]}`;
  } catch {
    return `${pid}`;
  }
}

function isRunning(holder: string): boolean {
  const pid = Number.parseInt(holder, 10);
  try {
    process.kill(pid, 0);
    return identify(pid) === holder;
  } catch {
    return false;
  }
}

/** A link to a name that says who holds it: made at once or not at all, and on a full disk, too. */
function writeLock(lock: string): boolean {
  try {
    symlinkSync(identify(process.pid), lock);
    return true;
  } catch {
    return false;
  }
}

function listenForSecondStarts(folder: string, app: EventEmitter): void {
  const watcher = watch(folder, (_change, file) => {
    if (!file || !NOTICE.test(file)) return;
    try {
      const { argv, cwd } = JSON.parse(readFileSync(join(folder, file), 'utf8'));
      rmSync(join(folder, file));
      app.emit('second-instance', preventable(), argv, cwd, null);
    } catch {
      // Not written to its end yet (the next change reports it), or taken already.
    }
  });
  watcher.unref();
}

/** False when another process holds the lock: it has then been told of this start. */
function claim(folder: string): boolean {
  const lock = join(folder, 'lock');
  mkdirSync(folder, { recursive: true });
  if (writeLock(lock)) return true;
  if (isRunning(readlinkSync(lock))) {
    const notice = JSON.stringify({ argv: process.argv, cwd: process.cwd() });
    writeFileSync(join(folder, `second-start-${process.pid}.json`), notice);
    return false;
  }
  rmSync(lock, { force: true });
  return writeLock(lock);
}

export function takeInstanceLock(userData: string, app: EventEmitter): boolean {
  const folder = join(userData, 'instance');
  try {
    if (!claim(folder)) return false;
  } catch {
    // As with the real Electron, there is no lock in a folder that can't be written.
    return false;
  }
  listenForSecondStarts(folder, app);
  lastDuties.push(() => rmSync(folder, { recursive: true, force: true }));
  return true;
}
