import { readFileSync } from 'node:fs';

/** A process that has ended may stay in the list until its parent has asked for its end. */
export function isRunning(pid: number): boolean {
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return false;
  }
}
