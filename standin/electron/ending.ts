// How the application ends: the announcements in their order, then what must be put away, then the process.
import { type SpawnOptions, spawn } from 'node:child_process';
import type { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RelaunchOptions } from 'electron';
import { preventable } from './events';
import { LIFELINE, lifeline } from './lifeline';

/** What quitting needs to know of a window. */
interface OpenWindow extends EventEmitter {
  close(): void;
}

export const openWindows = new Map<number, OpenWindow>();

/** Whether it has been told that all are closed. */
let isAnnounced = false;

export function noteOpened(id: number, window: OpenWindow): void {
  openWindows.set(id, window);
  isAnnounced = false;
}

/** Work to be done before the process ends, such as closing the browser. */
export const lastDuties: (() => unknown)[] = [];

const TIDY_LIMIT_MS = 5000;

/** As many as were asked for. */
const nextStarts: (() => void)[] = [];
let quitting = false;

/** The next process shares this one's output and process group: whoever waits for the program waits for it too. */
export function relaunch({ args = process.argv.slice(1) }: RelaunchOptions = {}): void {
  const options: SpawnOptions = lifeline
    ? {
        env: { ...process.env, [LIFELINE]: String(lifeline) },
        stdio: ['inherit', 'inherit', 'inherit', lifeline],
      }
    : { stdio: 'inherit' };
  nextStarts.push(() => void spawn(process.execPath, [...process.execArgv, ...args], options));
}

async function tidyUp(): Promise<void> {
  for (const duty of lastDuties.splice(0)) await duty();
}

export async function exit(code = 0): Promise<void> {
  quitting = true;
  // A page that shows a message box can hold the browser up; the end of the process ends it too.
  await Promise.race([tidyUp(), sleep(TIDY_LIMIT_MS)]).catch(console.error);
  for (const start of nextStarts) start();
  process.exit(code);
}

/** False when a listener or a page kept the window open. */
function closed(window: OpenWindow): Promise<boolean> {
  return new Promise(resolve => {
    window.once('closed', () => resolve(true));
    window.once('close', event => setImmediate(() => event.defaultPrevented && resolve(false)));
    window.close();
  });
}

async function allClosed(): Promise<boolean> {
  for (const window of openWindows.values()) if (!(await closed(window))) return false;
  return true;
}

export async function quit(app: EventEmitter): Promise<void> {
  if (quitting) return;
  const request = preventable();
  app.emit('before-quit', request);
  if (request.defaultPrevented) return;
  quitting = true;
  const last = preventable();
  if (await allClosed()) app.emit('will-quit', last);
  else last.preventDefault();
  quitting = !last.defaultPrevented;
  if (!quitting) return;
  app.emit('quit', preventable(), 0);
  await exit();
}

/** A window is gone, perhaps with others that it closed; the program may want to quit after the last one. */
export function announceLastClosed(app: EventEmitter): void {
  if (openWindows.size > 0 || quitting || isAnnounced) return;
  isAnnounced = true;
  app.emit('window-all-closed');
}
