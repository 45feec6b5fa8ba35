// The heartbeat file by which other programs tell whether the desktop is running.
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { programDir } from '../../../program';
import { userBrainDir } from './user-brain';

export const INTERVAL_MS = 5000;

let timer: NodeJS.Timeout | undefined;
let file: string | undefined;

/** None when Electron can't name the user-data folder. */
export function aliveFile(): string | undefined {
  const folder = file ? undefined : userBrainDir();
  if (folder) file = join(folder, '.alive');
  return file;
}

const readVersion = () => attempt(() => readFileSync(join(programDir, 'VERSION'), 'utf8').trim(), '');

/** Writes the file once; a failure is left to the next beat. */
export function beat(): boolean {
  const path = aliveFile();
  if (!path) return false;
  try {
    mkdirSync(dirname(path), { recursive: true });
    // Always the same temporary name: a write every few seconds must not leave a trail after crashes.
    writeFileSync(
      `${path}.tmp`,
      JSON.stringify({ pid: process.pid, at: Date.now(), version: readVersion() }),
    );
    renameSync(`${path}.tmp`, path);
    return true;
  } catch {
    return false;
  }
}

export function start(): void {
  if (timer) return;
  beat();
  timer = setInterval(beat, INTERVAL_MS).unref();
}

export function stop(): void {
  clearInterval(timer);
  timer = undefined;
  const path = aliveFile();
  if (!path) return;
  try {
    rmSync(path, { force: true });
  } catch {
    // Readers then tell by the file's age.
  }
}
