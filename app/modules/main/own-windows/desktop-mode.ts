// Desktop mode: the main window makes room at its right side, where the overlay ruler is docked and follows it.
import type { BrowserWindow, Rectangle } from 'electron';
import { attempt } from '../../../common/attempt';
import { isLive } from '../../../common/live-window';
import { writeLog } from '../../../common/logger';
import { createOverlay, hideOverlay, moveOverlay, placeOverlay } from './overlay-window';

const STRIP_WIDTH = 400;
const LEAST_MAIN_WIDTH = 960;

interface DesktopMode {
  /** Where the main window goes back to. */
  bounds: Rectangle;
  follow(): void;
}

/** None outside desktop mode. */
let mode: DesktopMode | null = null;

export function enterDesktopMode(mainWindow: BrowserWindow, workspaceWidth: unknown) {
  if (!isLive(mainWindow)) return { success: false as const, error: '主窗口不存在' };
  if (mode) {
    writeLog('信息', '桌面模式', '已在桌面模式中，忽略重复进入');
    return { success: false as const, error: '已在桌面模式中' };
  }
  const bounds = mainWindow.getBounds();
  const stripWidth = Number(workspaceWidth) || STRIP_WIDTH;
  const mainWidth = Math.max(Math.round(bounds.width - stripWidth), LEAST_MAIN_WIDTH);
  const follow = () => {
    const { x, y } = mainWindow.getBounds();
    moveOverlay(x + mainWidth, y);
  };
  mode = { bounds, follow };
  mainWindow.setBounds({ ...bounds, width: mainWidth });
  createOverlay(mainWindow);
  placeOverlay({ ...bounds, x: bounds.x + mainWidth, width: bounds.width - mainWidth });
  mainWindow.on('move', follow);
  writeLog('信息', '桌面模式', `进入：主窗口收缩到 ${mainWidth}px，Overlay吸附右侧`);
  return { success: true as const };
}

export function exitDesktopMode(mainWindow: BrowserWindow) {
  hideOverlay();
  if (mode && isLive(mainWindow)) {
    const { bounds, follow } = mode;
    mainWindow.off('move', follow);
    attempt(() => mainWindow.setBounds(bounds));
  }
  mode = null;
  writeLog('信息', '桌面模式', '退出：主窗口恢复原始尺寸');
  return { success: true as const };
}

/** The main window has gone, and its place with it. */
export function forgetDesktopMode(): void {
  mode = null;
}
