// The sheet over the whole display on which a frame is drawn: from where Ctrl goes down to where it is let go.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId, showMarkup } from '../elements';

declare const recorder: RecorderChannels<'region-picker'>;

const MIN_SIZE = 8;
const SIZE_GAP = 6;
const SIZE_HEIGHT = 20;
const FROZEN_TIP =
  '已<b>定格</b>屏幕（对齐微信截图）· 按住 <b>Ctrl</b> 框住目标 · 松开完成 · <b>Esc / 右键</b>取消';

interface Point {
  x: number;
  y: number;
}

const [photo, tip, band, size] = [byId<HTMLImageElement>('photo'), byId('tip'), byId('band'), byId('size')];

/** Unknown until it has moved over the window. */
let pointer: Point | undefined;
let start: Point | undefined;

const frameBetween = (a: Point, b: Point) => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.abs(a.x - b.x),
  h: Math.abs(a.y - b.y),
});

function showBand(shown: boolean): void {
  band.hidden = size.hidden = !shown;
}

function draw({ x, y, w, h }: ReturnType<typeof frameBetween>): void {
  Object.assign(band.style, { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
  const below = Math.min(y + h + SIZE_GAP, innerHeight - SIZE_HEIGHT);
  Object.assign(size.style, { left: `${x}px`, top: `${below}px` });
  size.textContent = `${w} × ${h}`;
  showBand(true);
}

window.addEventListener('mousemove', ({ clientX: x, clientY: y }) => {
  pointer = { x, y };
  const { left, right, bottom } = tip.getBoundingClientRect();
  tip.classList.toggle('aside', y < bottom && x > left && x < right);
  if (start) draw(frameBetween(start, pointer));
});

recorder.on('rpa-region-ctrl', down => {
  if (!pointer || down === Boolean(start)) return;
  if (start) finish(start, pointer);
  else begin(pointer);
});

function begin(point: Point): void {
  start = point;
  showBand(false);
}

/** The frame stays until the main process closes the window. One too small to be meant is drawn anew. */
function finish(from: Point, to: Point): void {
  start = undefined;
  const { x, y, w, h } = frameBetween(from, to);
  if (w < MIN_SIZE || h < MIN_SIZE) showBand(false);
  else {
    const frame = { x: Math.round(x), y: Math.round(y), w: Math.round(w), h: Math.round(h) };
    void recorder.invoke('rpa-region-picked', frame);
  }
}

recorder.on('rpa-region-freeze', screen => {
  if (!screen?.base64) return;
  photo.src = `data:image/png;base64,${screen.base64}`;
  photo.hidden = false;
  showMarkup(tip, FROZEN_TIP);
});

window.addEventListener('contextmenu', event => {
  event.preventDefault();
  void recorder.invoke('rpa-region-cancel');
});
