// The displays of the simulated desktop, as Electron measures them: each in pixels of its own scale.
import { EventEmitter } from 'node:events';
import type { Display, Rectangle, Screen } from 'electron';
import { changeDesktop, holds, type Monitor, readDesktop } from '../desktop/state';

/**
 * `monitor.bounds` counts the desktop's pixels, `bounds` the same display after division by its
 * scale; the two must not be mixed.
 */
interface Placed {
  monitor: Monitor;
  bounds: Rectangle;
}

const LENGTH = { x: 'width', y: 'height' } as const;

/** Displays touch each other, and still do after each has shrunk by its own scale. */
function startOf(side: 'x' | 'y', { bounds }: Monitor, length: number, before: Placed): number {
  const neighbour = before.monitor.bounds;
  const offset = bounds[side] - neighbour[side];
  // Past the neighbour's far edge it starts where the shrunken neighbour ends: beside 3840 pixels
  // at scale 2, an offset of 3840 gives 1920.
  if (offset >= neighbour[LENGTH[side]]) return before.bounds[side] + before.bounds[LENGTH[side]];
  if (offset <= -bounds[LENGTH[side]]) return before.bounds[side] - length;
  // Here the two overlap along this axis, and the neighbour's scale shrinks the offset, which may
  // be negative.
  return before.bounds[side] + Math.round(offset / before.monitor.scaleFactor);
}

/**
 * Without a predecessor the monitor becomes the origin, wherever it lies on the desktop.
 */
function place(monitor: Monitor, before?: Placed): Placed {
  const width = Math.round(monitor.bounds.width / monitor.scaleFactor);
  const height = Math.round(monitor.bounds.height / monitor.scaleFactor);
  const x = before ? startOf('x', monitor, width, before) : 0;
  const y = before ? startOf('y', monitor, height, before) : 0;
  return { monitor, bounds: { x, y, width, height } };
}

/**
 * Each monitor is placed against the one before it in the list, so their order matters. Nothing is
 * kept between calls: a changed desktop shows at once.
 */
function placeAll(): Placed[] {
  const placed: Placed[] = [];
  for (const monitor of readDesktop().monitors) placed.push(place(monitor, placed.at(-1)));
  return placed;
}

function displayOf({ monitor, bounds }: Placed): Display {
  const size = { width: bounds.width, height: bounds.height };
  const display = {
    id: monitor.id,
    label: '',
    bounds,
    workArea: bounds,
    size,
    workAreaSize: size,
    scaleFactor: monitor.scaleFactor,
    rotation: 0,
  } satisfies Partial<Display>;
  return display as Display;
}

/** Whoever changes the simulated displays emits the event for it. */
export const screen = Object.assign(new EventEmitter(), {
  getPrimaryDisplay: () => displayOf(placeAll()[0]!),
  getAllDisplays: () => placeAll().map(displayOf),
  getDisplayNearestPoint({ x, y }) {
    // Zero inside the display. The 1 is there because the last column inside is x + width - 1:
    // from 0 with width 1920, 1919 gives 0 and 1920 gives 1.
    const distance = ({ bounds }: Placed) =>
      Math.hypot(
        Math.max(bounds.x - x, 0, x - bounds.x - bounds.width + 1),
        Math.max(bounds.y - y, 0, y - bounds.y - bounds.height + 1),
      );
    // On a tie the earlier display stays.
    return displayOf(placeAll().reduce((best, next) => (distance(next) < distance(best) ? next : best)));
  },
  getCursorScreenPoint() {
    // The cursor is in desktop pixels, so its monitor is found by the unscaled bounds; outside
    // them all, the first one serves.
    const { x, y } = readDesktop().cursor;
    const { monitor, bounds } =
      placeAll().find(placed => holds(placed.monitor.bounds, x, y)) ?? placeAll()[0]!;
    return {
      x: bounds.x + Math.round((x - monitor.bounds.x) / monitor.scaleFactor),
      y: bounds.y + Math.round((y - monitor.bounds.y) / monitor.scaleFactor),
    };
  },
  dipToScreenPoint(point) {
    // Rounded first, so that the test and the conversion use the same whole point: 1919.6 counts
    // as 1920, already outside a display that spans 0 to 1919.
    const [x, y] = [Math.round(point.x), Math.round(point.y)];
    const placed = placeAll();
    const isInside = ({ bounds }: Placed) =>
      x >= bounds.x && y >= bounds.y && x < bounds.x + bounds.width && y < bounds.y + bounds.height;
    const { monitor, bounds } = placed.find(isInside) ?? placed[0]!;
    return {
      x: monitor.bounds.x + Math.round((x - bounds.x) * monitor.scaleFactor),
      y: monitor.bounds.y + Math.round((y - bounds.y) * monitor.scaleFactor),
    };
  },
} satisfies Partial<Screen>);

/** On a person's screen, the browser knows how large it is. */
export const setScreenSize = ([width, height]: [number, number]): void =>
  changeDesktop(({ monitors }) => void Object.assign(monitors[0]!.bounds, { width, height }));
