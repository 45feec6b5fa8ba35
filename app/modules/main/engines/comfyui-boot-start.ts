// Starts the workflow engine behind the splash.
//
// Unlike the start on demand it asks for no repairs and looks for no crash: the page's panels ask again later. And a
// server that answers is started anew when it wouldn't answer the pages, or when its extensions have just been put right.
import { once } from 'node:events';
import type { SplashSend } from '../../../channels/splash';
import { messageOf } from '../../../common/error-text';
import type { Level } from '../../../common/logger';
import { sleep } from '../../../common/sleep';
import { portProblem } from '../processes/port-problem';
import { runChild } from '../processes/run-child';
import { getComfyUIDir, installLayout, isInstalledIn } from './comfyui-layout';
import { ensureComfyUINodes } from './comfyui-nodes';
import { openLog, serverArguments, spawnServer, writeModelPaths, writePid } from './comfyui-server';
import { hasComfyUIGpuSupport } from './graphics-card';
import { wl } from './launcher-log';
import { COMFYUI_PORT, headShows } from './local-api';
import { readChosenFolder } from './local-models';

const POLLS = 23;
const POLL_MS = 2000;
const KILL_MS = 8000;
const PORT_RELEASE_MS = 1500;

const KILL_LISTENER =
  '$conn = Get-NetTCPConnection -LocalPort 8188 -State Listen -ErrorAction SilentlyContinue; ' +
  'if ($conn) { Stop-Process -Id $conn.OwningProcess -Force }';

/** Whether the server takes connections. */
export const checkComfyUIApi = async () => !(await portProblem(COMFYUI_PORT));

/** Whether it lets pages read its answers. */
const checkComfyuiCors = () =>
  headShows(COMFYUI_PORT, '/system_stats', ({ headers }) => Boolean(headers['access-control-allow-origin']));

const log = (level: Level, message: string) => wl(level, 'ComfyUI', message);

/** Answers whether there is a server, ready or not; never fails. */
export async function detectAndStartComfyUI(_bridge: unknown, splashSend: SplashSend): Promise<boolean> {
  splashSend('正在检测 ComfyUI...', 'info', 50);
  log('信息', '开始检测...');
  const dir = getComfyUIDir();
  if (!isInstalledIn(dir)) {
    splashSend('ComfyUI 未安装', 'skip', 70);
    log('信息', '未找到安装文件，跳过');
    return false;
  }
  const haveNodesChanged = await ensureComfyUINodes(dir, splashSend, wl, true).catch(error => {
    log('警告', `节点自检异常: ${messageOf(error)}`);
    return false;
  });
  if (await checkComfyUIApi()) {
    if (!haveNodesChanged && (await checkComfyuiCors())) {
      splashSend('ComfyUI 已在运行', 'ok', 70);
      log('信息', '端口 8188 已在线，CORS 正常，跳过启动');
      return true;
    }
    log('警告', '端口 8188 在线但无 CORS 头，杀掉重启带 --enable-cors-header');
    await runChild('powershell', ['-NoProfile', '-Command', KILL_LISTENER], { timeoutMs: KILL_MS });
    await sleep(PORT_RELEASE_MS);
  }
  try {
    await start(dir, splashSend);
    return true;
  } catch (error) {
    splashSend('ComfyUI 启动失败', 'err', 70);
    log('错误', messageOf(error));
    return false;
  }
}

async function start(dir: string, splashSend: SplashSend): Promise<void> {
  const hasGpu = await hasComfyUIGpuSupport();
  const mode = hasGpu ? '(GPU加速)' : '(CPU模式)';
  const args = serverArguments(dir, hasGpu);
  splashSend(`正在启动 ComfyUI ${mode}...`, 'info', 55);
  log('信息', `启动: ${installLayout(dir).python} ${args.join(' ')} (驱动兼容: ${hasGpu ? '是' : '否'})`);
  tellModelsFolder(dir);
  const child = spawnServer(dir, { args, log: openLog(dir) });
  if (child.pid === undefined) throw (await once(child, 'error'))[0];
  writePid(dir, child);

  for (let polls = 0; polls < POLLS; polls++) {
    await sleep(POLL_MS);
    if (await checkComfyUIApi()) {
      splashSend(`ComfyUI 已启动 ${mode}`, 'ok', 70);
      log('信息', `API 已就绪 (PID:${child.pid})`);
      return;
    }
    splashSend(`ComfyUI 启动中 ${mode}...`, 'info', Math.min(60 + polls, 69));
  }
  splashSend('ComfyUI 启动较慢，进入桌面后继续加载...', 'info', 70);
  log('警告', '46s 内 API 未就绪，进入桌面后由面板继续轮询');
}

function tellModelsFolder(dir: string): void {
  try {
    const folder = readChosenFolder('comfyuiModelsDir');
    if (!folder) return;
    const heading = 'VQR auto-generated - ComfyUI custom model path';
    writeModelPaths(dir, folder, heading, ['z-image', 'firered']);
    log('信息', `已写 extra_model_paths.yaml: ${folder}`);
  } catch (error) {
    log('警告', `写 extra_model_paths.yaml 失败: ${messageOf(error)}`);
  }
}
