// Brings the running program forward when the user starts it again.
import { app } from 'electron';
import { writeLog } from '../modules/main/logger';
import { liveMainWindow } from './shared-windows';

export function focusOnSecondStart(): void {
  app.on('second-instance', () => {
    writeLog('信息', '启动', '检测到重复启动，聚焦已有窗口');
    const window = liveMainWindow();
    if (!window) return;
    try {
      if (window.isMinimized()) window.restore();
      if (!window.isVisible()) window.show();
      window.focus();
    } catch {
      // The window is closing.
    }
  });
}
