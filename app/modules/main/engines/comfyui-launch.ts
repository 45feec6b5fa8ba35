// The workflow engine's server for a page that waits for it: started, watched until it answers, and a crash explained.
import type { ChildProcess } from 'node:child_process';
import { statSync } from 'node:fs';
import type { WebContents } from 'electron';
import type { ComfyUIStartReply } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { Level } from '../../../common/logger';
import { sleep } from '../../../common/sleep';
import type { Tell } from '../environment/install-progress';
import { withoutLogin } from '../environment/system-proxy';
import { hasExited } from '../processes/kill-tree';
import type { ComfyUICore } from './comfyui-core';
import { installLayout } from './comfyui-layout';
import { readLogTail } from './comfyui-log';
import {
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
import type { Trace } from './start-trace';

type Shared = Pick<
  ModelShared,
  'writeLog' | 'getComfyUIDir' | 'getCustomComfyUIModelsDir' | 'getSystemProxyUrl'
>;

/** What every step of a start needs. */
export interface Start {
  event: { sender: WebContents };
  shared: Shared;
  core: ComfyUICore;
  dir: string;
  trace: Trace;
  tell: Tell;
  log(level: Level, message: string): void;
  isStopped(): boolean;
}

/** A started server, and what is kept of it to explain its end. */
interface Server {
  child: ChildProcess;
  log?: ServerLog;
  /** The last pieces that it has printed. */
  output: string[];
}

const FIRST_LOOK_MS = 6000;
const POLLS = 30;
const POLL_MS = 2000;
const KEPT_PIECES = 60;
const SHOWN_OUTPUT = 3000;

export async function launch(run: Start): Promise<ComfyUIStartReply> {
  const { shared, dir, trace, tell, log, isStopped } = run;
  const proxy = await shared.getSystemProxyUrl();
  if (proxy) log('信息', `ComfyUI 使用代理: ${withoutLogin(proxy)}`);
  const env = { ...process.env, ...(proxy && { HTTPS_PROXY: proxy, HTTP_PROXY: proxy }) };

  const hasGpu = await hasComfyUIGpuSupport();
  // From here on without a pause: a stop finds either this start or its server.
  if (isStopped()) {
    trace.note('准备期间被停止，不再启动');
    return { success: false, error: 'ComfyUI 已停止', tracePath: trace.path };
  }
  const { python, log: logPath } = installLayout(dir);
  const serverLog = openTracedLog(run);
  const args = serverArguments(dir, hasGpu);
  tellModelsFolder(run);
  trace.note('准备 spawn', { pythonExe: python, args, cwd: dir, hasGpu, env_proxy: Boolean(proxy) });
  Object.assign(env, prepareTemp(env, trace));

  const server = startServer(run, { args, env, log: serverLog });
  if ('error' in server) return { success: false, error: server.error, tracePath: trace.path };
  const { pid } = server.child;
  tell(`[LOG] ComfyUI 日志: ${logPath}`);
  log('信息', `ComfyUI serve 已启动 (PID: ${pid}, ${hasGpu ? 'GPU' : '--cpu'} 模式, 路径: ${dir})`);
  return (await hasCrashed(run, server))
    ? explainCrash(run, server)
    : waitForApi(run, server, Boolean(proxy));
}

function openTracedLog({ dir, trace, log }: Start): ServerLog | undefined {
  const serverLog = openLog(dir);
  trace.note('打开 comfyui.log', {
    logPath: installLayout(dir).log,
    logFd: serverLog?.handle ?? null,
    openOk: Boolean(serverLog),
    openErr: serverLog ? null : '打不开（不影响启动，但崩溃日志会丢）',
  });
  if (!serverLog) log('警告', 'comfyui.log 打不开（权限/占用），本次启动崩溃将无法留下日志');
  return serverLog;
}

function startServer(
  { dir, trace }: Start,
  options: Omit<Parameters<typeof spawnServer>[1], 'onPiece'>,
): Server | { error: string } {
  const output: string[] = [];
  const onPiece = (piece: unknown) => {
    output.push(String(piece));
    if (output.length > KEPT_PIECES) output.shift();
  };
  let child: ChildProcess;
  try {
    child = spawnServer(dir, { ...options, onPiece });
  } catch (error) {
    trace.note('❌ spawn 抛异常', { err: messageOf(error), code: (error as NodeJS.ErrnoException).code });
    return { error: `启动 ComfyUI 失败（spawn 抛异常）: ${messageOf(error)}` };
  }
  const { pid, spawnfile } = child;
  trace.note('spawn 返回', { pid, spawnfile });
  child.on('error', (error: NodeJS.ErrnoException) =>
    trace.note('❌ child error 事件', { err: messageOf(error), code: error.code }),
  );
  child.on('exit', (code, signal) => trace.note('child exit 事件', { code, signal, pid }));
  if (pid === undefined) {
    trace.note('❌ spawn 后没有 pid（进程未创建）');
    return { error: `ComfyUI 进程未能创建（spawn 无 pid），请查看 trace: ${trace.path}` };
  }
  return { child, log: options.log, output };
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

async function hasCrashed({ core, dir, trace }: Start, { child, log }: Server): Promise<boolean> {
  const { log: logPath } = installLayout(dir);
  const pid = child.pid!;
  await sleep(FIRST_LOOK_MS);
  trace.note('6s 存活检测', {
    pid,
    isAliveNow: attempt(() => process.kill(pid, 0), false),
    exitCode: child.exitCode,
    signalCode: child.signalCode,
    comfyLogMtime: attempt(() => statSync(logPath).mtime.toISOString(), null),
    hasFatalInLog: core.extractComfyUIError(logPath, log?.from) || '(无致命错误)',
  });
  return hasExited(child);
}

function explainCrash({ core, dir, trace, tell, log }: Start, server: Server): ComfyUIStartReply {
  const { exitCode, signalCode } = server.child;
  const { log: logPath } = installLayout(dir);
  trace.note('子进程原始输出(末 3000 字)', {
    logFdOk: Boolean(server.log),
    capturedLines: server.output.length,
    output: server.output.join('').slice(-SHOWN_OUTPUT) || '(子进程在退出前一个字都没输出)',
  });
  const exit = exitCode === null ? `信号 ${signalCode}` : `退出码 ${exitCode}`;
  const reason = core.extractComfyUIError(logPath, server.log?.from);
  const printed = attempt(() => readLogTail(logPath, server.log?.from), '');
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
  server: Server,
  proxyUsed: boolean,
): Promise<ComfyUIStartReply> {
  const pid = server.child.pid!;
  trace.note('通过 6s 存活检测，进入 60s API 轮询', { pid });
  let apiRunning = false;
  let polls = 0;
  while (!apiRunning && polls < POLLS) {
    await sleep(POLL_MS);
    apiRunning = await core.checkComfyUIApiInternal().catch(() => false);
    polls += 1;
  }
  trace.note('API 轮询结束', { apiRunning, waitedSec: polls * 2 });

  const diagnosis = apiRunning ? '' : core.extractComfyUIError(installLayout(dir).log, server.log?.from);
  if (apiRunning) {
    tell('[DONE] ComfyUI API 已上线 (port 8188)');
  } else if (diagnosis) {
    tell(`[ERROR] ComfyUI 启动失败: ${diagnosis}`);
    log('错误', `ComfyUI 启动失败: ${diagnosis}`);
  } else {
    tell('[WARN] ComfyUI 启动中，但60秒内API未响应（可能仍在加载模型）');
    log('警告', 'ComfyUI 60s 内 API 未响应');
  }
  writePid(dir, server.child);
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
