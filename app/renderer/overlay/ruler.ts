// Draws the ruler: bands and ticks along two sides, and a grid, labelled with the physical coordinates beneath them.

/** In device-independent pixels, as the shell measures windows. */
export const state = {
  winX: 0,
  winY: 0,
  winW: 600,
  winH: 480,
  /** Of the primary display, whatever display the window is on. */
  sf: 1,
  rulerW: 36,
  gridStep: 50,
};

const LEAST_SIDE = 100;
const WIDEST_RULER = 36;
const NARROW_WINDOW = 400;
const MAJOR_TICK = 0.7;
const MINOR_TICK = 0.45;
const MONOSPACE = 'monospace';

const canvas = document.getElementById('cvs') as HTMLCanvasElement;
const context = canvas.getContext('2d')!;

const white = (opacity: number) => `rgba(255, 255, 255, ${opacity})`;
const black = (opacity: number) => `rgba(0, 0, 0, ${opacity})`;

export function setSize(width: number, height: number): void {
  state.winW = Math.max(width || 0, LEAST_SIDE);
  state.winH = Math.max(height || 0, LEAST_SIDE);
  state.gridStep = state.winW < NARROW_WINDOW ? 25 : 50;
  state.rulerW = Math.min(WIDEST_RULER, Math.round(0.08 * Math.min(state.winW, state.winH)));
  canvas.style.width = `${state.winW}px`;
  canvas.style.height = `${state.winH}px`;
  canvas.width = state.winW * devicePixelRatio;
  canvas.height = state.winH * devicePixelRatio;
}

const physicalX = (x: number) => Math.round((state.winX + x) * state.sf);
const physicalY = (y: number) => Math.round((state.winY + y) * state.sf);

/** From the first place to the last one, a step apart. */
function places(first: number, last: number, step: number): number[] {
  const found: number[] = [];
  for (let place = first; place <= last; place += step) found.push(place);
  return found;
}

function line(...points: [x: number, y: number][]): void {
  context.beginPath();
  for (const [x, y] of points) context.lineTo(x, y);
  context.stroke();
}

function label(text: number, x: number, y: number): void {
  context.strokeStyle = black(0.7);
  context.lineWidth = 3;
  context.strokeText(`${text}`, x, y);
  context.fillStyle = 'white';
  context.fillText(`${text}`, x, y);
}

function drawRulers(): void {
  const { winW, winH, rulerW, gridStep } = state;
  const first = Math.ceil(rulerW / gridStep) * gridStep;
  const isMajor = (place: number) => place % (2 * gridStep) === 0;
  const lengthAt = (place: number) => rulerW * (isMajor(place) ? MAJOR_TICK : MINOR_TICK);
  const useTickPen = () => Object.assign(context, { strokeStyle: white(0.85), lineWidth: 1.5 });
  context.font = `bold ${rulerW < 30 ? 9 : 11}px ${MONOSPACE}`;

  Object.assign(context, { textAlign: 'center', textBaseline: 'bottom' });
  for (const x of places(first, winW - rulerW, gridStep)) {
    const end = winH - lengthAt(x);
    useTickPen();
    line([x, winH], [x, end]);
    if (isMajor(x)) label(physicalX(x), x, end - 3);
  }

  Object.assign(context, { textAlign: 'right', textBaseline: 'middle' });
  for (const y of places(first, winH - rulerW, gridStep)) {
    const end = lengthAt(y);
    useTickPen();
    line([0, y], [end, y]);
    if (!isMajor(y)) continue;
    const text = physicalY(y);
    // A long number would lose its first digit at the window's edge.
    label(text, Math.max(end - 4, context.measureText(`${text}`).width + 1), y);
  }
}

function drawGrid(): void {
  const { winW, winH, rulerW, gridStep } = state;
  const columns = places(rulerW, winW, gridStep);
  const rows = places(rulerW, winH, gridStep);

  Object.assign(context, { strokeStyle: white(0.25), lineWidth: 0.5 });
  for (const x of columns) line([x, rulerW], [x, winH]);
  for (const y of rows) line([rulerW, y], [winW, y]);

  Object.assign(context, { strokeStyle: white(0.45), lineWidth: 0.8 });
  for (const x of columns) {
    for (const y of rows) {
      line([x - 3, y], [x + 3, y]);
      line([x, y - 3], [x, y + 3]);
    }
  }

  Object.assign(context, {
    font: `bold 10px ${MONOSPACE}`,
    textAlign: 'center',
    textBaseline: 'middle',
  });
  const centres = (starts: number[], end: number) =>
    starts.map(start => start + gridStep / 2).filter(centre => centre < end);
  drawPlaces(centres(columns, winW), centres(rows, winH));
}

const PLATE_MARGIN = 6;
/** Numbers that are narrowed further can't be read. */
const TIGHTEST = 1.3;

/** Long numbers are narrowed, and leave out columns where that isn't enough: they would cover each other's ends. */
function drawPlaces(columns: number[], rows: number[]): void {
  const { gridStep } = state;
  const textAt = (x: number, y: number) => `${physicalX(x)},${physicalY(y)}`;
  const widthOf = (text: string) => context.measureText(text).width;
  const widest = Math.max(...columns.flatMap(x => rows.map(y => widthOf(textAt(x, y)))));
  const span = Math.ceil((widest + PLATE_MARGIN) / (TIGHTEST * gridStep));
  for (const x of columns.filter((_, index) => index % span === 0)) {
    for (const y of rows) {
      const text = textAt(x, y);
      const width = Math.min(widthOf(text), span * gridStep - PLATE_MARGIN);
      const plate = width + PLATE_MARGIN;
      context.fillStyle = black(0.45);
      context.fillRect(x - plate / 2, y - 7, plate, 14);
      context.fillStyle = white(0.9);
      context.fillText(text, x, y, width);
    }
  }
}

export function draw(): void {
  const { winW, winH, rulerW } = state;
  context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
  context.clearRect(0, 0, winW, winH);
  // Dark enough to read over light windows.
  context.fillStyle = black(0.88);
  context.fillRect(0, 0, rulerW, winH);
  context.fillRect(0, winH - rulerW, winW, rulerW);
  Object.assign(context, { strokeStyle: 'rgba(59, 130, 246, 0.6)', lineWidth: 3 });
  context.strokeRect(2, 2, winW - 4, winH - 4);
  drawRulers();
  drawGrid();
}
