// What the window tool does to other programs' windows, and what it asks about them beside their places.
import { sleep } from '../../../common/sleep';
import { runAsCommand, type ScriptOptions } from './powershell';
import { type Rectangle, rounded } from './rectangle';
import { directly, type RunningProcess, SHOW, type SystemCalls } from './system-calls';
import { unveil } from './window-wake';

export interface FoundWindow {
  hwnd: string;
  pid: number;
  process: string;
  title: string;
}

/** So long a window that isn't waited for gets to follow. */
const CHANGE_MS = 300;
const ACTION_MS = 12_000;

type Action = 'find' | 'focus' | 'show' | 'move' | 'foreground';

const manageWindow = (action: Action, data: ScriptOptions['data'], timeoutMs = ACTION_MS) =>
  runAsCommand('manage-window', { timeoutMs, data: { VQR_ACTION: action, ...data } }).trim();

/** The running processes, or those of these ids, by name and then by id; none when Windows can't be asked. */
export function listProcesses(pids: number[] = [], timeoutMs = 10_000): RunningProcess[] {
  const processes =
    directly(system => system.processes()) ??
    runAsCommand('list-processes', { timeoutMs, data: { VQR_PIDS: pids.join() } })
      .split(/\r?\n/)
      .flatMap(parseProcess);
  return processes
    .filter(({ pid }) => pids.length === 0 || pids.includes(pid))
    .sort((a, b) => compare(a.name, b.name) || a.pid - b.pid);
}

const compare = (a: string, b: string) => (a < b ? -1 : Number(a > b));

function parseProcess(line: string): RunningProcess[] {
  const [pid, name] = line.split('\t');
  return name ? [{ pid: Number(pid), name }] : [];
}

/** The uppermost visible window of this handle or, without one, with this text in its title. One needs a title. */
export function findWindow(hwnd: string, title: string): FoundWindow | undefined {
  const found = directly(system => lookFor(system, hwnd, title));
  if (found) return found[0];
  const line = manageWindow('find', { VQR_HWND: hwnd, VQR_TITLE: title });
  const [handle, pid, process = '', ...rest] = line.split('\t');
  return handle ? { hwnd: handle, pid: Number(pid), process, title: rest.join('\t') } : undefined;
}

function lookFor(system: SystemCalls, hwnd: string, wanted: string): FoundWindow[] {
  for (const window of system.topLevelWindows().filter(system.isVisible)) {
    const title = system.titleOf(window).trim();
    if (!title || !(hwnd ? String(window) === hwnd : title.includes(wanted))) continue;
    const pid = system.processOf(window);
    const process = system.processes().find(other => other.pid === pid)?.name ?? '';
    return [{ hwnd: String(window), pid, process, title }];
  }
  return [];
}

export interface Foreground {
  /** Without the blanks around it; empty when Windows can't be asked, too. */
  title: string;
  /** The window and the one that it belongs to, which for most is itself. */
  handles: string[];
}

export function foregroundWindow(timeoutMs = 5000): Foreground {
  const found = directly(system => {
    const window = system.foregroundWindow();
    const handles = [window, system.rootOwnerOf(window)].map(String);
    return { title: system.titleOf(window).slice(0, 511).trim(), handles };
  });
  if (found) return found;
  const [hwnd, owner, ...title] = manageWindow('foreground', {}, timeoutMs).split('\t');
  return { title: title.join('\t').trim(), handles: [hwnd, owner].flatMap(handle => handle || []) };
}

/** By its handle, where there is one: titles change, and others may have the same. Null when there is nothing to go by. */
export function isForeground({ hwnd, title }: { hwnd: string; title: string }, front: Foreground) {
  if (hwnd && front.handles.length > 0) return front.handles.includes(hwnd);
  return front.title && title ? front.title.includes(title) || title.includes(front.title) : null;
}

/** For a window that did not wake: the same by other means. False when the window is gone. */
export const forceToFront = (hwnd: string) =>
  change('focus', { VQR_HWND: hwnd }, system => {
    const window = BigInt(hwnd);
    if (!system.isWindow(window)) return false;
    unveil(system, window);
    system.raise(window);
    system.bringForward(window);
    return true;
  });

export const showWindow = (hwnd: string, state: keyof typeof SHOW) =>
  change('show', { VQR_HWND: hwnd, VQR_COMMAND: String(SHOW[state]) }, system => {
    system.show(BigInt(hwnd), SHOW[state]);
    return true;
  });

export function moveWindow(hwnd: string, place: Rectangle) {
  const whole = rounded(place);
  const { x, y, width, height } = whole;
  return change('move', { VQR_HWND: hwnd, VQR_PLACE: [x, y, width, height].join() }, system => {
    system.place(BigInt(hwnd), whole);
    return true;
  });
}

/** Windows passes a change on without waiting for the window, which may hang; then the window gets time to follow. */
async function change(
  action: Action,
  data: ScriptOptions['data'],
  ask: (system: SystemCalls) => boolean,
): Promise<boolean> {
  const isAsked = directly(ask) ?? manageWindow(action, data).includes('OK');
  if (isAsked) await sleep(CHANGE_MS);
  return isAsked;
}
