// The assistant ball's window: transparent, above all others, and held at its bottom right corner while it grows and
// shrinks. Its size is never read back: at scales other than 100 % Windows reports a larger one, and the ball would
// grow or creep with every move.

import { type BrowserWindow, type Point, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { isLive } from '../../../common/live-window';
import { writeLog } from '../../../common/logger';
import { whole } from '../../../common/whole';
import { CLEAR, openTransparentWindow } from './transparent-window';

interface Ball {
  window: BrowserWindow;
  /** As last asked for. */
  size: { width: number; height: number };
  /** Where the bottom right corner stays. */
  corner: Point;
}

const BALL_SIZE = 80;
const MARGIN = 24;
const DISPLAY_CHANGES = ['display-added', 'display-removed', 'display-metrics-changed'] as const;

let ball: Ball | null = null;

/** From the pointer to the window's top left corner; the last drag's until the next one begins. */
let grip: Point = { x: 0, y: 0 };

const liveBall = () => (isLive(ball?.window) ? ball : null);

export const assistantBall = (): BrowserWindow | null => liveBall()?.window ?? null;

/** The nearest place where the whole window shows; one that is too large keeps its left and top edges. */
function insideWorkArea({ x, y }: Point, { width, height }: Ball['size']): Point {
  const { workArea } = screen.getPrimaryDisplay();
  return {
    x: Math.max(workArea.x, Math.min(workArea.x + workArea.width - width, x)),
    y: Math.max(workArea.y, Math.min(workArea.y + workArea.height - height, y)),
  };
}

function place({ window, size }: Ball, { x, y }: Point): void {
  const bounds = { x: whole(x), y: whole(y), width: whole(size.width), height: whole(size.height) };
  window.setBounds(bounds, false);
}

export function setAssistantBallBounds(width: unknown, height: unknown): void {
  const ball = liveBall();
  if (!ball || !Number.isFinite(width) || !Number.isFinite(height)) return;
  const size = { width: width as number, height: height as number };
  const wanted = { x: ball.corner.x - size.width, y: ball.corner.y - size.height };
  const position = insideWorkArea(wanted, size);
  ball.size = size;
  // The next size must not ask to grow past the same edge again.
  ball.corner = { x: position.x + size.width, y: position.y + size.height };
  place(ball, position);
}

/** A display that went or changed its scale must not take the ball along. */
const returnToScreen = () => {
  const size = liveBall()?.size;
  if (size) setAssistantBallBounds(size.width, size.height);
};

export function startDrag(): void {
  const window = assistantBall();
  if (!window) return;
  const [x, y] = window.getPosition() as [number, number];
  const pointer = screen.getCursorScreenPoint();
  grip = { x: x - pointer.x, y: y - pointer.y };
}

/** The pointer is read here, in the unit of the window's own place, so that the ball stays under it at any scale. */
export function drag(): void {
  const ball = liveBall();
  if (!ball) return;
  const pointer = screen.getCursorScreenPoint();
  const wanted = { x: Math.round(pointer.x + grip.x), y: Math.round(pointer.y + grip.y) };
  const position = insideWorkArea(wanted, ball.size);
  ball.corner = { x: position.x + ball.size.width, y: position.y + ball.size.height };
  place(ball, position);
}

/** Either way the page still hears where the pointer is, and can take the mouse back. */
export const letClicksThrough = (ignore: boolean) =>
  assistantBall()?.setIgnoreMouseEvents(ignore, { forward: true });

function openWindow(): BrowserWindow {
  return openTransparentWindow('assistant-ball.html', 'ball=1', {
    width: BALL_SIZE,
    height: BALL_SIZE,
    // Windows paints no title bar on an inactive tool window.
    type: 'toolbar',
    focusable: true,
  });
}

function createAssistantBall(): BrowserWindow {
  const existing = assistantBall();
  if (existing) return existing;

  const window = openWindow();
  const { workArea } = screen.getPrimaryDisplay();
  const corner = {
    x: workArea.x + workArea.width - MARGIN,
    y: workArea.y + workArea.height - MARGIN,
  };
  ball = { window, corner, size: { width: BALL_SIZE, height: BALL_SIZE } };
  letClicksThrough(true);
  // No level that Electron knows, and so above the taskbar, too.
  window.setAlwaysOnTop(true, 'top-most' as 'screen-saver');
  place(ball, { x: corner.x - BALL_SIZE, y: corner.y - BALL_SIZE });

  // Wipes the white title bar that Windows may paint when a frameless window loses the focus.
  const repaint = () => attempt(() => window.setBackgroundColor(CLEAR));
  window.on('blur', repaint);
  window.on('focus', repaint);
  window.on('show', repaint);
  for (const change of DISPLAY_CHANGES) screen.on(change as 'display-added', returnToScreen);
  window.once('closed', () => {
    for (const change of DISPLAY_CHANGES) screen.off(change as 'display-added', returnToScreen);
    if (ball?.window === window) ball = null;
  });
  writeLog('信息', 'AssistantBall', '悬浮助手球窗口已创建');
  return window;
}

/** The ball comes up beside what the user is doing and leaves them the keyboard. */
export function showAssistantBall(): void {
  const window = createAssistantBall();
  if (!window.isVisible()) window.showInactive();
  window.moveTop();
}

export const hideAssistantBall = () => assistantBall()?.hide();

/** Answers whether the ball shows now. */
export function toggleAssistantBall(): boolean {
  if (assistantBall()?.isVisible()) {
    hideAssistantBall();
    return false;
  }
  showAssistantBall();
  return true;
}

export const closeAssistantBall = () => assistantBall()?.destroy();
