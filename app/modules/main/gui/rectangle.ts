// A place on the desktop, in physical pixels unless its user says otherwise.

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const rounded = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});

/** To compare places by. */
export const sidesOf = ({ x, y, width, height }: Rectangle) => [x, y, width, height].join();

/**
 * Whether something is where it can be seen. What is nowhere has no numbers or says 0,0, and what has been scrolled away
 * lies beside the displays; unless any are given, it may lie anywhere.
 */
export const isInSight = (px: number, py: number, displays: Rectangle[] = []): boolean =>
  Number.isFinite(px + py) &&
  (px !== 0 || py !== 0) &&
  (displays.length === 0 ||
    displays.some(({ x, y, width, height }) => px >= x && px < x + width && py >= y && py < y + height));

/** Where two places overlap, if they do. */
export function overlapOf(a: Rectangle, b: Rectangle): Rectangle | undefined {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)];
  const width = Math.min(a.x + a.width, b.x + b.width) - x;
  const height = Math.min(a.y + a.height, b.y + b.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/** The members of a place in a tool's parameters. */
export const PLACE_PROPERTIES = {
  x: { type: 'number' },
  y: { type: 'number' },
  width: { type: 'number' },
  height: { type: 'number' },
} as const;
