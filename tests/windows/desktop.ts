// The desktop of the tests' Windows: real windows, and the program laid out with its helpers like an installed one.
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, rmdirSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setImmediate, setTimeout as sleep } from 'node:timers/promises';
import { vi } from 'vitest';
import { attempt } from '../../app/common/attempt';
import type * as UiaWatch from '../../app/modules/main/gui/uia-watch';
import { realPowerShell } from '../real-powershell';

const program = join(import.meta.dirname, '..', '..', 'node_modules', '.cache', 'windows', 'program');

/** False where no screen or no compiler could be had. */
export const hasDesktop = existsSync(join(program, 'native_bin', 'replay.exe'));

/** What wine has by this name runs nothing. Without the real one, a small program runs only what the scripts call. */
const powershell = realPowerShell ?? join(program, 'native_bin');
process.env['PATH'] = powershell + delimiter + process.env['PATH'];

/** A module of the installed program, by its path in the program folder. */
export const load = <Module>(path: string) => require(join(program, 'app', path)) as Module;

/** There is one mouse and one foreground window, so test files take turns. Answers how to give the desktop back. */
export async function takeDesktop(): Promise<() => void> {
  const turn = join(program, 'in-use');
  const isMine = () =>
    attempt(() => {
      mkdirSync(turn);
      return true;
    });
  await until(isMine);
  return () => rmdirSync(turn);
}

/** Starts what lists controls: PowerShell may take longer to start here than the first list may take. */
export async function startSentinel(): Promise<void> {
  const log = vi.spyOn(console, 'log');
  load<typeof UiaWatch>('modules/main/gui/uia-watch.js').ensureAlive();
  await until(() => log.mock.calls.flat().includes('[uia-watch] sentinel ready'));
  log.mockRestore();
}

const opened: ChildProcess[] = [];

/** Opens a window of 400 × 300 pixels that tells in its title what is done to it. */
export function openWindow(
  title: string,
  left: number,
  top: number,
  extraButtons = 0,
  className = 'TestWindow',
): ChildProcess {
  const args = [title, left, top, extraButtons, className].map(String);
  const window = spawn(join(program, 'window.exe'), args, { stdio: 'ignore' });
  opened.push(window);
  return window;
}

export function openProgram(command: string, ...args: string[]): ChildProcess {
  const child = spawn(command, args, { stdio: 'ignore' });
  opened.push(child);
  return child;
}

/** Opens an editor with menus, a list and a slow dialog. */
export const openEditor = () => openProgram(join(program, 'editor.exe'));

export function closeAll(): void {
  for (const child of opened.splice(0)) child.kill();
}

/** Asks again until there is an answer. */
export async function until<Answer>(
  ask: () => Answer | Promise<Answer>,
): Promise<NonNullable<Awaited<Answer>>> {
  for (;;) {
    // A script that holds this process up may come before and after.
    await setImmediate();
    const answer = await ask();
    if (answer) return answer as NonNullable<Awaited<Answer>>;
    await sleep(20);
  }
}
