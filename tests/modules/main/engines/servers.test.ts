// Linux only: there the engines have stand-ins and a network of their own.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { IpcMainInvokeEvent } from 'electron';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { makeCore } from '../../../../app/modules/main/engines/comfyui-core';
import { hasOwnServer } from '../../../../app/modules/main/engines/comfyui-server';
import { createComfyUIStart } from '../../../../app/modules/main/engines/comfyui-start';
import { stopComfyUI } from '../../../../app/modules/main/engines/comfyui-stop';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { startOllamaServe } from '../../../../app/modules/main/engines/ollama-server';
import {
  checkComfyUIApi,
  checkOllamaApi,
  detectAndStartComfyUI,
  detectAndStartOllama,
  killStaleServices,
} from '../../../../app/modules/main/engines/splash-launcher';
import { portProblem } from '../../../../app/modules/main/processes/port-problem';
import { processesOf } from '../../../is-running';
import { layComfyUI, OLLAMA } from '../../../local-engines';
import { enterOwnNetwork } from '../../../own-network';
import { putPrograms } from '../../../programs';

const dist = createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'));
const clock: typeof import('../../../../app/common/sleep') = dist('./common/sleep.js');
const pythonBridge: typeof import('../../../../app/modules/main/processes/py_bridge') = dist(
  './modules/main/processes/py_bridge.js',
);

/** Pauses take no time, or last until this holds. */
let isOver: () => unknown;
/** What the resident Python process answers. */
let answers: Record<string, object>;
let home: string;
let splash: string[];
let log: string[];
let lines: string[];

const splashSend = (text: string, type?: string, progress?: number) =>
  void splash.push(`${type} ${progress} ${text}`);
const event = {
  sender: { isDestroyed: () => false, send: (_channel: string, line: string) => lines.push(line) },
} as unknown as IpcMainInvokeEvent;
const shared = createModelShared({
  writeLog: (level: string, tag: string, message: string) => log.push(`${level} ${tag} ${message}`),
} as never);

const engine = (...names: string[]) => join(home, 'VQR', 'ComfyUI', ...names);
const read = (file: string) => readFileSync(file, 'utf8');
const choose = (folders: object) =>
  writeFileSync(join(home, 'VQR', 'local-models.json'), JSON.stringify(folders));

/** Its command line and its environment. */
const serverOf = (name: 'ollama serve' | 'main.py') =>
  vi.waitFor(() => {
    const found = processesOf(home).filter(({ command }) => command.includes(name));
    expect(found).toHaveLength(1);
    const [{ pid, command }] = found as [(typeof found)[0]];
    return { pid, command, env: read(`/proc/${pid}/environ`).split('\0') };
  });

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "o'neil-"));
  [splash, log, lines] = [[], [], []];
  isOver = () => true;
  mkdirSync(engine(), { recursive: true });
  for (const name of ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(name, '');
  for (const [name, value] of Object.entries({ HOME: home, APPDATA: home, SystemRoot: home })) {
    vi.stubEnv(name, value);
  }
  const programs = putPrograms({ ollama: OLLAMA });
  answers = {
    check_system_tool: { full_path: join(programs, 'ollama') },
    check_vcredist: { found: true },
    fix_cpp_runtime: { copied: [] },
  };
  vi.spyOn(clock, 'sleep').mockImplementation(() =>
    vi.waitFor(async () => expect(await isOver()).toBeTruthy()),
  );
  vi.spyOn(console, 'log').mockImplementation(line => log.push(line));
  const answer = async (command: string) => answers[command];
  vi.spyOn(pythonBridge, 'send').mockImplementation(answer);
  vi.spyOn(pythonBridge, 'startAndSend').mockImplementation(answer);
  vi.spyOn(pythonBridge, 'isReady').mockReturnValue(true);
});
afterEach(async () => {
  isOver = () => true;
  await vi.waitFor(async () => {
    await killStaleServices();
    expect([processesOf(home), hasOwnServer()]).toEqual([[], false]);
    // A process that ends closes its port last.
    expect([await portProblem(11434), await portProblem(8188)]).not.toContain('');
  });
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

async function occupy(port: number): Promise<Server> {
  const server = createServer((_request, reply) => reply.writeHead(404).end()).listen(port, '127.0.0.1');
  await vi.waitFor(() => expect(server.listening).toBe(true));
  return server;
}

const hasNetwork = enterOwnNetwork();

describe.skipIf(!hasNetwork)('the model runner', () => {
  const startBehindSplash = () => detectAndStartOllama(pythonBridge, splashSend);

  it('starts behind the splash with the user’s proxy and models, and is left alone when it runs', async () => {
    const models = join(home, 'models');
    mkdirSync(models);
    choose({ ollamaModelsDir: models });
    putPrograms({
      reg: `case "$*" in *Enable) echo '0x1' ;; *) echo ' ProxyServer  REG_SZ  http=here:1;https=there:2' ;; esac`,
    });
    isOver = checkOllamaApi;
    expect(await startBehindSplash()).toBe(true);
    const { pid, env } = await serverOf('ollama serve');
    expect(env).toEqual(
      expect.arrayContaining(['OLLAMA_ORIGINS=*', `OLLAMA_MODELS=${models}`, 'HTTPS_PROXY=http://here:1']),
    );
    expect(await startBehindSplash()).toBe(true);
    expect((await serverOf('ollama serve')).pid).toBe(pid);
    expect(splash).toEqual([
      'info 10 正在检测 Ollama...',
      'info 15 正在启动 Ollama...',
      'ok 30 Ollama 已启动',
      'info 10 正在检测 Ollama...',
      'ok 30 Ollama 已在运行',
    ]);

    // It was started before the folder held any model.
    mkdirSync(join(models, 'blobs'));
    writeFileSync(join(models, 'blobs', 'qwen'), '');
    isOver = () => true;
    vi.mocked(clock.sleep).mockImplementationOnce(async () => {
      isOver = checkOllamaApi;
    });
    expect(await startBehindSplash()).toBe(true);
    expect((await serverOf('ollama serve')).pid).not.toBe(pid);
    expect(log.join()).toContain('模型列表为空');
  });

  it('is not installed, or does not come up', async () => {
    answers['check_system_tool'] = { found: false };
    expect(await startBehindSplash()).toBe(false);
    answers['check_system_tool'] = { full_path: '/no/such/ollama' };
    expect(await startBehindSplash()).toBe(false);
    expect(splash).toContain('skip 30 Ollama 未安装');
    expect(splash).toContain('err 30 Ollama 启动超时');
    expect(vi.mocked(clock.sleep).mock.calls).toEqual(Array(8).fill([1000]));
  });

  it('starts once for two requests, and its proxy’s password stays secret', async () => {
    vi.stubEnv('http_proxy', 'http://me:secret@there:2');
    isOver = checkOllamaApi;
    const replies = await Promise.all([startOllamaServe(shared), startOllamaServe(shared)]);
    expect(replies).toEqual([
      { success: true, pid: expect.any(Number), proxyUsed: true, apiRunning: true },
      { success: true, pid: 0, proxyUsed: false, apiRunning: true, alreadyRunning: true },
    ]);
    expect((await serverOf('ollama serve')).env).toContain('HTTPS_PROXY=http://me:secret@there:2');
    expect(log.join()).toContain('使用代理: http://there:2');
  });

  it('finds another program at its port', async () => {
    const other = await occupy(11434);
    expect(await startBehindSplash()).toBe(false);
    expect(await startOllamaServe(shared)).toMatchObject({ alreadyRunning: true });
    other.close();
  });
});

describe.skipIf(!hasNetwork)('the workflow engine', () => {
  const start = () => createComfyUIStart(shared, makeCore(shared))(event);
  const startBehindSplash = () => detectAndStartComfyUI(pythonBridge, splashSend);
  const trace = () => read(engine('comfyui-start-trace.log'));
  beforeEach(() => layComfyUI(engine()));

  it('starts behind the splash, and anew when it runs already', async () => {
    const models = join(home, 'models');
    choose({ comfyuiModelsDir: models });
    putPrograms({ 'nvidia-smi': 'echo 580.28, 8192 MiB, 8.6' });
    isOver = checkComfyUIApi;
    expect(await startBehindSplash()).toBe(true);
    const { pid, command } = await serverOf('main.py');
    expect(command).toContain(
      `-X utf8 ${engine('ComfyUI', 'main.py')} --port 8188 --enable-cors-header * --fast fp16_accumulation fp8_matrix_mult cublas_ops`,
    );
    expect(read(engine('comfyui.pid'))).toBe(String(pid));
    expect(read(engine('comfyui.log'))).toContain('Starting server');
    // A workflow may name a model by its way from the folder or by its file name alone.
    const [, ways, names] = read(engine('ComfyUI', 'extra_model_paths.yaml')).split(/^\w+:$/m);
    for (const section of [ways, names]) expect(section).toContain(`\n  base_path: ${models}\n`);
    expect(ways).toMatch(/^ {2}vae: \.$/m);
    expect(names).toMatch(/^ {2}vae: vae$/m);
    expect(existsSync(join(models, 'loras', 'firered'))).toBe(true);
    expect(splash).toEqual([
      'info 50 正在检测 ComfyUI...',
      'info 55 正在启动 ComfyUI (GPU加速)...',
      'ok 70 ComfyUI 已启动 (GPU加速)',
    ]);

    vi.mocked(clock.sleep).mockResolvedValueOnce();
    expect(await startBehindSplash()).toBe(true);
    expect((await serverOf('main.py')).pid).not.toBe(pid);
  });

  it('loads on behind the splash’s back', async () => {
    vi.stubEnv('BEFORE_SERVING', 'time.sleep(600)');
    expect(await startBehindSplash()).toBe(true);
    expect(vi.mocked(clock.sleep).mock.calls).toEqual(Array(23).fill([2000]));
    expect(splash.slice(-2)).toEqual([
      'info 69 ComfyUI 启动中 (CPU模式)...',
      'info 70 ComfyUI 启动较慢，进入桌面后继续加载...',
    ]);
    const { pid } = await serverOf('main.py');
    // A second one would fight with it for the port.
    expect(await start()).toEqual({ success: false, error: 'ComfyUI 正在启动中，请稍候' });
    expect((await serverOf('main.py')).pid).toBe(pid);
  });

  it('starts for one request at a time, and stops', async () => {
    vi.stubEnv('https_proxy', 'me:secret@there:2');
    isOver = checkComfyUIApi;
    const startOnce = createComfyUIStart(shared, makeCore(shared));
    const [first, second] = await Promise.all([startOnce(event), startOnce(event)]);
    expect(first).toMatchObject({ success: true, proxyUsed: true, apiRunning: true, error: null });
    expect(second).toEqual({ success: false, error: 'ComfyUI 正在启动中，请稍候' });
    expect(await startOnce(event)).toEqual({ success: true, alreadyRunning: true, apiRunning: true });
    const { pid, env } = await serverOf('main.py');
    expect(env).toEqual(
      expect.arrayContaining([`TEMP=${join(home, 'Temp', 'vqr-comfy-tmp')}`, 'HTTP_PROXY=me:secret@there:2']),
    );
    expect(read(engine('comfyui.pid'))).toBe(String(pid));
    expect(lines.at(-1)).toBe('[DONE] ComfyUI API 已上线 (port 8188)');
    expect(trace().match(/(?<=\] ).*(?= \|)/g)).toEqual([
      '=== 启动请求进入 ===',
      '已获得启动锁',
      '=== 启动请求进入 ===',
      '被防重入锁拒绝',
      '解析到 ComfyUI 目录',
      '节点自检完成，校验可执行文件',
      '打开 comfyui.log',
      '准备 spawn',
      '父进程 Temp 目录实测',
      '已为 ComfyUI 指定专用 TEMP（父进程验证可写）',
      'spawn 返回',
      '6s 存活检测',
      '通过 6s 存活检测，进入 60s API 轮询',
      'API 轮询结束',
      '✅ 启动成功，API 已上线',
      '=== 启动请求进入 ===',
      '已获得启动锁',
      '探测到 8188 已在运行，跳过启动',
    ]);
    expect(log.join()).not.toContain('secret');

    await stopComfyUI(shared, line => lines.push(line));
    expect(log).toContain(`信息 环境部署 ComfyUI 进程已终止 (PID: ${pid})`);
    expect(existsSync(engine('comfyui.pid'))).toBe(false);
    expect(lines.at(-1)).toBe('[DONE] ComfyUI 已停止');
    await vi.waitFor(() => expect(processesOf(home)).toEqual([]));
  });

  it('does not come up after it was stopped while its start was prepared', async () => {
    vi.mocked(pythonBridge.startAndSend).mockImplementation(async command => {
      if (command === 'fix_cpp_runtime') await stopComfyUI(shared, line => lines.push(line));
      return answers[command];
    });
    expect(await start()).toMatchObject({ success: false, error: 'ComfyUI 已停止' });
    expect([hasOwnServer(), lines]).toEqual([false, ['[DONE] ComfyUI 已停止']]);
  });

  it('stops in whatever folder the user has it', async () => {
    const chosen = join(home, 'art');
    layComfyUI(chosen);
    choose({ comfyuiInstallDir: chosen });
    isOver = checkComfyUIApi;
    expect(await startBehindSplash()).toBe(true);
    // Where a process doesn't tell its command line, only its folder's name is left to find it by.
    putPrograms({ powershell: '' });
    await stopComfyUI(shared, line => lines.push(line));
    await vi.waitFor(() => expect(hasOwnServer()).toBe(false));
  });

  it('leaves a program alone that has got the recorded id', async () => {
    writeFileSync(engine('comfyui.pid'), String(process.pid));
    await stopComfyUI(shared, line => lines.push(line));
    expect(log.join()).not.toContain('进程已终止');
    expect(lines).toEqual(['[DONE] ComfyUI 已停止']);
  });

  it.each([
    [
      'OSError: [WinError 1114] c10.dll',
      '真实错误: OSError: [WinError 1114] c10.dll 日志显示与 VC++ 运行库相关',
    ],
    ['Error: port taken', '真实错误: Error: port taken 日志未显示运行库问题'],
    ['bye', '但日志中**没有致命错误**'],
  ])('explains a crash after "%s"', async (last, tip) => {
    writeFileSync(engine('comfyui.log'), 'Traceback of an earlier run\n');
    vi.stubEnv('BEFORE_SERVING', `print("${last}"); sys.exit(3)`);
    isOver = () => existsSync(engine('comfyui.log')) && trace().includes('child exit');
    const reply = await start();
    expect(reply).toMatchObject({ success: false, crashed: true, exitCode: 3, signalCode: null });
    expect('error' in reply && reply.error).toContain('（退出码 3）');
    expect('error' in reply && reply.error).toContain(tip);
    expect(lines.at(-1)).toBe(`[ERROR] ${'error' in reply && reply.error}`);
    expect(existsSync(engine('comfyui.pid'))).toBe(false);
  });

  it('goes on loading after a minute', async () => {
    vi.stubEnv('BEFORE_SERVING', 'time.sleep(600)');
    expect(await start()).toMatchObject({ success: false, apiRunning: false, error: 'API 60秒内未上线' });
    expect(vi.mocked(clock.sleep).mock.calls).toEqual([[6000], ...Array(30).fill([2000])]);
    expect(lines.at(-1)).toContain('[WARN]');
    expect(read(engine('comfyui.pid'))).toBe(String((await serverOf('main.py')).pid));
  });

  it('says what is missing, also where it can keep no trace beside the engine', async () => {
    vi.spyOn(process, 'cwd').mockReturnValue(home);
    vi.stubEnv('APPDATA', join(home, 'other'));
    expect(await start()).toEqual({
      success: false,
      error: expect.stringContaining('未正确安装'),
      tracePath: join(home, '.vqr', 'comfyui-start-trace.log'),
    });
    answers['check_vcredist'] = { found: false };
    expect(await start()).toEqual({
      success: false,
      error: expect.stringContaining('本机未检测到可用的独立显卡'),
    });
    expect(await startBehindSplash()).toBe(false);
    expect(splash).toContain('skip 70 ComfyUI 未安装');
  });
});
