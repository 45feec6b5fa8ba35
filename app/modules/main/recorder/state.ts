// All that the recorder's modules share while it runs: one record that each reads and writes directly, and the small
// helpers that need no other of them.
import { join } from 'node:path';
import { app, type BrowserWindow, type Rectangle, screen } from 'electron';
import { push } from '../../../channels';
import type { RecordingEvent, RecordingEvents } from '../../../channels/recorder';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isLive } from '../../../common/live-window';
import type { Region, UiaElement } from '../../../common/recorded-script';
import { logStep } from '../gui/debug-log';
import {
  getMaps,
  logicalToPhysRect,
  mapForPhysPoint,
  physToLogicalRect,
  type ScreenMap,
} from '../gui/screen-map';
import type { Point } from '../gui/system-calls';
import type {
  PendingAnchor,
  PendingRecording,
  PendingScroll,
  PointHelper,
  RecordingSession,
  WaitChain,
  WindowLock,
} from './records';

interface RecorderState {
  _mainWindow: BrowserWindow | null;
  /** Nobody records while it is null. */
  _session: RecordingSession | null;
  _pendingSession: PendingRecording | null;
  /** The running session continues the pending recording. */
  _editingAppend: boolean;
  /** The latest session has ended, and its last keys are still on their way. */
  _stopping: boolean;

  _panel: BrowserWindow | null;
  /** As Electron places windows. */
  _panelBounds: Rectangle | null;

  _uiaProc: PointHelper | null;
  /** A question is open, and no other is asked meanwhile. */
  _uiaPending: boolean;
  /** Where the pointer went meanwhile. */
  _uiaNext: Point | null;
  _uiaResetTimer: NodeJS.Timeout | null;
  _uiaLastKill: number;
  _uiaCursorCb: ((point: Point | null) => void) | null;
  _uiaCursorTimer: NodeJS.Timeout | null;
  /** What lies under the pointer, and since when that is known. */
  _currentHoverElement: UiaElement | null;
  _hoverElementTime: number;
  /** Answers in a row that named nothing. */
  _emptyStreak: number;

  _highlightWin: BrowserWindow | null;
  _highlightHwnd: string | null;
  _inputWin: BrowserWindow | null;
  _inputWinOpen: boolean;
  _inputElement: UiaElement | null;
  _keycapWin: BrowserWindow | null;
  _keycapPos: Point;

  _ctrlDown: boolean;
  /** Shift is down and nothing else has happened since. */
  _shiftNaked: boolean;
  /** The same of Ctrl. */
  _ctrlNaked: boolean;
  _ctrlMenuWin: BrowserWindow | null;
  _menuOpen: boolean;
  _ctrlMenuPos: Point;
  /** Settings that Ctrl confirms. */
  _scrollCfgOpen: boolean;
  _notifyCfgOpen: boolean;
  _pendingScroll: PendingScroll | null;

  /** What the next frame on the screen is for. */
  _pendingOcrRegion: boolean;
  _pendingImageRegion: boolean;
  _pendingOcrWin: WindowLock | null;
  _pendingAnchorWin: WindowLock | null;
  /** The guided steps go on after it. */
  _pendingFromCustom: boolean;
  _pendingAnchorForOcr:
    | (Pick<PendingAnchor, 'result'> & { action: 'ocr' | 'image'; win: WindowLock | null })
    | null;
  _pendingAnchorAct: PendingAnchor | null;
  _pendingWait: WaitChain | null;
}

export const S: RecorderState = {
  _mainWindow: null,
  _session: null,
  _pendingSession: null,
  _editingAppend: false,
  _stopping: false,

  _panel: null,
  _panelBounds: null,

  _uiaProc: null,
  _uiaPending: false,
  _uiaNext: null,
  _uiaResetTimer: null,
  _uiaLastKill: 0,
  _uiaCursorCb: null,
  _uiaCursorTimer: null,
  _currentHoverElement: null,
  _hoverElementTime: 0,
  _emptyStreak: 0,

  _highlightWin: null,
  _highlightHwnd: null,
  _inputWin: null,
  _inputWinOpen: false,
  _inputElement: null,
  _keycapWin: null,
  _keycapPos: { x: 0, y: 0 },

  _ctrlDown: false,
  _shiftNaked: false,
  _ctrlNaked: false,
  _ctrlMenuWin: null,
  _menuOpen: false,
  _ctrlMenuPos: { x: 0, y: 0 },
  _scrollCfgOpen: false,
  _notifyCfgOpen: false,
  _pendingScroll: null,

  _pendingOcrRegion: false,
  _pendingImageRegion: false,
  _pendingOcrWin: null,
  _pendingAnchorWin: null,
  _pendingFromCustom: false,
  _pendingAnchorForOcr: null,
  _pendingAnchorAct: null,
  _pendingWait: null,
};

/** The size of an anchor image, unless a person framed another one. */
export const ANCHOR_W = 60;
export const ANCHOR_H = 30;
/** How far around it an anchor is searched. */
export const ANCHOR_SEARCH_PAD_X = 160;
export const ANCHOR_SEARCH_PAD_Y = 100;
/** The click that started a recording is no part of it. */
export const IGNORE_FIRST_MS = 700;
export const RPA_CODE_VERSION = 'ctrl-hold-menu-2026-07-19';
/** While this file exists, the input hook keeps the menu's keys from other programs. */
export const _MENU_FLAG = join(app.getPath('userData'), '.rpa_menu_open.flag');

const TRAY_WIDTH = 420;
const TRAY_HEIGHT = 64;
/** How much of a display's lower edge is taken for the taskbar, as Electron measures it. */
const TRAY_BAND = 60;

function loadRobot(): typeof import('robotjs') | null {
  try {
    return require('robotjs');
  } catch (error) {
    console.warn(`[RPA] 键鼠模拟库加载失败，录制功能不可用，程序照常启动: ${messageOf(error)}`);
    return null;
  }
}

/** Presses keys and turns the wheel. A machine without it can't record. */
export const robot = loadRobot();

/** Tells the main window and the control panel. A window that opens later asks for itself. */
export function _emit<E extends keyof RecordingEvents>(event: E, data: RecordingEvents[E]): void {
  for (const window of [S._mainWindow, S._panel]) {
    attempt(() => {
      if (isLive(window)) push(window.webContents, 'rpa-recording-event', { event, data } as RecordingEvent);
    });
  }
}

export const _debugLog = (line: string): void => logStep(` ${line}`);

export const _minimizeMainWindow = (): void =>
  attempt(() => {
    const window = S._mainWindow;
    if (isLive(window) && !window.isMinimized()) window.minimize();
  });

export const _restoreMainWindow = (): void =>
  attempt(() => {
    const window = S._mainWindow;
    if (!isLive(window)) return;
    if (window.isMinimized()) window.restore();
    window.show();
  });

export {
  getMaps as _screenMaps,
  logicalToPhysRect as _logicalToPhysRect,
  mapForPhysPoint as _displayMapForPhysPoint,
  physToLogicalRect as _physToLogicalRect,
};

/** One text for a window's handle, which some report with a sign and others with 64 bits. */
export function _normHwnd(handle: unknown): string {
  const text = String(handle ?? '');
  return text.trim() ? attempt(() => String(BigInt.asUintN(32, BigInt(text))), text) : text;
}

export const _panelHwnd = (): string | null =>
  attempt(
    () => (isLive(S._panel) ? _normHwnd(S._panel.getNativeWindowHandle().readBigInt64LE()) : null),
    null,
  );

/** Its edges belong to the panel. */
export function _isInPanelPhys(px: number, py: number): boolean {
  if (!S._panelBounds) return false;
  const { x, y, width, height } = S._panelBounds;
  const panel = logicalToPhysRect(x, y, width, height);
  return (
    panel !== null && px >= panel.x && px <= panel.x + panel.w && py >= panel.y && py <= panel.y + panel.h
  );
}

/** Whether a point lies where Windows has its taskbar, at the lower edge of a display. */
export function _isTray(absX: number, absY: number): boolean {
  const map = mapForPhysPoint(absX, absY);
  return map !== null && absY > map.physY + map.physH - (TRAY_BAND * map.physH) / map.dipH;
}

function trayCorner(map: ScreenMap | null | undefined): Point {
  if (map) return { x: map.physX + map.physW, y: map.physY + map.physH };
  const { size, scaleFactor } = screen.getPrimaryDisplay();
  return { x: size.width * scaleFactor, y: size.height * scaleFactor };
}

/** Where to look for an icon of the taskbar: the lower right corner of the display that has the point. */
export function _trayRegionFor(absX?: number | null, absY?: number | null): Region {
  const { x, y } = trayCorner(absX == null || absY == null ? getMaps()[0] : mapForPhysPoint(absX, absY));
  return {
    x: Math.round(x - TRAY_WIDTH),
    y: Math.round(y - TRAY_HEIGHT),
    width: TRAY_WIDTH,
    height: TRAY_HEIGHT,
  };
}

const cloneArea = (area: UiaElement['rect'] | undefined) =>
  area ? { x: area.x, y: area.y, w: area.w, h: area.h } : null;

/** Keeps what names an element and drops whatever else a helper reports of it. */
export function _cloneElement(
  element: Partial<UiaElement> | null | undefined,
  windowTitle?: string,
): UiaElement | null {
  if (!element) return null;
  return {
    name: element.name || '',
    controlType: element.controlType || '',
    processId: element.processId || 0,
    hwnd: element.hwnd || '',
    automationId: element.automationId || '',
    className: element.className || '',
    path: Array.isArray(element.path) ? [...element.path] : [],
    rect: cloneArea(element.rect),
    windowHwnd: element.windowHwnd || '',
    windowRect: cloneArea(element.windowRect),
    windowTitle: windowTitle || element.windowTitle || '',
  };
}
