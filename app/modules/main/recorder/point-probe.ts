// Asks which element of another program lies at a point, and keeps the red frame on the one under the pointer.
import { screen } from 'electron';
import { attempt } from '../../../common/attempt';
import type { Area, UiaElement } from '../../../common/recorded-script';
import { lineReader } from '../files/line-reader';
import { type HelperProcess, spawnUia } from '../gui/native-host';
import type { Point } from '../gui/system-calls';
import { _hideOverlay, _showHighlight } from './highlight';
import type { PointHelper } from './records';
import * as customMode from './rpa-custom-mode';
import * as regionPicker from './rpa-region-picker';
import { _cloneElement, _normHwnd, _panelHwnd, _physToLogicalRect, S } from './state';

/** How long an answer may take: longer while the helper comes up. */
const ANSWER_MS = 1200;
const FIRST_ANSWER_MS = 4000;
const COMING_UP_MS = 6000;
const BETWEEN_KILLS_MS = 5000;
/** The pointer's own frame lets the mouse through, and now and then the helper finds nothing there. */
const EMPTY_ANSWERS = 3;
const WHOLE_SCREEN = 0.9;

/** One that can't run here would else be started at every move. */
const BETWEEN_STARTS_MS = 1000;

let lastStart = 0;

const say = (helper: HelperProcess, line: string) => helper.stdin.write(`${line}\n`);

export function _startUIA(): void {
  stopProbe();
  lastStart = Date.now();
  const helper: PointHelper = Object.assign(spawnUia(), { _bornAt: Date.now() });
  S._uiaProc = helper;
  helper.stdout.on(
    'data',
    lineReader(line => {
      if (S._uiaProc === helper) onAnswer(line.trimEnd());
    }),
  );
  helper.stderr.resume();
  const forget = () => {
    if (S._uiaProc === helper) stopProbe();
  };
  helper.on('exit', forget);
  helper.on('error', forget);
}

export function stopProbe(): void {
  S._uiaProc?.kill();
  S._uiaProc = null;
  S._uiaNext = null;
  forgetQuestion();
}

function forgetQuestion(): void {
  if (S._uiaResetTimer) clearTimeout(S._uiaResetTimer);
  S._uiaResetTimer = null;
  S._uiaPending = false;
}

/** The frame follows the pointer until a window is chosen, and never lies over a menu or a photo of the screen. */
const isHovering = () =>
  S._session !== null &&
  (!customMode.isActive() || customMode.isPickingWindow()) &&
  !regionPicker.isPicking() &&
  !S._menuOpen;

/** One question at a time: of the places that the pointer passes meanwhile only the last counts. */
export function _onMove(x: number, y: number): void {
  if (!isHovering()) return;
  if (!S._uiaProc) {
    if (Date.now() - lastStart >= BETWEEN_STARTS_MS) _startUIA();
    return;
  }
  if (S._uiaPending) {
    S._uiaNext = { x, y };
    return;
  }
  S._uiaPending = true;
  const isNew = Date.now() - S._uiaProc._bornAt < COMING_UP_MS;
  S._uiaResetTimer = setTimeout(giveUp, isNew ? FIRST_ANSWER_MS : ANSWER_MS);
  say(S._uiaProc, `POINT ${x} ${y}`);
}

/** A helper that hangs is replaced at the next move, but not again and again. */
function giveUp(): void {
  forgetQuestion();
  if (Date.now() - S._uiaLastKill < BETWEEN_KILLS_MS) return;
  S._uiaLastKill = Date.now();
  S._uiaProc?.kill('SIGKILL');
  S._uiaProc = null;
}

function onAnswer(line: string): void {
  if (line.startsWith('ELEM|')) {
    forgetQuestion();
    _onElement(elementIn(line));
    const next = S._uiaNext;
    S._uiaNext = null;
    if (next) _onMove(next.x, next.y);
  } else if (line.startsWith('CUR|')) {
    const [x, y] = line
      .split('|')
      .slice(1)
      .map(part => Number.parseInt(part, 10));
    S._uiaCursorCb?.(Number.isFinite(x) && Number.isFinite(y) ? { x: x!, y: y! } : null);
  }
}

function elementIn(line: string): UiaElement | null {
  const element = attempt(() => JSON.parse(line.slice('ELEM|'.length)) as UiaElement, null);
  return element?.rect && (element.rect.w > 0 || element.rect.h > 0) ? element : null;
}

export function _onElement(element: UiaElement | null): void {
  if (!S._session) {
    _hideOverlay();
    return;
  }
  // An answer may come after Ctrl has chosen a window, whose frame must stay.
  if (S._ctrlDown || !isHovering()) return;
  if (!element?.rect) {
    rememberHover(null);
    if (++S._emptyStreak === EMPTY_ANSWERS) _hideOverlay();
    return;
  }
  if (_normHwnd(element.hwnd) === S._highlightHwnd) {
    S._emptyStreak = 0;
    return;
  }
  if (isOwn(element) || coversScreen(element.rect)) {
    _hideOverlay();
    return;
  }
  S._emptyStreak = 0;
  rememberHover(_cloneElement(element));
  _showHighlight(element as UiaElement & { rect: Area }, false);
}

function rememberHover(element: UiaElement | null): void {
  S._currentHoverElement = element;
  S._hoverElementTime = Date.now();
}

function isOwn({ processId, hwnd, windowHwnd }: UiaElement): boolean {
  const panel = _panelHwnd();
  const isPanel = panel !== null && [hwnd, windowHwnd].map(_normHwnd).includes(panel);
  return isPanel || _ownPids().includes(processId);
}

/** Windows counts a window to the program that opened it, whatever process draws its page. */
export const _ownPids = (): number[] => [process.pid];

/** Such as the desktop itself. */
export const coversScreen = (rect: Area): boolean =>
  attempt(() => {
    const { x, y, width, height } = _physToLogicalRect(rect);
    const centre = { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
    const { bounds } = screen.getDisplayNearestPoint(centre);
    const area = bounds.width * bounds.height;
    return area > 0 && width * height >= WHOLE_SCREEN * area;
  }, false);

/** Asks a helper of its own, which ends with the answer. */
export const _queryElementAsync = (px: number, py: number, timeoutMs = 700) =>
  new Promise<UiaElement | null>(resolve => {
    const helper = spawnUia();
    const finish = (element: UiaElement | null) => {
      clearTimeout(timer);
      helper.kill('SIGKILL');
      resolve(element);
    };
    const timer = setTimeout(finish, timeoutMs, null);
    const onLine = (line: string) => {
      const element = line.startsWith('ELEM|') ? elementIn(line) : null;
      if (element) finish(element);
    };
    helper.stdout.on('data', lineReader(onLine));
    helper.stderr.resume();
    helper.on('error', () => finish(null));
    helper.on('close', () => finish(null));
    helper.stdin.end(`POINT ${Math.round(px)} ${Math.round(py)}\n`);
  });

/** Where the resident helper sees the pointer. */
export const _queryCursorSync = (timeoutMs = 400) =>
  new Promise<Point | null>(resolve => {
    if (!S._uiaProc) {
      resolve(null);
      return;
    }
    const finish = (point: Point | null) => {
      if (S._uiaCursorTimer) clearTimeout(S._uiaCursorTimer);
      S._uiaCursorCb = S._uiaCursorTimer = null;
      resolve(point);
    };
    S._uiaCursorCb = finish;
    S._uiaCursorTimer = setTimeout(finish, timeoutMs, null);
    say(S._uiaProc, 'CUR');
  });
