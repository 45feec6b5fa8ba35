// Ends child processes together with everything that they started.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';

export const hasExited = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null;

/** A child that has ended is left alone: the system may have given its id to another program. */
const isRunning = (child: ChildProcess) => child.pid !== undefined && !hasExited(child);

const killCommand = (children: ChildProcess[]) =>
  ['taskkill', [...children.flatMap(({ pid }) => ['/pid', String(pid)]), '/t', '/f']] as const;
const QUIETLY = { stdio: 'ignore', windowsHide: true, timeout: 10_000 } as const;

/** Children whose turn to be killed has not come yet, or who are being killed. */
const doomed = new Set<ChildProcess>();
/** Each kill looks through all processes of the machine, so they wait for each other. */
let lastKill: Promise<unknown> = Promise.resolve();

/** Completes when the child's tree has been killed. Answers whether something was; never fails. */
export function killTree(child: ChildProcess): Promise<boolean> {
  if (!isRunning(child)) return Promise.resolve(false);
  doomed.add(child);
  const kill = lastKill.then(() => killNext(child)).finally(() => doomed.delete(child));
  lastKill = kill;
  return kill;
}

async function killNext(child: ChildProcess): Promise<boolean> {
  if (!isRunning(child)) return false;
  return (await killWithTree(child).catch(() => false)) || child.kill('SIGKILL');
}

async function killWithTree(child: ChildProcess): Promise<boolean> {
  const [status] = await once(spawn(...killCommand([child]), QUIETLY), 'exit');
  return status === 0;
}

/** For the end of the program: returns when these children and all others that were to be killed are dead. */
export function killTreesAtOnce(children: ChildProcess[]): void {
  const running = [...new Set([...doomed, ...children])].filter(isRunning);
  if (running.length === 0) return;
  spawnSync(...killCommand(running), QUIETLY);
  for (const child of running) child.kill('SIGKILL');
}
