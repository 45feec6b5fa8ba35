// Starts the workflow engine when a page asks for it: one start at a time, with what it lacks repaired before and a
// crash explained after.
import type { ChildProcess } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import type { WebContents } from 'electron';
import type { ComfyUIStartReply } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { Level } from '../../../common/logger';
import { sleep } from '../../../common/sleep';
import { type Tell, tellPage } from '../environment/install-progress';
import { hasExited } from '../processes/kill-tree';
import { isReady, startAndSend, start as startBridge } from '../processes/py_bridge';
import type { ComfyUICore } from './comfyui-core';
import { installLayout, isInstalledIn } from './comfyui-layout';
import { readLogTail } from './comfyui-log';
import { ensureComfyUINodes } from './comfyui-nodes';
import {
  hasOwnServer,
  openLog,
  type ServerLog,
  serverArguments,
  spawnServer,
  writeModelPaths,
  writePid,
} from './comfyui-server';
import { hasComfyUIGpuSupport } from './graphics-card';
import type { ModelShared } from './model-shared';
import { prepareTemp } from './server-temp';
import { openTrace, type Trace } from './start-trace';
import { withoutLogin } from './system-proxy';

type Shared = Pick<
  ModelShared,
  'writeLog' | 'getComfyUIDir' | 'getCustomComfyUIModelsDir' | 'getSystemProxyUrl'
>;

type Caller = { sender: WebContents };

/** What every step of a start needs. */
interface Start {
  event: Caller;
  shared: Shared;
  core: ComfyUICore;
  dir: string;
  trace: Trace;
  tell: Tell;
  log(level: Level, message: string): void;
}

const RUNTIME_FIX_MS = 15_000;
const FIRST_LOOK_MS = 6000;
const POLLS = 30;
const POLL_MS = 2000;
/** Of what the server prints, for the trace. */
const KEPT_PIECES = 60;
const SHOWN_OUTPUT = 3000;
const SHOWN_STACK = 800;

const IS_STARTING = 'ComfyUI 正在启动中，请稍候';

export function createComfyUIStart(shared: Shared, core: ComfyUICore) {
  let _comfyStarting = false;
  return async (event: Caller): Promise<ComfyUIStartReply> => {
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
      return await start({ event, shared, core, dir, trace, log, tell: tellPage(event) });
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

async function launch(run: Start): Promise<ComfyUIStartReply> {
  const { shared, dir, trace, tell, log } = run;
  const proxy = await shared.getSystemProxyUrl();
  if (proxy) log('信息', `ComfyUI 使用代理: ${withoutLogin(proxy)}`);
  const env = { ...process.env, ...(proxy && { HTTPS_PROXY: proxy, HTTP_PROXY: proxy }) };

  const { python, log: logPath } = installLayout(dir);
  const serverLog = openLog(dir);
  trace.note('打开 comfyui.log', {
    logPath,
    logFd: serverLog?.handle ?? null,
    openOk: Boolean(serverLog),
    openErr: serverLog ? null : '打不开（不影响启动，但崩溃日志会丢）',
  });
  if (!serverLog) log('警告', 'comfyui.log 打不开（权限/占用），本次启动崩溃将无法留下日志');

  const hasGpu = await hasComfyUIGpuSupport();
  const args = serverArguments(dir, hasGpu);
  tellModelsFolder(run);
  trace.note('准备 spawn', { pythonExe: python, args, cwd: dir, hasGpu, env_proxy: Boolean(proxy) });
  Object.assign(env, prepareTemp(env, trace));

  const output: string[] = [];
  let child: ChildProcess;
  try {
    child = spawnServer(dir, {
      args,
      env,
      log: serverLog,
      onPiece(piece) {
        output.push(String(piece));
        if (output.length > KEPT_PIECES) output.shift();
      },
    });
  } catch (error) {
    trace.note('❌ spawn 抛异常', { err: messageOf(error), code: (error as NodeJS.ErrnoException).code });
    return {
      success: false,
      error: `启动 ComfyUI 失败（spawn 抛异常）: ${messageOf(error)}`,
      tracePath: trace.path,
    };
  }
  const { pid, spawnfile } = child;
  trace.note('spawn 返回', { pid, spawnfile });
  child.on('error', (error: NodeJS.ErrnoException) =>
    trace.note('❌ child error 事件', { err: messageOf(error), code: error.code }),
  );
  child.on('exit', (code, signal) => trace.note('child exit 事件', { code, signal, pid }));
  if (pid === undefined) {
    trace.note('❌ spawn 后没有 pid（进程未创建）');
    const error = `ComfyUI 进程未能创建（spawn 无 pid），请查看 trace: ${trace.path}`;
    return { success: false, error, tracePath: trace.path };
  }
  tell(`[LOG] ComfyUI 日志: ${logPath}`);
  log('信息', `ComfyUI serve 已启动 (PID: ${pid}, ${hasGpu ? 'GPU' : '--cpu'} 模式, 路径: ${dir})`);

  return (await hasCrashed(run, child, serverLog))
    ? explainCrash(run, child, serverLog, output)
    : waitForApi(run, child, serverLog, Boolean(proxy));
}

function tellModelsFolder({ shared, dir, log }: Start): void {
  const folder = shared.getCustomComfyUIModelsDir();
  if (!folder) return;
  try {
    writeModelPaths(dir, folder, 'VQR 自动生成 - ComfyUI 自定义模型路径', ['z-image']);
    log('信息', `已写 extra_model_paths.yaml: ${folder}`);
  } catch (error) {
    log('警告', `写 extra_model_paths.yaml 失败: ${messageOf(error)}`);
  }
}

async function hasCrashed(
  { core, dir, trace }: Start,
  child: ChildProcess,
  serverLog?: ServerLog,
): Promise<boolean> {
  const { log: logPath } = installLayout(dir);
  const pid = child.pid!;
  await sleep(FIRST_LOOK_MS);
  trace.note('6s 存活检测', {
    pid,
    isAliveNow: attempt(() => process.kill(pid, 0), false),
    exitCode: child.exitCode,
    signalCode: child.signalCode,
    comfyLogMtime: attempt(() => statSync(logPath).mtime.toISOString(), null),
    hasFatalInLog: core.extractComfyUIError(logPath, serverLog?.from) || '(无致命错误)',
  });
  return hasExited(child);
}

function explainCrash(
  { core, dir, trace, tell, log }: Start,
  { exitCode, signalCode }: ChildProcess,
  serverLog: ServerLog | undefined,
  output: string[],
): ComfyUIStartReply {
  const { log: logPath } = installLayout(dir);
  trace.note('子进程原始输出(末 3000 字)', {
    logFdOk: Boolean(serverLog),
    capturedLines: output.length,
    output: output.join('').slice(-SHOWN_OUTPUT) || '(子进程在退出前一个字都没输出)',
  });
  const exit = exitCode === null ? `信号 ${signalCode}` : `退出码 ${exitCode}`;
  const reason = core.extractComfyUIError(logPath, serverLog?.from);
  const printed = attempt(() => readLogTail(logPath, serverLog?.from), '');
  let tip: string;
  if (!reason) {
    tip = `ComfyUI 进程启动后退出（${exit}），但日志中**没有致命错误**（最后几次启动甚至走到了 "To see the GUI go to" 即启动成功）。常见原因：用了旧版参数启动（如 --enable-cors-header 带 * 号被当成通配）、端口 8188 被占用、或启动后被其它进程结束。请把 comfyui.log 全文提供给排查：${logPath}`;
  } else {
    const advice = core.hasVcRuntimeFailure(printed)
      ? ' 日志显示与 VC++ 运行库相关（c10/vcruntime 加载失败），可重装「VC++ 2015-2022 运行库」卡片后重试。'
      : ' 日志未显示运行库问题，请按上述错误原文排查（端口占用 / 权限 / 依赖包）。';
    tip = `ComfyUI 进程启动后崩溃（${exit}）。${reason}${advice}`;
  }
  tell(`[ERROR] ${tip}`);
  log('错误', tip);
  trace.note('❌ 判定为崩溃，返回失败', { tip, tracePath: trace.path });
  return { success: false, crashed: true, exitCode, signalCode, error: tip, tracePath: trace.path };
}

async function waitForApi(
  { core, dir, trace, tell, log }: Start,
  child: ChildProcess,
  serverLog: ServerLog | undefined,
  proxyUsed: boolean,
): Promise<ComfyUIStartReply> {
  const pid = child.pid!;
  trace.note('通过 6s 存活检测，进入 60s API 轮询', { pid });
  let apiRunning = false;
  let polls = 0;
  while (!apiRunning && polls < POLLS) {
    await sleep(POLL_MS);
    apiRunning = await core.checkComfyUIApiInternal().catch(() => false);
    polls += 1;
  }
  trace.note('API 轮询结束', { apiRunning, waitedSec: polls * 2 });

  const diagnosis = apiRunning ? '' : core.extractComfyUIError(installLayout(dir).log, serverLog?.from);
  if (apiRunning) {
    tell('[DONE] ComfyUI API 已上线 (port 8188)');
  } else if (diagnosis) {
    tell(`[ERROR] ComfyUI 启动失败: ${diagnosis}`);
    log('错误', `ComfyUI 启动失败: ${diagnosis}`);
  } else {
    tell('[WARN] ComfyUI 启动中，但60秒内API未响应（可能仍在加载模型）');
    log('警告', 'ComfyUI 60s 内 API 未响应');
  }
  writePid(dir, child);
  trace.note(apiRunning ? '✅ 启动成功，API 已上线' : '⚠️ 进程在跑但 API 未上线', {
    pid,
    tracePath: trace.path,
  });
  return {
    success: apiRunning,
    pid,
    proxyUsed,
    apiRunning,
    error: apiRunning ? null : 'API 60秒内未上线',
    tracePath: trace.path,
  };
}
