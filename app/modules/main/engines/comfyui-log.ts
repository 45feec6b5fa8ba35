// Why the workflow engine ended, from what its server printed.
import { closeSync, openSync, readSync } from 'node:fs';
import { messageOf } from '../../../common/error-text';
import { fileSize } from '../files/file-kind';

const TAIL = 8192;
const SHOWN_LINES = 12;

const FATAL_KEYS = [
  'Windows fatal exception',
  'OSError',
  'WinError',
  'Error loading',
  'Traceback',
  'access violation',
  'AttributeError',
  'ImportError',
  'DLL load failed',
  'Error:',
];

/** Printed also by a server that starts well. */
const HARMLESS = [
  'Found comfy_kitchen backend',
  'sageattention',
  'OpenGL_accelerate',
  'FantasyPortrait nodes not available',
  'Asset seeder disabled',
  'Checkpoint files will always be loaded safely',
];

/** In an "[INFO]" line they tell of a faster library that is missing and replaced by another. */
const MISSING_EXTRAS = ['ImportError', 'DLL load failed', 'not available'];

const VC_RUNTIME_MARKS = [
  'c10.dll',
  'vcruntime140',
  'msvcp140',
  'WinError 1114',
  'WinError 126',
  'DLL load failed',
  'The specified module could not be found',
  '找不到指定的模块',
];

const holdsAny = (text: string, marks: readonly string[]) => marks.some(mark => text.includes(mark));

export const _isNonFatalLine = (line: string): boolean =>
  line === '' || holdsAny(line, HARMLESS) || (line.includes('[INFO]') && holdsAny(line, MISSING_EXTRAS));

/** Whether the log points at the VC++ runtime. */
export const hasVcRuntimeFailure = (logText: string): boolean => holdsAny(logText, VC_RUNTIME_MARKS);

/** The end of the log, but nothing from before `from`: earlier runs have written there. */
export function readLogTail(logPath: string, from = 0): string {
  const file = openSync(logPath, 'r');
  try {
    const size = fileSize(logPath) ?? 0;
    const bytes = Buffer.alloc(Math.max(0, Math.min(TAIL, size - from)));
    return bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, size - bytes.length));
  } finally {
    closeSync(file);
  }
}

/** Empty when nothing fatal stands there. */
export function extractComfyUIError(logPath: string, from?: number): string {
  try {
    const isFatal = (line: string) => !_isNonFatalLine(line.trim()) && holdsAny(line, FATAL_KEYS);
    const lines = readLogTail(logPath, from).split(/\r?\n/).filter(isFatal);
    return lines.length === 0 ? '' : `真实错误: ${lines.slice(-SHOWN_LINES).join('\n').trim()}`;
  } catch (error) {
    return `(无法读取日志: ${messageOf(error)})`;
  }
}
