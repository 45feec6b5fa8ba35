// Which window lies somewhere, and how large it is, without holding the program up.
import type { Area, WindowRect } from '../../../common/recorded-script';
import { askScript } from './powershell';
import { overlapOf, type Rectangle } from './rectangle';
import { mapForPhysPoint } from './screen-map';
import { directly, type Handle, type SystemCalls } from './system-calls';

/** Edges under both of their names. */
export type WindowPlace = WindowRect & Area & { width: number; height: number };

export interface MeasuredWindow {
  hwnd: string;
  title: string;
  rect: WindowPlace;
}

type Measurement = MeasuredWindow & { pid: number };

const SCRIPT_MS = 3000;
/** A window that is wider than its display by more than this reaches over several, and the others don't count. */
const MOST_WIDTHS = 1.2;

export const placeOf = ({ x, y, width, height }: Rectangle): WindowPlace => ({
  ...{ left: x, top: y, right: x + width, bottom: y + height, width, height },
  ...{ x, y, w: width, h: height },
});

const describe = (system: SystemCalls, window: Handle): Measurement => ({
  hwnd: String(window),
  pid: system.processOf(window),
  title: system.titleOf(window),
  rect: placeOf(system.placeOf(window)),
});

/** Fails when Windows can't be asked. */
export async function measureForeground(): Promise<MeasuredWindow> {
  const measured = directly(system => describe(system, system.foregroundWindow())) ?? (await askWindows(''));
  if (!measured) throw new Error('Failed to get foreground window info');
  return measured;
}

/** Any program's, its own too; null where there is none. */
export async function windowUnder(x: number, y: number): Promise<Measurement | null> {
  const [px, py] = [Math.round(x), Math.round(y)];
  const measured =
    directly(system => describe(system, system.windowAt(px, py))) ?? (await askWindows(`${px},${py}`));
  return measured && measured.hwnd !== '0' ? measured : null;
}

async function askWindows(place: string): Promise<Measurement | null> {
  const options = { timeoutMs: SCRIPT_MS, data: { VQR_PLACE: place } };
  const output = await askScript('measure-window', 'vqr-ps-', options);
  const line = output.trim().split(/\r?\n/).at(-1) ?? '';
  const [hwnd = '', pid, left, top, right, bottom, ...title] = line.split(',');
  const sides = [pid, left, top, right, bottom].map(side => Number.parseInt(side ?? '', 10));
  if (!sides.every(Number.isFinite)) return null;
  const [id, x, y, endX, endY] = sides as [number, number, number, number, number];
  const rect = placeOf({ x, y, width: endX - x, height: endY - y });
  return { hwnd, pid: id, title: title.join(','), rect };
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
