// Removes the workflow engine, or only what a failed install has left.
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import type { ComfyUIRemovalReply } from '../../../channels/engines';
import { messageOf } from '../../../common/error-text';
import type { Level } from '../../../common/logger';
import { sleep } from '../../../common/sleep';
import { removeDownload } from '../environment/download-record';
import type { Tell } from '../environment/install-progress';
import { psLiteral } from '../processes/pwsh-resolver';
import { failureOf, runChild } from '../processes/run-child';
import { alone } from './comfyui-install';
import { archiveFile } from './comfyui-layout';
import { endEngine } from './comfyui-stop';
import type { ModelShared } from './model-shared';

type Shared = Pick<ModelShared, 'writeLog' | 'getComfyUIDir'>;

const REMOVE_MS = 30_000;
const KEPT_OUTPUT = 1024 * 1024;
const RELEASE_MS = 2000;

/** The whole engine with the models in its folder, or only what a failed install has downloaded. */
export const uninstallComfyUI = (shared: Shared, cleanOnly: boolean, tell: Tell) =>
  alone('卸载', () => uninstall(shared, cleanOnly, tell));

async function uninstall(
  { writeLog, getComfyUIDir }: Shared,
  cleanOnly: boolean,
  tell: Tell,
): Promise<ComfyUIRemovalReply> {
  const log = (level: Level, message: string) => writeLog(level, '环境部署', message);
  const dir = getComfyUIDir();
  try {
    if (!cleanOnly) {
      log('信息', '开始卸载 ComfyUI...');
      await removeEngine(dir, tell);
      log('信息', 'ComfyUI 卸载完成');
      return { success: true, installDir: dir };
    }
    log('信息', '清理 ComfyUI 残留安装包...');
    tell('[清理] 检测残留安装包...');
    if (existsSync(dir)) {
      const line = `[清理] ComfyUI 目录已存在 (${dir})，疑似安装成功，请使用卸载而非清理`;
      tell(line);
      log('警告', line);
      const error = '目录已存在，疑似安装成功，请使用卸载而非清理';
      return { success: false, error, targetDirExists: true };
    }
    const cleaned = await removeArchive(tell).catch(error => {
      tell(`[清理] 删除残留文件失败: ${messageOf(error)}`);
    });
    if (cleaned === false) tell('[清理] 没有残留安装包');
    tell('[DONE] 残留清理完成');
    log('信息', 'ComfyUI 残留清理完成');
    return { success: true, cleaned: cleaned === true, installDir: dir };
  } catch (error) {
    tell(`[ERROR] ${cleanOnly ? '清理' : '卸载'}失败: ${messageOf(error)}`);
    return { success: false, error: messageOf(error) };
  }
}

/** Answers whether there was one. */
async function removeArchive(tell: Tell): Promise<boolean> {
  const archive = archiveFile();
  if (!existsSync(archive)) return false;
  await rm(archive);
  await removeDownload(archive);
  tell(`[清理] 已删除残留安装包: ${archive}`);
  return true;
}

async function removeEngine(dir: string, tell: Tell): Promise<void> {
  tell(`[卸载] ComfyUI 目录: ${dir}`);
  tell('[卸载] 先停止 ComfyUI 服务并清理残留 python 进程...');
  await endEngine();
  await sleep(RELEASE_MS);
  await removeArchive(tell).catch(() => {});
  if (!existsSync(dir)) {
    tell('[DONE] ComfyUI 目录不存在，无需卸载');
    return;
  }
  await rm(dir, { recursive: true, force: true }).catch(() => removeWithPowerShell(dir));
  tell(`[DONE] ComfyUI 已卸载，目录已删除: ${dir}`);
}

async function removeWithPowerShell(dir: string): Promise<void> {
  const script = `Remove-Item -LiteralPath ${psLiteral(dir)} -Recurse -Force -ErrorAction Stop`;
  const run = await runChild('powershell', ['-NoProfile', '-Command', script], {
    timeoutMs: REMOVE_MS,
    maxBytes: KEPT_OUTPUT,
    stopWhenFull: true,
  });
  const failure = failureOf(run);
  if (failure) throw new Error(run.stderr.trim() || failure);
}
