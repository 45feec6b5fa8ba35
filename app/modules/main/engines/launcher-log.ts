// What the engines' start behind the splash says of itself: on the console, and under its area in the day's log.
import { type Level, type WriteLog, writeLog } from '../../../common/logger';

/** Silent until the logger is set up. */
export const _splashWriteFile = (level: Level | undefined, module: string, message?: unknown): void =>
  writeLog(level ?? '信息', `启动|${module}`, String(message ?? ''));

export const wl: WriteLog = (level, module, message) => {
  console.log(`[Splash|${module}] ${message}`);
  _splashWriteFile(level, module, message);
};
