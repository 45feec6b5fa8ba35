// Which window lies somewhere, and how large it is, without holding the program up.
import type { Area, WindowRect } from '../../../common/recorded-script';
import { askScript } from './powershell';
import { overlapOf, type Rectangle } from './rectangle';
import { mapForPhysPoint } from './screen-map';
import { directly, type Handle, type Point, type SystemCalls } from './system-calls';

/** Edges under both of their names. */
export type WindowPlace = WindowRect & Area & { width: number; height: number };

export interface MeasuredWindow {
  hwnd: string;
  title: string;
  rect: WindowPlace;
}

export interface SeenWindow extends MeasuredWindow {
  pid: number;
  className: string;
  /** The handles of those that it belongs to, such as a dialog's main window: its own owner first. */
  owners: string[];
  /** What must be answered before the window takes input again, itself when unknown; "0" when it does take some. */
  blocker: string;
}

const SCRIPT_MS = 3000;
/** A window that is wider than its display by more than this reaches over several, and the others don't count. */
const MOST_WIDTHS = 1.2;

export const placeOf = ({ x, y, width, height }: Rectangle): WindowPlace => ({
  left: x,
  top: y,
  right: x + width,
  bottom: y + height,
  width,
  height,
  x,
  y,
  w: width,
  h: height,
});

const describe = (system: SystemCalls, window: Handle): SeenWindow => ({
  hwnd: String(window),
  pid: system.processOf(window),
  title: system.titleOf(window),
  className: system.classOf(window),
  owners: ownersOf(system, window),
  blocker: String(system.blockerOf(window)),
  rect: placeOf(system.placeOf(window)),
});

function ownersOf(system: SystemCalls, window: Handle): string[] {
  const owner = system.ownerOf(window);
  return Number(owner) === 0 ? [] : [String(owner), ...ownersOf(system, owner)];
}

/** Fails when Windows can't be asked. */
export async function measureForeground(): Promise<SeenWindow> {
  const [measured] =
    directly(system => [describe(system, system.foregroundWindow())]) ?? (await askWindows());
  if (!measured) throw new Error('Failed to get foreground window info');
  return measured;
}

/** Null also when Windows can't be asked. */
export async function windowInFront(): Promise<SeenWindow | null> {
  const front = await measureForeground().catch(() => null);
  return front?.hwnd === '0' ? null : front;
}

/** Any program's, its own too; null where there is none. */
export async function windowsUnder(points: readonly Point[]): Promise<(SeenWindow | null)[]> {
  const places = points.map(({ x, y }) => ({ x: Math.round(x), y: Math.round(y) }));
  const measured =
    directly(system => places.map(({ x, y }) => describe(system, system.windowAt(x, y)))) ??
    (await askWindows(places));
  return places.map((_, index) => (measured[index]?.hwnd === '0' ? null : (measured[index] ?? null)));
}

export const windowUnder = async (x: number, y: number) => (await windowsUnder([{ x, y }]))[0] ?? null;

async function askWindows(places: Point[] = []): Promise<SeenWindow[]> {
  const data = { VQR_PLACES: places.map(({ x, y }) => `${x},${y}`).join(' ') };
  const output = await askScript('measure-window', 'vqr-ps-', { timeoutMs: SCRIPT_MS, data });
  return output.split(/\r?\n/).flatMap(parseWindow);
}

/** Only the title may hold the separator. */
function parseWindow(line: string): SeenWindow[] {
  const [hwnd = '', pid, left, top, right, bottom, blocker = '0', owners = '', className = '', ...title] =
    line.split(',');
  const sides = [pid, left, top, right, bottom].map(side => Number.parseInt(side ?? '', 10));
  if (!sides.every(Number.isFinite)) return [];
  const [id, x, y, endX, endY] = sides as [number, number, number, number, number];
  const rect = placeOf({ x, y, width: endX - x, height: endY - y });
  const related = { owners: owners.split(' ').filter(Boolean), blocker };
  return [{ hwnd, pid: id, title: title.join(','), className, ...related, rect }];
}

/** The window of another program at a point, as far as its display shows it. Never fails. */
export async function measureWindowAt(x: number, y: number): Promise<MeasuredWindow | null> {
  const found = await windowUnder(x, y);
  if (!found || found.pid === process.pid) return null;
  const { hwnd, title, rect } = found;
  const map = mapForPhysPoint(Math.round(x), Math.round(y));
  const display = map && { x: map.physX, y: map.physY, width: map.physW, height: map.physH };
  const seen = display && rect.width > MOST_WIDTHS * display.width && overlapOf(rect, display);
  return { hwnd, title, rect: seen ? placeOf(seen) : rect };
}
