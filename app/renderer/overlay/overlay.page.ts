// The overlay ruler: its edges resize the window, its strips move it, and clicks on its middle reach what lies beneath.
import type { VqrOverlay } from '../../bridge/overlay';
import { draw, setSize, state } from './ruler';

const { vqrOverlay } = window as unknown as { vqrOverlay: VqrOverlay };

interface Point {
  x: number;
  y: number;
}

/** What a pressed button does until it is released. */
type Gesture =
  | { kind: 'resize'; edge: string; pointer: Point; x: number; y: number; width: number; height: number }
  | { kind: 'drag'; pointer: Point; x: number; y: number };

const RESIZE_MARGIN = 6;
const LEAST_WIDTH = 280;
const LEAST_HEIGHT = 200;

const CURSORS: Record<string, string> = {
  nw: 'nwse-resize',
  se: 'nwse-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  n: 'ns-resize',
  s: 'ns-resize',
  w: 'ew-resize',
  e: 'ew-resize',
};

const canvas = document.getElementById('cvs') as HTMLCanvasElement;
let gesture: Gesture | undefined;
let lastCursor = 'none';

/** Like points of the compass; empty away from the edges. */
function getEdge(x: number, y: number): string {
  const vertical = y < RESIZE_MARGIN ? 'n' : y > state.winH - RESIZE_MARGIN ? 's' : '';
  const horizontal = x < RESIZE_MARGIN ? 'w' : x > state.winW - RESIZE_MARGIN ? 'e' : '';
  return vertical + horizontal;
}

/** All four sides count, also those without a band. */
const isInRuler = (x: number, y: number) =>
  x < state.rulerW || y < state.rulerW || x > state.winW - state.rulerW || y > state.winH - state.rulerW;

/** The window catches the mouse only where it does something with it. */
function setCursor(cursor: string): void {
  if (cursor === lastCursor) return;
  lastCursor = cursor;
  canvas.style.cursor = cursor;
  vqrOverlay.setIgnoreMouse(cursor === 'none');
}

const onScreen = ({ screenX, screenY }: MouseEvent): Point => ({ x: screenX, y: screenY });

function resize({ edge, pointer, x, y, width, height }: Gesture & { kind: 'resize' }, now: Point): void {
  const dx = now.x - pointer.x;
  const dy = now.y - pointer.y;
  const wanted = {
    width: width + (edge.includes('e') ? dx : edge.includes('w') ? -dx : 0),
    height: height + (edge.includes('s') ? dy : edge.includes('n') ? -dy : 0),
  };
  const size = {
    width: Math.max(wanted.width, LEAST_WIDTH),
    height: Math.max(wanted.height, LEAST_HEIGHT),
  };
  // The opposite edge stays where it is.
  const left = edge.includes('w') ? x + width - size.width : x;
  const top = edge.includes('n') ? y + height - size.height : y;
  vqrOverlay.setBounds(
    ...([left, top, size.width, size.height].map(Math.round) as [number, number, number, number]),
  );
}

canvas.addEventListener('mousemove', ({ clientX, clientY }) => {
  if (gesture) return;
  const edge = getEdge(clientX, clientY);
  setCursor(CURSORS[edge] ?? (isInRuler(clientX, clientY) ? 'move' : 'none'));
});
canvas.addEventListener('mouseleave', () => {
  if (!gesture) setCursor('none');
});
canvas.addEventListener('mousedown', event => {
  const { winX: x, winY: y, winW: width, winH: height } = state;
  const edge = getEdge(event.clientX, event.clientY);
  const pointer = onScreen(event);
  if (edge) gesture = { kind: 'resize', edge, pointer, x, y, width, height };
  else if (isInRuler(event.clientX, event.clientY)) gesture = { kind: 'drag', pointer, x, y };
});
// A fast pointer leaves the canvas behind.
addEventListener('mousemove', event => {
  const now = onScreen(event);
  if (gesture?.kind === 'resize') resize(gesture, now);
  if (gesture?.kind !== 'drag') return;
  const { pointer, x, y } = gesture;
  vqrOverlay.setPosition(Math.round(x + now.x - pointer.x), Math.round(y + now.y - pointer.y));
});
addEventListener('mouseup', () => {
  if (gesture?.kind === 'resize') draw();
  gesture = undefined;
});

async function init(): Promise<void> {
  // First of all: the push at the end of loading must not be missed. The origin also follows drags this way alone.
  vqrOverlay.onBoundsChanged(({ x, y, width, height }) => {
    Object.assign(state, { winX: x, winY: y });
    setSize(width, height);
    draw();
  });
  const info = await vqrOverlay.getScreenInfo().catch(() => undefined);
  state.sf = info?.scaleFactor || 1;
  const bounds = await vqrOverlay.getBounds().catch(() => undefined);
  if (bounds) {
    Object.assign(state, { winX: bounds.x || 0, winY: bounds.y || 0 });
    setSize(Math.max(bounds.width, LEAST_WIDTH), Math.max(bounds.height, LEAST_HEIGHT));
  }
  draw();
}

setSize(600, 480);
vqrOverlay.setIgnoreMouse(true);
init().catch(error => {
  console.error('[Overlay] init error:', error);
  draw();
});
