// What happens to the windows of the simulated desktop. As on Windows, nobody is spared anything: the foreground is
// refused, a restored window shrinks, and handles come back.
import {
  controlsOf,
  type Desktop,
  type DesktopEvent,
  type DesktopWindow,
  holds,
  isOnScreen,
  type Rect,
} from './state';

type Change = Extract<DesktopEvent, { type: 'window' }>['change'];

export const findByHandle = ({ windows }: Desktop, hwnd: number): DesktopWindow | undefined =>
  windows.find(window => window.hwnd === hwnd);

/** From the window's own owner up. */
export function ownersOf(desktop: Desktop, { owner }: DesktopWindow): number[] {
  const above = owner && findByHandle(desktop, owner);
  return above ? [above.hwnd, ...ownersOf(desktop, above)] : [];
}

const note = (desktop: Desktop, change: Change, { hwnd }: DesktopWindow): void =>
  void desktop.events.push({ type: 'window', change, hwnd });

/** Puts the window in front, with the keyboard: for a person, or for a program that may. */
export function bringUp(desktop: Desktop, window: DesktopWindow): void {
  desktop.windows = [window, ...desktop.windows.filter(other => other !== window)];
  desktop.foreground = window.hwnd;
  note(desktop, 'focus', window);
}

/**
 * What comes of it when the program wants a window in front: only its own window in front gives it the right. What lies
 * above the one in front is always on top.
 */
export function offerForeground(desktop: Desktop, window: DesktopWindow): void {
  if (desktop.foreground === 0) bringUp(desktop, window);
}

/** The window takes along what is in it. */
export function place(window: DesktopWindow, rect: Rect): void {
  const [x, y] = [rect.x - window.rect.x, rect.y - window.rect.y];
  for (const { control } of controlsOf(window)) {
    control.rect = { ...control.rect, x: control.rect.x + x, y: control.rect.y + y };
  }
  window.rect = rect;
}

export function move(desktop: Desktop, window: DesktopWindow, rect: Rect): void {
  place(window, rect);
  note(desktop, 'move', window);
}

export function maximize(desktop: Desktop, window: DesktopWindow): void {
  const { x, y } = window.rect;
  const monitor = desktop.monitors.find(({ bounds }) => holds(bounds, x, y)) ?? desktop.monitors[0]!;
  window.smallRect ??= window.rect;
  window.state = 'maximized';
  place(window, monitor.bounds);
  note(desktop, 'maximize', window);
}

/** The next window gets the keyboard. */
export function minimize(desktop: Desktop, window: DesktopWindow): void {
  window.state = 'minimized';
  leaveForeground(desktop, window);
  note(desktop, 'minimize', window);
}

/** Out of the task bar a window comes back as it was; any other one gets its smaller place. */
export function restore(desktop: Desktop, window: DesktopWindow): void {
  const { state, smallRect } = window;
  delete window.isHidden;
  delete window.state;
  if (smallRect && state === 'minimized') window.state = 'maximized';
  else if (smallRect) {
    place(window, smallRect);
    delete window.smallRect;
  }
  note(desktop, 'restore', window);
}

export function hide(desktop: Desktop, window: DesktopWindow): void {
  window.isHidden = true;
  leaveForeground(desktop, window);
}

function leaveForeground(desktop: Desktop, { hwnd }: DesktopWindow): void {
  if (desktop.foreground === hwnd) desktop.foreground = desktop.windows.find(isOnScreen)?.hwnd ?? 0;
}

export function close(desktop: Desktop, window: DesktopWindow): void {
  desktop.windows = desktop.windows.filter(other => other !== window);
  leaveForeground(desktop, window);
  const controls = controlsOf(window).flatMap(({ control }) => control.hwnd ?? []);
  desktop.freeHandles = [...(desktop.freeHandles ?? []), ...controls, window.hwnd];
}

const FIRST_HANDLE = 1000;

/** The one that became free last, be it a window's or a control's. */
export function takeHandle(desktop: Desktop): number {
  const handles = desktop.windows.flatMap(window => [
    window.hwnd,
    ...controlsOf(window).flatMap(({ control }) => control.hwnd ?? []),
  ]);
  return desktop.freeHandles?.pop() ?? Math.max(FIRST_HANDLE, ...handles) + 2;
}
