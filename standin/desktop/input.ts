// What mouse and keyboard do to the simulated desktop.
import {
  type Control,
  changeDesktop,
  controlsOf,
  type Desktop,
  type DesktopEvent,
  holds,
  type MouseButton,
  windowAt,
} from './state';

type Point = [x: number, y: number];

/** A press brings the window below to the front. */
function press(desktop: Desktop, [x, y]: Point): number {
  const window = windowAt(desktop, x, y);
  desktop.cursor = { x, y };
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
    desktop.cursor = { x, y };
    return { type: 'move', x, y };
  });

export const drag = (from: Point, to: Point, button: 'left' | 'right'): void =>
  happen(desktop => {
    const hwnd = press(desktop, from);
    desktop.cursor = { x: to[0], y: to[1] };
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

export const type = (text: string, way: 'paste' | 'keys'): void =>
  happen(desktop => {
    const box = focusedBox(desktop);
    if (box) {
      box.value = box.isSelected ? text : box.value + text;
      delete box.isSelected;
    }
    if (way === 'paste') desktop.clipboard = text;
    return { type: 'text', text, way, hwnd: desktop.foreground };
  });

/** Named as a page names it. Of all keys only those that select and copy do something. */
export const pressKey = (key: string, held: string[], change?: 'down' | 'up'): void =>
  happen(desktop => {
    const box = focusedBox(desktop);
    const isShortcut = held.includes('Control');
    if (isShortcut && key === 'c') desktop.clipboard = (box?.isSelected && box.value) || desktop.clipboard;
    else if (box) box.isSelected = isShortcut && key === 'a';
    return {
      type: 'key',
      key,
      ...(held.length && { held }),
      ...(change && { change }),
      hwnd: desktop.foreground,
    };
  });
