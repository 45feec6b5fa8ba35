// Starts the model runner's server. It outlives the request that started it, and ends with the program.
//
// The two starts differ on purpose. Behind the splash the server must answer its model list, which is read right
// afterwards; on demand it is enough that the port is open, and a server that runs is never restarted.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { OllamaStartReply } from '../../../channels/engines';
import type { SplashSend } from '../../../channels/splash';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { Level } from '../../../common/logger';
import { sleep } from '../../../common/sleep';
import { takeTurn } from '../../../common/take-turn';
import { registeredProxy, setProxy, withoutLogin } from '../environment/system-proxy';
import { psLiteral } from '../processes/pwsh-resolver';
import { startAndSend } from '../processes/py_bridge';
import { failureOf, runChild, startChild } from '../processes/run-child';
import { endsWithProgram, failWhenClosing } from './closing';
import { wl } from './launcher-log';
import { headShows, OLLAMA_PORT } from './local-api';
import { chosenFolder } from './local-models';
import type { ModelShared } from './model-shared';

/** The client of the resident Python process, as the engine starts use it. */
export type PythonBridge = Pick<typeof import('../processes/py_bridge'), 'isReady' | 'send'>;

const POLLS = 8;
const POLL_MS = 1000;
const LIST_MS = 10_000;
const KILL_MS = 8000;
const PORT_RELEASE_MS = 1500;

/** Whether the server answers, which takes longer than that its port is open. */
export const checkOllamaApi = () =>
  headShows(OLLAMA_PORT, '/api/tags', ({ statusCode }) => statusCode === 200);

async function comesUp(answers: () => Promise<boolean>): Promise<boolean> {
  for (let polls = 0; polls < POLLS; polls++) {
    await sleep(POLL_MS);
    if (await answers()) return true;
  }
  return false;
}

/** The pages talk to the server from addresses of their own. */
export const environmentFor = (proxy?: string, models?: string): NodeJS.ProcessEnv => ({
  ...process.env,
  OLLAMA_ORIGINS: '*',
  ...(proxy && { HTTPS_PROXY: proxy, HTTP_PROXY: proxy }),
  ...(models && { OLLAMA_MODELS: models }),
});

/**
 * Through PowerShell, so that what the server starts in its turn has no console window either. Answers the id of that
 * helper, which ends at once.
 */
function launch(program: string, env: NodeJS.ProcessEnv): number {
  failWhenClosing();
  const script = [
    '$start = New-Object System.Diagnostics.ProcessStartInfo',
    `$start.FileName = ${psLiteral(program)}`,
    "$start.Arguments = 'serve'",
    '$start.UseShellExecute = $false',
    '$start.CreateNoWindow = $true',
    '$start.RedirectStandardOutput = $true',
    '$start.RedirectStandardError = $true',
    '[void][System.Diagnostics.Process]::Start($start)',
  ].join('; ');
  const helper = startChild('powershell', ['-NoProfile', '-Command', script], { env, stdio: 'ignore' });
  helper.unref();
  endsWithProgram(helper);
  return helper.pid ?? 0;
}

const log = (level: Level, message: string) => wl(level, 'Ollama', message);

/** Behind the splash. Answers whether the server answers; never fails. */
export async function detectAndStartOllama(bridge: PythonBridge, splashSend: SplashSend): Promise<boolean> {
  splashSend('正在检测 Ollama...', 'info', 10);
  log('信息', '开始检测...');
  if ((await checkOllamaApi()) && !(await stopBlindServer())) {
    splashSend('Ollama 已在运行', 'ok', 30);
    return true;
  }
  const program = await findProgram(bridge);
  if (!program) {
    splashSend('Ollama 未安装', 'skip', 30);
    log('信息', '未找到 ollama.exe，跳过');
    return false;
  }
  try {
    splashSend('正在启动 Ollama...', 'info', 15);
    log('信息', `启动: ${program}`);
    const id = launch(program, await environmentBehindSplash());
    if (await comesUp(checkOllamaApi)) {
      splashSend('Ollama 已启动', 'ok', 30);
      log('信息', `API 已上线 (PID: ${id})`);
      return true;
    }
    splashSend('Ollama 启动超时', 'err', 30);
    log('警告', '8秒内 API 未上线');
  } catch (error) {
    splashSend('Ollama 启动失败', 'err', 30);
    log('错误', messageOf(error));
  }
  return false;
}

/** A server that knows no models although the user's folder holds some was started without that folder. */
async function stopBlindServer(): Promise<boolean> {
  const folder = chosenFolder('ollamaModelsDir');
  if (!folder || attempt(() => readdirSync(join(folder, 'blobs')).length, 0) === 0) {
    log('信息', '端口 11434 已在线，跳过启动');
    return false;
  }
  const { stdout } = await runChild('ollama', ['list'], { timeoutMs: LIST_MS, utf8: true });
  // Below a heading.
  const models = stdout.split('\n').filter(line => line.trim()).length - 1;
  if (models > 0) {
    log('信息', `端口 11434 已在线，模型数: ${models}`);
    return false;
  }
  log('警告', `ollama 在线但模型列表为空，自定义目录 ${folder} 有 blobs，重启带 OLLAMA_MODELS`);
  await stopOllamaServe();
  await sleep(PORT_RELEASE_MS);
  return true;
}

/** Answers why it could not be done; nothing also when there was no server. */
export async function stopOllamaServe(): Promise<string> {
  const kill =
    "Get-Process -Name '*ollama*','*llama-server*' -ErrorAction SilentlyContinue | Stop-Process -Force";
  return failureOf(await runChild('powershell', ['-NoProfile', '-Command', kill], { timeoutMs: KILL_MS }));
}

const LOOK_UP = ['check_system_tool', { tool: 'ollama' }] as const;
const pathIn = (reply: unknown) => (reply as { full_path?: string } | null)?.full_path;

async function findProgram(bridge: PythonBridge): Promise<string | undefined> {
  try {
    return pathIn(await bridge.send(...LOOK_UP, 5000));
  } catch (error) {
    log('警告', `检测失败: ${messageOf(error)}`);
    return undefined;
  }
}

/** Its name alone where nobody knows its place. */
export const findOllama = async () => pathIn(await startAndSend(...LOOK_UP, 10_000)) || 'ollama';

async function environmentBehindSplash(): Promise<NodeJS.ProcessEnv> {
  let proxy = setProxy();
  if (!proxy) {
    proxy = await registeredProxy();
    if (proxy) log('信息', `检测到 Windows 系统代理: ${withoutLogin(proxy)}`);
  }
  log(
    '信息',
    proxy
      ? `使用代理: ${withoutLogin(proxy)}`
      : '未检测到代理（环境变量+系统代理均无），ollama serve 将直连（国内可能不通）',
  );
  const models = chosenFolder('ollamaModelsDir');
  if (models) log('信息', `模型目录: ${models}`);
  return environmentFor(proxy, models);
}

type Shared = Pick<
  ModelShared,
  'writeLog' | 'checkOllamaApiInternal' | 'getSystemProxyUrl' | 'getCustomOllamaModelsDir'
>;

/** For a page. A second request waits for the first and finds the server running. Fails with what the page is told. */
export const startOllamaServe = (shared: Shared): Promise<OllamaStartReply> =>
  takeTurn('start ollama', () => startOnDemand(shared));

async function startOnDemand(shared: Shared): Promise<OllamaStartReply> {
  const tell = (message: string) => shared.writeLog('信息', '环境部署', message);
  tell('启动 Ollama serve...');
  if (await shared.checkOllamaApiInternal()) {
    tell('Ollama 端口 11434 已在线，跳过启动');
    return { success: true, pid: 0, proxyUsed: false, apiRunning: true, alreadyRunning: true };
  }
  const program = await findOllama();
  const proxy = await shared.getSystemProxyUrl();
  if (proxy) tell(`Ollama serve 使用代理: ${withoutLogin(proxy)}`);
  const models = shared.getCustomOllamaModelsDir();
  if (models) tell(`Ollama 模型目录: ${models}`);
  const pid = launch(program, environmentFor(proxy, models));
  tell(`Ollama serve 已启动 (路径: ${program})`);
  const apiRunning = await comesUp(shared.checkOllamaApiInternal);
  return { success: true, pid, proxyUsed: Boolean(proxy), apiRunning };
}
