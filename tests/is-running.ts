import { readdirSync, readFileSync } from 'node:fs';

/** A process that has ended may stay in the list until its parent has asked for its end. */
export function isRunning(pid: number): boolean {
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return false;
  }
}

/** The processes that carry this home folder in their environment. */
export function processesOf(home: string): { pid: number; command: string }[] {
  return readdirSync('/proc').flatMap(name => {
    try {
      const environment = readFileSync(`/proc/${name}/environ`, 'utf8').split('\0');
      if (!environment.includes(`HOME=${home}`)) return [];
      return [
        { pid: Number(name), command: readFileSync(`/proc/${name}/cmdline`, 'utf8').replaceAll('\0', ' ') },
      ];
    } catch {
      return [];
    }
  });
}
