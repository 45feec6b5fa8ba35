// Keeps one PowerShell process, the sentinel, that lists the controls of windows without a new start each time. It is
// started by its first use; whatever goes wrong with it ends as no answer, and the next use starts another.
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { lineReader } from '../files/line-reader';
import { type HelperProcess, MANY_THREADS, scriptArguments, startHelper } from './native-host';

export interface ListRequest {
  /** The handle of the one window that is meant, whatever its title. */
  hwnd?: string;
  /** Empty means all windows. */
  windowTitle?: string;
  /** Empty means all types. */
  controlType?: string;
  maxCount?: number;
  includeFull?: boolean;
}

const PING_MS = 10_000;
const PONG_TIMEOUT_MS = 25_000;
const LIST_TIMEOUT_MS = 3000;
const MAX_RESTARTS_5MIN = 3;
const RESTART_WINDOW_MS = 300_000;
const DEFAULT_COUNT = 150;

let sentinel: HelperProcess | null = null;
/** Takes the answer to the one listing that may be under way. */
let waiting: ((answer: unknown) => void) | null = null;
/** When each PING was sent that has no PONG yet, the oldest first. */
let unanswered: number[] = [];
let windowStart = Number.NEGATIVE_INFINITY;
let startsInWindow = 0;
let heartbeat: NodeJS.Timeout | undefined;
let isQuitting = false;

const log = (text: string) => console.log(`[uia-watch] ${text}`);

/** True as soon as there is a process, before it is ready. */
export function ensureAlive(): boolean {
  if (!sentinel && !isQuitting && mayStart()) start();
  return sentinel !== null;
}

function mayStart(): boolean {
  const now = performance.now();
  if (now - windowStart > RESTART_WINDOW_MS) {
    windowStart = now;
    startsInWindow = 0;
  }
  if (startsInWindow >= MAX_RESTARTS_5MIN) {
    log('restart backoff (max restarts reached)');
    return false;
  }
  startsInWindow += 1;
  return true;
}

function start(): void {
  process.off('exit', quit).once('exit', quit);
  const child = startHelper('powershell', scriptArguments('rpa_uia_watch.ps1', MANY_THREADS));
  sentinel = child;
  unanswered = [];
  const linesOfCurrent = (onLine: (line: string) => void) =>
    lineReader(line => {
      if (child === sentinel && line.trim()) onLine(line.trim());
    });
  child.stdout.on('data', linesOfCurrent(handleLine));
  child.stderr.on(
    'data',
    linesOfCurrent(line => log(`stderr: ${line}`)),
  );
  child.on('exit', () => {
    if (child !== sentinel) return;
    forget();
    log('sentinel exited, will restart on next use');
  });
  child.on('error', () => {
    if (child === sentinel) forget();
  });
  heartbeat = setInterval(beat, PING_MS);
  heartbeat.unref();
  log('sentinel started');
}

function forget(): void {
  sentinel = null;
  clearInterval(heartbeat);
  waiting?.(null);
}

function kill(): void {
  const child = sentinel;
  forget();
  child?.kill('SIGKILL');
}

function quit(): void {
  isQuitting = true;
  kill();
}

/** Whatever the sentinel said while the program itself was busy is read before the action. */
const afterReading = (action: () => void) => void setImmediate(action);

const isSilent = () => performance.now() - (unanswered[0] ?? Number.POSITIVE_INFINITY) > PONG_TIMEOUT_MS;

function beat(): void {
  if (isSilent()) {
    afterReading(() => {
      if (!isSilent()) return;
      log('heartbeat lost, restarting');
      kill();
    });
  } else if (sentinel?.stdin.writable) {
    unanswered.push(performance.now());
    sentinel.stdin.write('PING\n');
  }
}

function handleLine(line: string): void {
  if (line === 'WATCH_READY') log('sentinel ready');
  else if (line === 'PONG') unanswered.shift();
  else if (line.startsWith('LISTOK|')) waiting?.(attempt(() => JSON.parse(line.slice(7)), null));
  else if (line.startsWith('LISTERR|')) {
    waiting?.(null);
    log(`LISTERR: ${line.slice(8)}`);
  }
}

/**
 * The controls of one window or of all whose title contains a text. Null whenever the sentinel has no answer, also while it is
 * busy with another listing: the caller then lists them itself. Never fails.
 */
export function list(request: ListRequest): Promise<Record<string, unknown> | null> {
  const { hwnd = '', windowTitle = '', controlType = '', maxCount = 0, includeFull = false } = request;
  const isSendable = !/[|\r\n]/.test(hwnd + windowTitle + controlType);
  if (!isSendable || !ensureAlive() || waiting) return Promise.resolve(null);
  const count = Math.trunc(Math.max(0, maxCount)) || DEFAULT_COUNT;
  const line = `LIST|${windowTitle}|${controlType}|${count}|${includeFull ? 1 : 0}${hwnd && `|${hwnd}`}\n`;

  return new Promise(resolve => {
    const giveUp = () => {
      if (waiting !== mine) return;
      kill();
      log(`LIST 超时 ${LIST_TIMEOUT_MS}ms，已放弃本单并重启哨兵`);
    };
    const timer = setTimeout(afterReading, LIST_TIMEOUT_MS, giveUp);
    waiting = answer => {
      clearTimeout(timer);
      waiting = null;
      resolve(isRecord(answer) ? answer : null);
    };
    const mine = waiting;
    sentinel?.stdin.write(line, error => error && waiting === mine && mine(null));
  });
}
