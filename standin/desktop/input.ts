// What mouse and keyboard do to the simulated desktop.
import {
  type Control,
  changeDesktop,
  controlsOf,
  type Desktop,
  type DesktopEvent,
  holds,
  type MouseButton,
  readDesktop,
  windowAt,
} from './state';
import { bringUp, findByHandle, ownersOf } from './windows';

type Point = [x: number, y: number];

/** The pointer never leaves the screens. */
function point(desktop: Desktop, [x, y]: Point): void {
  const { monitors } = desktop;
  const { bounds } = monitors.find(monitor => holds(monitor.bounds, x, y)) ?? monitors[0]!;
  const within = (at: number, start: number, size: number) => Math.min(Math.max(at, start), start + size - 1);
  desktop.cursor = { x: within(x, bounds.x, bounds.width), y: within(y, bounds.y, bounds.height) };
}

/** A press brings the window below to the front. */
function press(desktop: Desktop, place: Point): number {
  point(desktop, place);
  const { x, y } = desktop.cursor;
  const window = windowAt(desktop, x, y);
  if (!window) return 0;
  desktop.windows = [window, ...desktop.windows.filter(other => other !== window)];
  desktop.foreground = window.hwnd;
  return window.hwnd;
}

const happen = (event: (desktop: Desktop) => DesktopEvent): void =>
  changeDesktop(desktop => {
    desktop.events.push(event(desktop));
  });

export const click = (x: number, y: number, button: MouseButton | 'move'): void =>
  happen(desktop => {
    if (button !== 'move') return { type: 'click', button, x, y, hwnd: press(desktop, [x, y]) };
    point(desktop, [x, y]);
    return { type: 'move', x, y };
  });

export const drag = (from: Point, to: Point, button: 'left' | 'right'): void =>
  happen(desktop => {
    const hwnd = press(desktop, from);
    point(desktop, to);
    return { type: 'drag', button, from, to, hwnd };
  });

export const turnWheel = (amount: number): void =>
  happen(desktop => {
    const { x, y } = desktop.cursor;
    return { type: 'wheel', amount, x, y, hwnd: windowAt(desktop, x, y)?.hwnd ?? 0 };
  });

/** The box under the pointer, as after a click, else the first one of the window in front. */
function focusedBox({ foreground, cursor, windows }: Desktop): Control | undefined {
  const controls = controlsOf(windows.find(({ hwnd }) => hwnd === foreground) ?? {});
  const boxes = controls.map(({ control }) => control).filter(({ value }) => value !== undefined);
  return boxes.findLast(({ rect }) => holds(rect, cursor.x, cursor.y)) ?? boxes[0];
}

function enter(desktop: Desktop, text: string): void {
  const box = focusedBox(desktop);
  if (!box) return;
  box.value = box.isSelected ? text : box.value + text;
  delete box.isSelected;
}

export const type = (text: string, way: 'paste' | 'keys'): void =>
  happen(desktop => {
    enter(desktop, text);
    if (way === 'paste') desktop.clipboard = text;
    return { type: 'text', text, way, hwnd: desktop.foreground };
  });

/** Whether a window or a dialog of its own is in front. */
function isInFront(desktop: Desktop, wanted: number): boolean {
  const front = findByHandle(desktop, desktop.foreground);
  return front !== undefined && [front.hwnd, ...ownersOf(desktop, front)].includes(wanted);
}

const LOST_WINDOW = 20;

/** Pastes unless another window is in front, which the exit code tells. */
export function pasteInto(wanted: string, text: string): void {
  if (wanted && !isInFront(readDesktop(), Number(wanted))) process.exitCode = LOST_WINDOW;
  else type(text, 'paste');
}

/** How many characters were typed until the wanted window wasn't in front any more. */
function typeInto(wanted: number, text: string): number {
  const desktop = readDesktop();
  if (wanted && !isInFront(desktop, wanted)) return 0;
  const { after, hwnd } = desktop.intruder ?? { after: text.length + 1, hwnd: 0 };
  type(text.slice(0, after), 'keys');
  if (after > text.length) return text.length;
  changeDesktop(changed => {
    delete changed.intruder;
    bringUp(changed, findByHandle(changed, hwnd)!);
  });
  return after < text.length ? after + typeInto(wanted, text.slice(after)) : after;
}

/** Types like a person and ends like the program that does: its exit code tells whether it came to the end. */
export function typeAndTell(wanted: string, text: string): string {
  const typed = typeInto(Number(wanted), text);
  if (typed < text.length) process.exitCode = LOST_WINDOW;
  return String(typed);
}

/** The keys that end a composition, and whether the text then goes into the box. */
const COMPOSED: Record<string, boolean> = { Enter: true, Escape: false };

function compose(desktop: Desktop, key: string): void {
  if (key.length === 1) desktop.composition += key;
  if (!Object.hasOwn(COMPOSED, key)) return;
  if (COMPOSED[key]) enter(desktop, desktop.composition!);
  delete desktop.composition;
}

function use(box: Control, desktop: Desktop, key: string, isShortcut: boolean): void {
  if (!isShortcut || key !== 'c') box.isSelected = isShortcut && key === 'a';
  else if (box.isSelected && !box.refusesCopying) desktop.clipboard = box.value || desktop.clipboard;
}

/** Named as a page names it. Of all keys only those that select and copy do something. */
export const pressKey = (key: string, held: string[], change?: 'down' | 'up'): void =>
  happen(desktop => {
    const box = focusedBox(desktop);
    if (desktop.composition !== undefined) compose(desktop, key);
    else if (box) use(box, desktop, key, held.includes('Control'));
    return {
      type: 'key',
      key,
      ...(held.length && { held }),
      ...(change && { change }),
      hwnd: desktop.foreground,
    };
  });
