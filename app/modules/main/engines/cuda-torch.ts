// Installs the build of PyTorch for NVIDIA cards into the workflow engine's Python, and removes it. pip runs as a child
// of its own: the resident Python process would answer nobody for as long as the downloads take.
import { existsSync } from 'node:fs';
import type { Failure } from '../../../channels/replies';
import { messageOf } from '../../../common/error-text';
import { PYTORCH_INDEX, PYTORCH_MIRROR } from '../../../settings';
import { getComfyUIBasedir } from '../data/vqr-root';
import { holdChild, type InstallSlot, listed } from '../environment/_env-shared';
import { fetchDamagedAgain } from '../environment/damaged-packages';
import { relayPieces, type Tell } from '../environment/install-progress';
import { withoutLogin } from '../environment/system-proxy';
import { failureOf, runChild } from '../processes/run-child';
import { installLayout } from './comfyui-layout';
import type { ModelShared } from './model-shared';

type Shared = Pick<ModelShared, 'writeLog' | 'getSystemProxyUrl' | '_installProcesses'>;

const PACKAGES = ['torch', 'torchvision', 'torchaudio'];
const IN_PYTHON = 'Python site-packages';
const INDEXES = [
  { name: 'PyTorch官方', url: `${PYTORCH_INDEX}/cu130` },
  { name: '南京大学镜像', url: `${PYTORCH_MIRROR}/cu130` },
];
/** For each index. */
const INSTALL_MS = 1_800_000;
const LOADING_MS = 300_000;
const CANCELLED = { success: false, error: '用户取消' } as const;

/** That of the engine's default folder, else whatever PATH has. */
function getTorchPythonExe(): string {
  const { python } = installLayout(getComfyUIBasedir());
  return existsSync(python) ? python : 'python';
}

const environmentFor = (proxy?: string): NodeJS.ProcessEnv => ({
  ...process.env,
  ...(proxy && { HTTPS_PROXY: proxy, HTTP_PROXY: proxy }),
});

/** pip draws its progress over and over: the page gets each drawing as a line. */
const relayDrawings = (tell: Tell) =>
  relayPieces(text => {
    for (const line of text.split(/[\r\n]/)) if (line.trim()) tell(line.trim());
  });

async function runPython(
  python: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
  slot: InstallSlot,
  tell: Tell,
  timeoutMs?: number,
) {
  const onData = relayDrawings(tell);
  const options = { env, timeoutMs, onStart: holdChild(slot), onData };
  const run = await runChild(python, args, options);
  slot.child = null;
  // How a child ends that was ended tells nothing.
  return { error: run.error, code: run.exceeded ? null : run.code, out: run.stdout };
}

/** The last words are the reason. */
async function whyNotLoaded(python: string): Promise<string> {
  const run = await runChild(python, ['-c', 'import torch'], { timeoutMs: LOADING_MS });
  return failureOf(run) && (run.stderr.trim().split('\n').at(-1) || failureOf(run));
}

type TorchInstall = { success: true; mirror: string } | Failure;

export async function installCudaTorch(shared: Shared, cardId: string, tell: Tell): Promise<TorchInstall> {
  const { writeLog, _installProcesses } = shared;
  writeLog('信息', '环境部署', '开始安装 PyTorch CUDA 13.0...');
  tell(`[安装] PyTorch CUDA 13.0 (pip install ${PACKAGES.join(' ')})`);
  tell('⏳ 正在安装，约 2.5GB 下载，请耐心等待（实时进度见下方）...');
  const result = await listed(_installProcesses, cardId, slot => installFromIndexes(shared, slot, tell));
  if (result.success) {
    writeLog('信息', '环境部署', 'PyTorch CUDA 安装完成');
    tell(`[DONE] PyTorch CUDA 安装完成（${result.mirror}），目录: ${IN_PYTHON}`);
  } else {
    writeLog('警告', '环境部署', 'PyTorch CUDA 安装失败');
    tell(`[ERROR] 安装失败: ${result.error}`);
  }
  return result;
}

async function installFromIndexes(
  { writeLog, getSystemProxyUrl }: Shared,
  slot: InstallSlot,
  tell: Tell,
): Promise<TorchInstall> {
  const python = getTorchPythonExe();
  tell(`[环境] 使用 Python: ${python}`);
  const proxy = await getSystemProxyUrl();
  if (proxy) {
    writeLog('信息', '环境部署', `PyTorch 安装使用代理: ${withoutLogin(proxy)}`);
    tell(`[网络] 已应用系统代理: ${withoutLogin(proxy)}`);
  }
  if (slot.canceled) {
    tell('[取消] 已取消安装');
    return CANCELLED;
  }
  const options = ['--progress-bar', 'on', '--disable-pip-version-check', '--no-input'];
  for (const { name, url } of INDEXES) {
    tell(`[下载] 尝试 ${name} — ${url}`);
    const from = ['--index-url', url, ...options, '--default-timeout', '120'];
    const run = (args: readonly string[]) =>
      runPython(python, args, environmentFor(proxy), slot, tell, INSTALL_MS);
    const { error, code } = await run(['-m', 'pip', 'install', ...PACKAGES, ...from]);
    if (slot.canceled) return CANCELLED;
    if (code === 0) {
      if (!(await whyNotLoaded(python))) return { success: true, mirror: name };
      await fetchDamagedAgain(run, from);
      const problem = await whyNotLoaded(python);
      if (slot.canceled) return CANCELLED;
      return problem
        ? { success: false, error: `PyTorch 已安装，但无法加载：${problem}` }
        : { success: true, mirror: name };
    }
    const failure = error ? `启动失败: ${messageOf(error)}` : `失败 (code=${code})`;
    tell(`[WARN] ${name} ${failure}，尝试备用源...`);
  }
  return { success: false, error: '所有镜像源均失败' };
}

/** Can be cancelled where a card is named. */
export async function uninstallCudaTorch(
  { writeLog, getSystemProxyUrl, _installProcesses }: Shared,
  cardId: string,
  tell: Tell,
): Promise<{ success: boolean; code: number | null } | Failure> {
  writeLog('信息', '环境部署', '开始卸载 PyTorch CUDA...');
  tell(`[卸载] PyTorch CUDA (pip uninstall ${PACKAGES.join(' ')})`);
  const ledger = cardId ? _installProcesses : new Map();
  const { error, code } = await listed(ledger, cardId, async slot => {
    const env = environmentFor(await getSystemProxyUrl());
    const args = ['-m', 'pip', 'uninstall', '-y', '--quiet', ...PACKAGES];
    return runPython(getTorchPythonExe(), args, env, slot, tell);
  });
  tell(code === 0 ? `[DONE] PyTorch CUDA 已卸载，目录: ${IN_PYTHON}` : '[ERROR] 卸载失败');
  return error ? { success: false, error: messageOf(error) } : { success: code === 0, code };
}
