// The main process's diary: one text file a day in the log folder, one line an entry.
import { appendFileSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { format } from 'node:util';
import { messageOf } from './error-text';

export type Level = '信息' | '警告' | '错误';
export type WriteLog = (level: Level, tag: string, message: string) => void;

const DAY_MS = 86_400_000;
const two = (value: number) => String(value).padStart(2, '0');

/** The local time as the zh-CN locale writes it: 2026/8/6 09:05:03. */
export function localStamp(now = new Date()): string {
  const day = `${now.getFullYear()}/${now.getMonth() + 1}/${now.getDate()}`;
  return `${day} ${two(now.getHours())}:${two(now.getMinutes())}:${two(now.getSeconds())}`;
}

/** The local date as digits, with the separator between year, month and day. */
export const localDate = (separator: string, now = new Date()) =>
  [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())].join(separator);

let activeWriteLog: WriteLog | undefined;

/** For modules that get no log writer handed over; silent until the logger is set up. */
export const writeLog: WriteLog = (level, tag, message) => activeWriteLog?.(level, tag, message);

export function _setActiveWriteLog(writer: unknown): void {
  activeWriteLog = typeof writer === 'function' ? (writer as WriteLog) : undefined;
}

export function setupLogger({
  LOG_DIR,
  LOG_RETENTION_DAYS = 7,
}: {
  LOG_DIR: string;
  LOG_RETENTION_DAYS?: number;
}) {
  const ensureLogDir = () => {
    if (!existsSync(LOG_DIR)) mkdirSync(LOG_DIR, { recursive: true });
  };

  /** The folder is looked for only when writing fails: every tool step waits for its lines. */
  const append = (file: string, line: string) => {
    try {
      appendFileSync(file, line);
    } catch {
      ensureLogDir();
      appendFileSync(file, line);
    }
  };

  const write: WriteLog = (level, tag, message) => {
    try {
      const now = new Date();
      const file = join(LOG_DIR, `desktop_${localDate('', now)}.log`);
      append(file, `[${localStamp(now)}] [${level}] [${tag}] ${message}\n`);
    } catch {
      // A lost entry must never disturb the caller.
    }
  };

  /** Removes every entry of the log folder that is older than the retention; the first failure ends the run. */
  const cleanupLogs = () => {
    if (!existsSync(LOG_DIR)) return;
    try {
      for (const name of readdirSync(LOG_DIR)) {
        const path = join(LOG_DIR, name);
        if (Date.now() - statSync(path).mtimeMs <= LOG_RETENTION_DAYS * DAY_MS) continue;
        rmSync(path);
        write('信息', '日志清理', `删除过期日志: ${name}`);
      }
    } catch (error) {
      write('警告', '日志清理', `失败: ${messageOf(error)}`);
    }
  };

  outliveConsole();
  mirrorConsole(write);
  _setActiveWriteLog(write);
  return { writeLog: write, cleanupLogs, ensureLogDir };
}

/** Whoever read the output may have gone: without a listener each line would raise an error, whose report is a line. */
function outliveConsole(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
}

function mirrorConsole(write: WriteLog): void {
  const levels = { log: '信息', error: '错误', warn: '警告' } as const;
  for (const output of ['log', 'error', 'warn'] as const) {
    const print = console[output].bind(console);
    console[output] = (...parts: unknown[]) => {
      print(...parts);
      write(levels[output], '控制台', parts.map(part => format(part)).join(' '));
    };
  }
}
