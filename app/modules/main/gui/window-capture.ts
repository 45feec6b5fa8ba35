// A picture of one named window, whole, with its title bar, on whichever display it lies.
import { type Display, type NativeImage, type Size, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { between, centreOf, encoded, physicalSizeOf, ratioOf } from './display-picture';
import { overlapOf, type Rectangle, rounded, sidesOf } from './rectangle';
import { type Grab, grabScreen } from './screen-grab';
import { mapForPhysPoint } from './screen-map';
import type { Monitor } from './system-calls';
import { coverOf, withoutBorders } from './window-check';
import {
  listMonitors,
  type ModelWindow,
  monitorAt,
  resolveTargetWindow,
  type TargetOptions,
  type TargetParams,
  toModelWindow,
  type WindowRecord,
} from './window-target';

/** Where a display lies on the virtual desktop, in pixels. */
interface Origin {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** How the display was chosen. */
type DisplayChoice =
  | { mode: 'MONITOR'; origin: Origin; monName: string; wantDisplayId: string | null; displays: number }
  | { mode: 'NO_DISPLAYS'; origin: Origin; monName: string; err: string }
  | { mode: 'NOMATCH'; count: number; all: Monitor[]; winCenter: { x: number; y: number } };

interface Context {
  window: ModelWindow | null;
  diagDisplay?: DisplayChoice;
}

export type WindowCapture = Context &
  (
    | {
        ok: true;
        /** PNG. */
        buf: Buffer;
        /** The window's place on the virtual desktop. */
        bounds: Rectangle;
        /** The part of it that the picture shows: what lies outside the display is missing. */
        shown: Rectangle;
        /** Its place within the display's picture. */
        image_bounds: Rectangle;
        size: Size;
        /** "full-screen" when the window has no size, and the whole display is shown. */
        fallback: '' | 'full-screen';
        error: '';
        hint: string;
      }
    | {
        ok: false;
        buf: null;
        bounds: null;
        fallback: '';
        error: string;
        hint: string;
        diag?: Record<string, unknown>;
      }
  );

/** Less is no picture but what Electron delivers when a capture goes wrong. */
const LEAST_SIDE = 8;

interface CaptureOptions extends TargetOptions {
  /** A wider picture is made smaller. */
  widest?: number;
}

export async function captureWindow(params: TargetParams, opts: CaptureOptions = {}): Promise<WindowCapture> {
  const target = resolveTargetWindow(params, { ...opts, requireExplicit: true });
  if (!target.ok) return failure({ window: null }, target.error, target.hint);
  const window = toModelWindow(target.window);
  if (target.window.isMinimized) return failure({ window }, 'WINDOW_MINIMIZED', minimizedHint(window));

  const diagDisplay = chooseDisplay(target.window.rect);
  const context = { window, diagDisplay };
  const primary = attempt(() => screen.getPrimaryDisplay());
  if (!primary) return failure(context, 'CAPTURE_FAILED', grabHint('screen-not-ready'));
  const { id, place } = shownDisplay(diagDisplay, primary);
  const grab = await grabScreen(primary, id, place);
  if (!grab.ok) return failure(context, 'CAPTURE_FAILED', grabHint(grab.reason));

  const ratio = {
    x: ratioOf(grab.size.width, place.width),
    y: ratioOf(grab.size.height, place.height),
  };
  const isFullScreen = window.rect.width === 0 || window.rect.height === 0;
  const part = isFullScreen ? { x: 0, y: 0, ...grab.size } : partOf(window.rect, place, ratio, grab.size);

  let picture: NativeImage;
  try {
    picture = isWhole(part, grab.size) ? grab.picture : grab.picture.crop(part);
  } catch (error) {
    return failure(context, 'CROP_FAILED', cropHint(messageOf(error, '未知').slice(0, 70)));
  }
  const size = picture.getSize();
  if (size.width < LEAST_SIDE || size.height < LEAST_SIDE) {
    return degenerate(context, { size, grab, place, ratio, part, rect: window.rect });
  }
  const { png, size: encodedSize } = await encoded(picture, opts.widest);
  const shown = placeOf(part, place, ratio);
  const cover = isFullScreen ? undefined : await coverOf(window).catch(() => undefined);
  const isCut = !isFullScreen && !isWithin(withoutBorders(window.rect), shown);
  return {
    ok: true,
    buf: png,
    bounds: isFullScreen ? place : window.rect,
    shown,
    image_bounds: part,
    size: encodedSize,
    window,
    fallback: isFullScreen ? 'full-screen' : '',
    error: '',
    hint: successHint(window, diagDisplay, grab.sources.length, { isFullScreen, isCut, cover }),
    diagDisplay,
  };
}

const failure = (context: Context, error: string, hint: string): WindowCapture & { ok: false } => ({
  ok: false,
  buf: null,
  bounds: null,
  fallback: '',
  error,
  hint,
  ...context,
});

/** The display that holds the window's centre. */
function chooseDisplay({ x, y, width, height }: WindowRecord['rect']): DisplayChoice {
  const winCenter = { x: x + Math.floor(width / 2), y: y + Math.floor(height / 2) };
  const monitors = listMonitors();
  const monitor = monitorAt(winCenter.x, winCenter.y, monitors);
  if (!monitor) return { mode: 'NOMATCH', count: monitors.length, all: monitors, winCenter };
  const origin = { x: monitor.x, y: monitor.y, w: monitor.width, h: monitor.height };
  try {
    const displays = screen.getAllDisplays().length;
    const { x: px, y: py } = centreOf(monitor);
    const id = mapForPhysPoint(px, py)?.d.id;
    const wantDisplayId = id === undefined ? null : String(id);
    return { mode: 'MONITOR', origin, monName: monitor.name, wantDisplayId, displays };
  } catch (error) {
    return { mode: 'NO_DISPLAYS', origin, monName: monitor.name, err: messageOf(error).slice(0, 60) };
  }
}

/** Which display is looked at, and where it lies: the primary one for a window whose centre is on none. */
function shownDisplay(choice: DisplayChoice, primary: Display): { id: string | null; place: Rectangle } {
  if (choice.mode === 'NOMATCH') {
    return { id: String(primary.id), place: { x: 0, y: 0, ...physicalSizeOf(primary) } };
  }
  const { x, y, w: width, h: height } = choice.origin;
  return { id: 'wantDisplayId' in choice ? choice.wantDisplayId : null, place: { x, y, width, height } };
}

/** The window's part of the display's picture, without what lies outside. */
function partOf(rect: Rectangle, display: Rectangle, ratio: { x: number; y: number }, size: Size): Rectangle {
  const left = Math.round((rect.x - display.x) * ratio.x);
  const top = Math.round((rect.y - display.y) * ratio.y);
  const x = between(left, 0, size.width - 2);
  const y = between(top, 0, size.height - 2);
  const width = between(left + Math.round(rect.width * ratio.x) - x, 2, size.width - x);
  const height = between(top + Math.round(rect.height * ratio.y) - y, 2, size.height - y);
  return { x, y, width, height };
}

/** Where on the virtual desktop a part of the display's picture lies. */
const placeOf = (part: Rectangle, display: Rectangle, ratio: { x: number; y: number }) =>
  rounded({
    x: display.x + part.x / ratio.x,
    y: display.y + part.y / ratio.y,
    width: part.width / ratio.x,
    height: part.height / ratio.y,
  });

const isWhole = (part: Rectangle, size: Size) => part.width === size.width && part.height === size.height;

const isWithin = (inner: Rectangle, outer: Rectangle) => {
  const common = overlapOf(inner, outer);
  return common !== undefined && sidesOf(common) === sidesOf(inner);
};

const minimizedHint = ({ title, hwnd }: ModelWindow) =>
  `窗口「${title}」已最小化，截不到内容。先 workspace_activate({hwnd:"${hwnd}"}) 还原它，再截图。`;

const grabHint = (reason: string) =>
  `截屏失败（${reason}）。${
    reason === 'screen-not-ready'
      ? '截图模块还没就绪，重试一次通常就好。'
      : '可先用全屏截图（不传 windowTitle）确认能不能截，再回来试按窗口截。'
  }`;

const cropHint = (reason: string) =>
  `裁剪窗口区域失败（${reason}）。窗口可能跨屏或部分在屏幕外，改用全屏截图兜底。`;

const times = ({ width, height }: Size) => `${width}×${height}`;

interface Strip {
  size: Size;
  grab: Grab & { ok: true };
  place: Rectangle;
  ratio: { x: number; y: number };
  part: Rectangle;
  rect: Rectangle;
}

/** Only the hint reaches the model, so it carries the diagnosis. */
function degenerate(context: Context, { size, grab, place, ratio, part, rect }: Strip): WindowCapture {
  const hint = [
    `截图退化（${times(size)}）。诊断：捕获图 ${times(grab.size)}`,
    `屏幕原点 ${JSON.stringify({ x: place.x, y: place.y, w: place.width, h: place.height })}`,
    `屏 ${JSON.stringify(context.diagDisplay).slice(0, 300)}`,
    `源 ${JSON.stringify(grab.sources).slice(0, 200)}`,
    `裁剪 ${times(part)} @(${part.x},${part.y})`,
    `窗口 rect ${JSON.stringify(rect)}。`,
  ];
  const { x, y, width: w, height: h } = part;
  return {
    ...failure(context, 'CAPTURE_DEGENERATE', hint.join('，')),
    diag: {
      finalSize: size,
      imgSize: grab.size,
      physRequested: grab.physical,
      ratio,
      crop: { x, y, w, h },
      windowRect: rect,
    },
  };
}

function successHint(
  { title, hwnd, rect }: ModelWindow,
  display: DisplayChoice,
  sources: number,
  { isFullScreen, isCut, cover }: { isFullScreen: boolean; isCut: boolean; cover: string | undefined },
): string {
  const name = 'monName' in display ? display.monName : display.mode;
  const id = 'wantDisplayId' in display ? display.wantDisplayId : null;
  const place = `「${title}」位置 (${rect.x},${rect.y})，大小 ${times(rect)}（含标题栏）。`;
  const cut = isCut
    ? `**它有一部分在这块屏幕外面，图里没有**。先 window_mgmt({action:"resize", hwnd:"${hwnd}", x, y, width, height}) 把它整个移进来，再截一次。`
    : '';
  const missing = [cover, cut].filter(Boolean).join('');
  const whole = missing
    ? `【${cover ? '窗口被挡住' : '只截到一部分'}】${place}${missing}`
    : `【已截到窗口】${place}**图里已经能看到整个窗口，不用再截别的区域**。`;
  return [
    isFullScreen ? `【窗口矩形无效，已退回全屏截图】窗口「${title}」rect 是空的。` : whole,
    '🔴 **`bounds` 是屏幕绝对坐标（和 rpa_uia 给的是同一套），点按钮直接用它的 `cx/cy`**；`image_bounds` 只是图片内部的偏移，**不要拿它当屏幕坐标**。',
    `要找具体按钮用 rpa_uia({hwnd:"${hwnd}"}) 拿控件坐标，比看图估更准。`,
    `[屏:${name} id=${id} 源=${sources}个]`,
  ].join(' ');
}
