// Stops the workflow engine's processes and nobody else's.
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import type { Level } from '../../../common/logger';
import type { Tell } from '../environment/install-progress';
import { runChild } from '../processes/run-child';
import { installLayout } from './comfyui-layout';
import { stopOwnServer } from './comfyui-server';
import type { ModelShared } from './model-shared';

const SWEEP_MS = 10_000;

const runScript = (script: string) =>
  runChild('powershell', ['-NoProfile', '-Command', script], { timeoutMs: SWEEP_MS });

/**
 * Ends Pythons that run from a folder of the engine or with one of its scripts, and prints something for each. Of
 * `Get-Process`, Windows PowerShell learns no command line.
 */
const endPythons = (filter: string): string =>
  `Get-CimInstance Win32_Process -Filter "${filter}" -EA SilentlyContinue | ` +
  "Where-Object { $_.Name -eq 'python.exe' -and ($_.ExecutablePath + $_.CommandLine) -like '*ComfyUI*' } | " +
  'ForEach-Object { Stop-Process -Id $_.ProcessId -Force -PassThru -EA SilentlyContinue }';

/** A recorded id may belong to another program by now. */
export const killById = (id: number): string => endPythons(`ProcessId=${id}`);

/** All of them: they hold the engine's files open. */
const SWEEP = endPythons("Name='python.exe'");

/** Answers whether the sweep was made, be it that it found nobody. */
const sweepEngine = async () => (await runScript(SWEEP)).code === 0;

/** Answers as the sweep does. The user may have chosen a folder by whose name the sweep doesn't know the engine. */
export const endEngine = async () => {
  const isSwept = await sweepEngine();
  return (await stopOwnServer()) || isSwept;
};

export async function stopComfyUI(
  { writeLog, getComfyUIDir }: Pick<ModelShared, 'writeLog' | 'getComfyUIDir'>,
  tell: Tell,
): Promise<void> {
  const log = (level: Level, message: string) => writeLog(level, '环境部署', message);
  log('信息', '停止 ComfyUI serve...');
  const id = await endRecorded(installLayout(getComfyUIDir()).pid);
  if (id) log('信息', `ComfyUI 进程已终止 (PID: ${id})`);
  if (!(await endEngine()) && !id) return;
  tell('[DONE] ComfyUI 已停止');
  log('信息', 'ComfyUI 停止完成');
}

/** Answers the id of the process that was ended. */
async function endRecorded(pidFile: string): Promise<number | undefined> {
  try {
    const id = Number.parseInt(readFileSync(pidFile, 'utf8'), 10);
    await rm(pidFile, { force: true }).catch(() => {});
    const isEnded = id > 0 && (await runScript(killById(id))).stdout.trim() !== '';
    return isEnded ? id : undefined;
  } catch {
    // There is no file: the sweep finds the server.
    return undefined;
  }
}
