// Ends a child process together with everything that it started.
import { type ChildProcess, spawnSync } from 'node:child_process';

export const hasExited = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null;

/**
 * Waits until the tree kill has been issued. A child that has ended is left alone: the system may have given its
 * id to another program. Answers whether something was killed.
 */
export function killTree(child: ChildProcess): boolean {
  if (child.pid === undefined || hasExited(child)) return false;
  const { status } = spawnSync('taskkill', ['/pid', String(child.pid), '/t', '/f'], {
    stdio: 'ignore',
    windowsHide: true,
  });
  return status === 0 || child.kill('SIGKILL');
}
