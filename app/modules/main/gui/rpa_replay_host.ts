// Talks to one replay helper that stays running, a line a request: a step of a replay then costs no process start.
import { lineReader } from '../files/line-reader';
import { type HelperProcess, spawnReplay } from './native-host';

/** What finds a control again; a recorded element has it all. */
export interface ElementQuery {
  windowTitle?: string;
  controlType?: string;
  name?: string;
  automationId?: string;
  path?: readonly unknown[];
}

export interface WindowEdges {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const REQ_TIMEOUT_MS = 15_000;
const REPLY = /^(WIN|NOTFOUND|FOUND|TEXT|ERR|OK|IMG)(?!\w)/;

let host: HelperProcess | null = null;
/** Takes the reply to the request that the helper is working on. */
let waiting: ((reply: string | null) => void) | null = null;
/** The helper answers in order, so each request waits for the one before. */
let lastTurn: Promise<unknown> = Promise.resolve();
let everResponded = false;
/** Lost for good when a helper dies before any has ever answered: then none can run on this machine. */
let available = true;

export const isRunning = () => host !== null;

export function ensure(): void {
  if (host || !available) return;
  const child = spawnReplay();
  host = child;
  const onLine = lineReader(line => {
    if (child === host && waiting && REPLY.test(line)) {
      everResponded = true;
      waiting(line.replace(/\r$/, ''));
    }
  });
  child.stdout.on('data', onLine);
  child.stderr.resume();
  child.on('exit', () => forget(child));
  child.on('error', () => {
    // Whatever it still had to say would be taken for the answer to the next request.
    child.stdin.end();
    forget(child);
  });
}

function forget(child: HelperProcess): void {
  if (child !== host) return;
  if (!everResponded && !child.killed) available = false;
  host = null;
  waiting?.(null);
}

export function dispose(): void {
  const child = host;
  host = null;
  child?.stdin.end();
  child?.kill('SIGKILL');
  waiting?.(null);
}

/** Completes with the reply, or with null; never fails. */
function send(command: string): Promise<string | null> {
  ensure();
  if (!host) return Promise.resolve(null);
  const turn = lastTurn.then(() => ask(command));
  lastTurn = turn;
  return turn;
}

const ask = (command: string) =>
  new Promise<string | null>(resolve => {
    const child = host;
    if (!child?.stdin.writable) {
      resolve(null);
      return;
    }
    const timer = setTimeout(() => {
      console.warn(`[replay-host] 命令超时${REQ_TIMEOUT_MS}ms已杀进程重置: ${command.slice(0, 60)}`);
      // Its end completes the request, so that the next one finds it gone.
      if (!child.kill('SIGKILL')) forget(child);
    }, REQ_TIMEOUT_MS);
    waiting = reply => {
      clearTimeout(timer);
      waiting = null;
      resolve(reply);
    };
    child.stdin.write(`${command}\n`, error => error && child === host && waiting?.(null));
  });

/** Nothing when a text would change what the line says. */
function lineOf(fields: (string | number)[]): string | null {
  const line = fields.join('|');
  const isBroken = /[\r\n]/.test(line) || fields.slice(0, -1).some(field => `${field}`.includes('|'));
  return isBroken ? null : line;
}

async function askLine(fields: (string | number)[]): Promise<string | null> {
  const line = lineOf(fields);
  return line === null ? null : send(line);
}

/** What follows the name of the wanted reply; nothing for any other one. */
const contentOf = (wanted: string, reply: string | null) =>
  reply?.startsWith(`${wanted}|`) ? reply.slice(wanted.length + 1) : null;

const askFor = async (wanted: string, fields: (string | number)[]) =>
  contentOf(wanted, await askLine(fields));

const doubled = (text = '') => text.replaceAll('"', '""');
const pathOf = ({ path }: ElementQuery) => doubled(JSON.stringify(path ?? []));
export const canBeFound = (element?: ElementQuery | null): element is ElementQuery =>
  Boolean(element?.name || element?.automationId);

const numbersIn = (text: string | null) =>
  (text ?? '').split(',').map(part => (part.trim() ? Number(part) : Number.NaN));

/** The line that asks where a control is; nothing for one that can't be asked for. */
export function findElementLine(
  element: ElementQuery | null | undefined,
  excludePids: readonly number[] = [],
): string | null {
  if (!canBeFound(element)) return null;
  const { windowTitle, controlType, name, automationId } = element;
  const names = [windowTitle, controlType, name].map(doubled);
  return lineOf(['FINDEL', ...names, excludePids.join(','), doubled(automationId), pathOf(element)]);
}

/** The place that a reply to that line names. */
export function placeIn(reply: string | null): { x: number; y: number } | null {
  const [x = Number.NaN, y = Number.NaN] = numbersIn(contentOf('FOUND', reply));
  return Number.isFinite(x) && Number.isFinite(y) ? { x, y } : null;
}

/** Whether the control is there, but somebody has to scroll to it first. */
export const isOutOfView = (reply: string | null) => reply === 'NOTFOUND|OUTOFVIEW';

export async function findElement(element: ElementQuery | null | undefined, excludePids?: readonly number[]) {
  const line = findElementLine(element, excludePids);
  return line === null ? null : placeIn(await send(line));
}

export async function getText(element: ElementQuery | null | undefined): Promise<string | null> {
  if (!canBeFound(element)) return null;
  const { windowTitle, controlType, name, automationId } = element;
  const texts = [windowTitle, controlType, name, automationId].map(doubled);
  const text = await askFor('TEXT', ['GETTEXT', ...texts, pathOf(element)]);
  return text === null ? null : Buffer.from(text, 'base64').toString('utf8');
}

async function findEdges(command: string, window: string): Promise<WindowEdges | null> {
  const sides = numbersIn(await askFor('WIN', [command, window]));
  if (sides.length < 4 || !sides.every(Number.isFinite)) return null;
  const [left, top, right, bottom] = sides as [number, number, number, number];
  return { left, top, right, bottom };
}

export const findWindow = (title?: string | null) => findEdges('FINDWIN', title ?? '');

export async function findWindowByHwnd(hwnd?: string | number | null): Promise<WindowEdges | null> {
  const handle = `${hwnd ?? ''}`;
  return /^-?\d+$/.test(handle) && Number(handle) !== 0 ? findEdges('FINDHWND', handle) : null;
}

const isDone = async (command: (string | number)[]) => (await askLine(command))?.startsWith('OK') ?? false;

export const click = (x: number, y: number, button = 'left') =>
  isDone(['CLICK', Math.round(x), Math.round(y), button]);

export const drag = (x1: number, y1: number, x2: number, y2: number, button = 'left') =>
  isDone(['DRAG', ...[x1, y1, x2, y2].map(Math.round), button]);

/** The base64 text of a PNG picture, as it came. */
export const capture = (x: number, y: number, w: number, h: number) =>
  askFor('IMG', ['CAP', ...[x, y, w, h].map(Math.round)]);
