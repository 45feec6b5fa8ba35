// The numbered elements of the latest observation, so that a click can name one by its number. Each conversation has its
// own: another one that observes meanwhile would send its clicks to another window.
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { isInSight, type Rectangle, rounded, sidesOf } from './rectangle';
import { displayPlaces } from './screen-map';
import { listWindows, type ModelWindow, toModelWindow, topLevelWindow, windowsTitled } from './window-target';

export interface CachedElement {
  id: number;
  /** False without a usable place. */
  clickable: boolean;
  name: string;
  controlType: string;
  className: string;
  /** Where to click, in physical pixels of the virtual desktop. */
  cx: number;
  cy: number;
  rect: Rectangle | null;
}

export type Lookup =
  | { ok: true; item: CachedElement; ageMs: number; seenIn: Observed }
  | {
      ok: false;
      error: 'NO_CACHE' | 'EXPIRED' | 'SCROLLED' | 'WINDOW_MOVED' | 'OUT_OF_RANGE' | 'NOT_CLICKABLE';
      hint: string;
      item?: CachedElement;
      ageMs?: number;
    };

/** What was looked at. */
export interface Observed {
  /** Those that were meant, as they lay then; none when it was the whole screen. */
  windows: ModelWindow[];
  /** The handles of all that were open then, theirs and those of others. */
  open: string[];
}

export const TTL_MS = 30_000;
export const MAX_ITEMS = 300;
const SAMPLE = 10;
const NAME_LENGTH = 20;

interface Observation {
  at: number;
  windowTitle: string;
  seenIn: Observed;
  items: CachedElement[];
  /** Whether the wheel has been turned since. */
  isScrolled?: boolean;
}

const observations = new Map<string, Observation>();

/**
 * What an observation of this window, or of all whose title contains the text, looks at. To be asked before it begins:
 * a window that moves meanwhile isn't where its elements were.
 */
export function observedBy({ hwnd, windowTitle }: { hwnd?: unknown; windowTitle?: unknown }): Observed {
  const [handle, title] = [textOf(hwnd).trim(), textOf(windowTitle).trim()];
  if (!handle && !title) return NOTHING;
  const all = listWindows();
  const meant = handle ? all.filter(window => window.hwnd === handle) : windowsTitled(all, title);
  return { windows: meant.map(window => toModelWindow(window)), open: all.map(window => window.hwnd) };
}

const NOTHING: Observed = { windows: [], open: [] };

/** Answers how many of the elements can be clicked. Without any the conversation's observation before stays. */
export const store = (
  controls: unknown,
  windowTitle?: unknown,
  seenIn = NOTHING,
  conversation = '',
): number =>
  attempt(() => {
    if (!Array.isArray(controls) || controls.length === 0) return 0;
    const displays = displayPlaces();
    // An entry that is no record has no place but keeps its number.
    const items = controls
      .filter(Boolean)
      .slice(0, MAX_ITEMS)
      .map((control, index) => cached(control, index, displays));
    observations.delete(conversation);
    if (items.length) {
      observations.set(conversation, { at: Date.now(), windowTitle: textOf(windowTitle), seenIn, items });
    }
    return items.filter(({ clickable }) => clickable).length;
  }, 0);

const textOf = (value: unknown) => String(value ?? '');
const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

function cached(control: Record<string, unknown>, index: number, displays: Rectangle[]): CachedElement {
  const { element_id, cx, cy, name, controlType, className } = control;
  const rect = rectangleOf(control);
  const own = isFiniteNumber(cx) && isFiniteNumber(cy) ? { cx, cy } : null;
  const centre = [own, centreOf(rect)].find(place => place && isInSight(place.cx, place.cy, displays));
  return {
    id: isFiniteNumber(element_id) && element_id > 0 ? element_id : index + 1,
    clickable: Boolean(centre),
    name: textOf(name),
    controlType: textOf(controlType),
    className: textOf(className),
    ...(centre ?? { cx: 0, cy: 0 }),
    rect,
  };
}

/** A control's place, whichever way its lister writes it. */
export function rectangleOf({ rect, x, y, w, h }: Record<string, unknown>): Rectangle | null {
  if (isRecord(rect)) {
    const side = (name: keyof Rectangle) => (Number.isFinite(Number(rect[name])) ? Number(rect[name]) : 0);
    return { x: side('x'), y: side('y'), width: side('width'), height: side('height') };
  }
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(w) || !isFiniteNumber(h)) return null;
  return w > 0 && h > 0 ? rounded({ x, y, width: w, height: h }) : null;
}

const centreOf = (rect: Rectangle | null) =>
  rect && rect.width > 0 && rect.height > 0
    ? { cx: Math.round(rect.x + rect.width / 2), cy: Math.round(rect.y + rect.height / 2) }
    : null;

/** The element of this number, or why there is none and what the model does then. */
export function get(id: unknown, conversation = ''): Lookup {
  const observation = observations.get(conversation);
  if (!observation) {
    return {
      ok: false,
      error: 'NO_CACHE',
      hint: '还没有观察结果。请先调用 rpa_uia 枚举控件，再用返回的 id 点击。',
    };
  }
  const ageMs = Date.now() - observation.at;
  if (ageMs > TTL_MS) {
    observations.delete(conversation);
    return {
      ok: false,
      error: 'EXPIRED',
      ageMs,
      hint: `编号已过期（${Math.round(ageMs / 1000)} 秒前观察的，有效期 ${TTL_MS / 1000} 秒）。界面可能已经变了，请重新调用 rpa_uia 拿新编号；或直接用 x/y 坐标点。`,
    };
  }
  const { items, isScrolled, seenIn } = observation;
  if (isScrolled) {
    return {
      ok: false,
      error: 'SCROLLED',
      ageMs,
      hint: '观察之后滚动过，原来的位置上现在可能是别的东西，所以什么都没有点。请重新调用 rpa_uia 拿新编号。',
    };
  }
  const item = items.find(element => element.id === Number(id));
  if (!item) {
    const ids = items.map(element => element.id);
    return {
      ok: false,
      error: 'OUT_OF_RANGE',
      hint: `编号 ${id} 不存在，当前缓存里编号范围是 ${Math.min(...ids)}~${Math.max(...ids)}。请重新调用 rpa_uia 拿新编号。`,
    };
  }
  if (!item.clickable) {
    return {
      ok: false,
      error: 'NOT_CLICKABLE',
      item,
      hint: `编号 ${item.id}「${item.name.slice(0, NAME_LENGTH)}」没有有效坐标，点不了。换一个有坐标的编号，或用 rpa_uia 的 includeFull 重新枚举拿完整矩形。`,
    };
  }
  const moved = seenIn.windows.find(hasMoved);
  if (moved) {
    return {
      ok: false,
      error: 'WINDOW_MOVED',
      item,
      hint: `「${moved.title}」在观察之后移动过、改过大小或已经关闭，原来的位置上现在可能是别的东西，所以什么都没有点。请重新调用 rpa_uia 拿新编号。`,
    };
  }
  // What lies outside of them was seen on the screen, whoever it belongs to.
  const windows = seenIn.windows.filter(({ rect }) => isInSight(item.cx, item.cy, [rect]));
  return { ok: true, item, ageMs, seenIn: { ...seenIn, windows } };
}

function hasMoved({ hwnd, rect }: ModelWindow): boolean {
  const now = toModelWindow(topLevelWindow(hwnd))?.rect;
  return !now || sidesOf(now) !== sidesOf(rect);
}

/** The numbers are no longer good: something else may lie wherever the elements were. */
export function noteScroll(): void {
  for (const observation of observations.values()) observation.isScrolled = true;
}

/** For diagnosis: the observation with its first elements. */
export function snapshot(conversation = '') {
  const observation = observations.get(conversation);
  if (!observation) return null;
  const { at, windowTitle, items } = observation;
  return { ageMs: Date.now() - at, windowTitle, count: items.length, items: items.slice(0, SAMPLE) };
}

export const clear = () => observations.clear();
