// Starts the workflow engine when a page asks for it: one start at a time, and what it lacks is repaired before.
import { existsSync } from 'node:fs';
import type { ComfyUIStartReply } from '../../../channels/engines';
import { messageOf } from '../../../common/error-text';
import type { Level } from '../../../common/logger';
import { sleep } from '../../../common/sleep';
import { tellPage } from '../environment/install-progress';
import { isReady, startAndSend, start as startBridge } from '../processes/py_bridge';
import type { ComfyUICore } from './comfyui-core';
import { launch, type Start } from './comfyui-launch';
import { installLayout, isInstalledIn } from './comfyui-layout';
import { ensureComfyUINodes } from './comfyui-nodes';
import { hasOwnServer, watchForStop } from './comfyui-server';
import { openTrace } from './start-trace';

const RUNTIME_FIX_MS = 15_000;
const POLLS = 30;
const POLL_MS = 2000;
const SHOWN_STACK = 800;

const IS_STARTING = 'ComfyUI 正在启动中，请稍候';

export function createComfyUIStart(shared: Start['shared'], core: ComfyUICore) {
  let _comfyStarting = false;
  return async (event: Start['event']): Promise<ComfyUIStartReply> => {
    const dir = shared.getComfyUIDir();
    const trace = openTrace(installLayout(dir).trace);
    const log = (level: Level, message: string) => shared.writeLog(level, '环境部署', message);
    trace.note('=== 启动请求进入 ===', {
      pid: process.pid,
      cwd: process.cwd(),
      VQR_ROOT: process.env['VQR_ROOT'] || '(未注入)',
      electron: process.versions['electron'],
      v8: process.versions.v8,
    });
    if (_comfyStarting) {
      trace.note('被防重入锁拒绝');
      log('警告', 'ComfyUI 正在启动中，忽略重复启动请求');
      return { success: false, error: IS_STARTING };
    }
    _comfyStarting = true;
    try {
      log('信息', '启动 ComfyUI serve...');
      trace.note('已获得启动锁');
      const isStopped = watchForStop();
      return await start({ event, shared, core, dir, trace, log, tell: tellPage(event), isStopped });
    } catch (error) {
      const stack = (error as Error | null)?.stack?.slice(0, SHOWN_STACK) ?? null;
      trace.note('❌ 整个启动流程抛异常', { err: messageOf(error), stack });
      return { success: false, error: messageOf(error), tracePath: trace.path };
    } finally {
      _comfyStarting = false;
    }
  };
}

async function start(run: Start): Promise<ComfyUIStartReply> {
  const { dir, trace, log } = run;
  if (await isRunning(run)) {
    trace.note('探测到 8188 已在运行，跳过启动');
    log('信息', 'ComfyUI 已在运行，跳过重复启动');
    return { success: true, alreadyRunning: true, apiRunning: true };
  }
  // Another one would fight with it for the port.
  if (hasOwnServer()) return { success: false, error: IS_STARTING };

  const obstacle = await ensureRuntime(run);
  if (obstacle) return { success: false, error: obstacle };
  await completeRuntime(run);
  trace.note('解析到 ComfyUI 目录', { targetDir: dir });
  await ensureComfyUINodes(dir, undefined, run.shared.writeLog, true).catch(error =>
    run.shared.writeLog('警告', 'ComfyUI', `节点自检异常: ${messageOf(error)}`),
  );
  const { python: pythonExe, main: mainPy } = installLayout(dir);
  const [pythonExists, mainPyExists] = [existsSync(pythonExe), existsSync(mainPy)];
  trace.note('节点自检完成，校验可执行文件', { pythonExe, pythonExists, mainPy, mainPyExists });
  if (!isInstalledIn(dir)) {
    trace.note('❌ 安装不完整，提前返回', { pythonExe, mainPy });
    const error = 'ComfyUI 未正确安装（缺少 python_embeded/python.exe 或 main.py），请重新安装';
    return { success: false, error, tracePath: trace.path };
  }
  return launch(run);
}

/** A server that was started before and still loads is waited for. */
async function isRunning({ core, trace }: Start): Promise<boolean> {
  const answers = () =>
    core.checkComfyUIApiInternal().catch(error => {
      trace.note('8188 探测异常，按未运行继续', { err: messageOf(error) });
      return false;
    });
  if (await answers()) return true;
  for (let polls = 0; polls < POLLS && hasOwnServer(); polls++) {
    await sleep(POLL_MS);
    if (await answers()) return true;
  }
  return false;
}

/** Answers why the engine can't run; nothing when it can, or when nobody knows. */
async function ensureRuntime({ event, core, tell, log }: Start): Promise<string> {
  try {
    if (!isReady()) await startBridge();
    const runtime = await core.autoEnsureVcRedist(event);
    if (runtime.ok) return '';
    tell(`[ERROR] ${runtime.error}`);
    log('错误', runtime.error);
    return runtime.error;
  } catch (error) {
    log('警告', `VC++ 运行库自动修复异常，跳过: ${messageOf(error)}`);
    return '';
  }
}

/** Old copies of the runtime's libraries beside the engine's Python would be loaded before the system's. */
async function completeRuntime({ log }: Start): Promise<void> {
  try {
    const reply = await startAndSend('fix_cpp_runtime', {}, RUNTIME_FIX_MS);
    const { copied = [], detail } = reply as { copied?: string[]; detail?: string };
    if (copied.length > 0) log('信息', `已自动补齐 VC++ 运行时: ${copied.join(', ')}`);
    else if (detail) log('警告', `VC++ 运行时补齐跳过: ${detail}`);
  } catch (error) {
    log('警告', `补齐运行时失败(非阻断): ${messageOf(error)}`);
  }
}
