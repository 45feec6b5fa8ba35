// What mouse and keyboard do to the simulated desktop.
import {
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

/** The text goes into the box under the pointer, as after a click, else into the window's first one. */
export const type = (text: string, way: 'paste' | 'keys'): void =>
  happen(desktop => {
    const { foreground: hwnd, cursor, windows } = desktop;
    const boxes = controlsOf(windows.find(window => window.hwnd === hwnd) ?? {}).filter(
      ({ control }) => control.value !== undefined,
    );
    const box = boxes.findLast(({ control }) => holds(control.rect, cursor.x, cursor.y)) ?? boxes[0];
    if (box) box.control.value += text;
    if (way === 'paste') desktop.clipboard = text;
    return { type: 'text', text, way, hwnd };
  });
