// Puts the voice-cloning engine on the machine, repairs it and takes it off: a Python environment of its own, the
// engine's source with its packages, and the model. What is there and whole is not fetched again.
import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { InstallReply } from '../../../channels/environment';
import type { VoiceEngineVerdict } from '../../../channels/media';
import { messageOf } from '../../../common/error-text';
import { writeLog } from '../../../common/logger';
import { getDepsBase } from '../data/vqr-root';
import { _installProcesses, listed } from '../environment/_env-shared';
import { fetchDamagedAgain } from '../environment/damaged-packages';
import { relayPieces, type Tell } from '../environment/install-progress';
import { _cosyEngineScript, _cosyVenvBase, _cosyVenvPython } from '../environment/voice-engine';
import { renameWhenFree } from '../files/rename';
import { type PythonRun, spawnEnvPy } from '../processes/env-py';
import { _runCosyEngine, _spawnVenvPy } from './cosyvoice-run';
import { _cosyInstallOfficialSource, hasSource, PACKAGE_SOURCES, PIP_INSTALL } from './cosyvoice-source';

const TAG = '环境检测';
const MINUTE_MS = 60_000;
const REPORTED = 400;

const modelFolder = () => join(_cosyVenvBase(), 'models', 'Fun-CosyVoice3-0.5B');
/** There while the environment is being made: its interpreter comes first, what installs packages last. */
const unfinishedEnvironment = () => join(_cosyVenvBase(), '.venv-unfinished');
const hasEnvironment = () => existsSync(_cosyVenvPython()) && !existsSync(unfinishedEnvironment());

const isModelThere = () => existsSync(join(modelFolder(), '.cosy_done'));

let isBusy = false;

/** One at a time: all three change the same folder. They run to their end, whatever the panel cancels. */
async function alone(cardId: string, work: () => Promise<InstallReply>): Promise<InstallReply> {
  if (isBusy) return { success: false, error: 'CosyVoice 3 正在安装、补装或卸载，请等它结束后再试' };
  isBusy = true;
  try {
    return await listed(_installProcesses, cardId, work);
  } finally {
    isBusy = false;
  }
}

const reasonOf = ({ err, out }: PythonRun, otherwise: string) => (err || out).slice(0, REPORTED) || otherwise;

export const installCosyVoice = (cardId: string, tell: Tell) =>
  alone(cardId, async () => {
    const say: Tell = line => tell(`[安装] CosyVoice 3: ${line}`);
    const installDir = _cosyVenvBase();
    writeLog(
      '信息',
      TAG,
      '开始安装 CosyVoice 3 声音克隆引擎（独立 venv + 模型下载，首次安装需 20~40 分钟）...',
    );
    say('创建独立虚拟环境 + 拉通义官方源码/依赖 + 下载 0.5B 权重（整仓 ~5.2GB）');

    const problem = (await createEnvironment(say, tell)) || (await installSource(say));
    if (problem) return { success: false, error: problem, installDir };

    say('依赖就绪，下载 3.0 模型权重（必需 ~6.1GB，国内 ModelScope 源，已下载部分自动跳过）');
    const { isDone, error: downloadError } = await downloadModel(tell);
    const verify = isDone ? await verifyDeeply() : '';
    const success = isDone && !verify;
    const error = success ? '' : downloadError || verify || 'verify 未通过';
    writeLog(success ? '信息' : '警告', TAG, `CosyVoice 3 安装${success ? '完成' : `失败: ${error}`}`);
    say(success ? '完成' : `失败 ${error}`);
    return { success, error, installDir, ...(!success && { verify }) };
  });

/** Answers what went wrong, or nothing. */
async function createEnvironment(say: Tell, tell: Tell): Promise<string> {
  // One that names a Python which has moved or gone is made anew, around its packages.
  if (hasEnvironment() && (await _spawnVenvPy(['--version'])).code === 0) return '';
  say('创建独立虚拟环境（不污染系统 Python）...');
  await mkdir(_cosyVenvBase(), { recursive: true });
  await writeFile(unfinishedEnvironment(), '');
  const run = await spawnEnvPy(
    ['-m', 'venv', join(_cosyVenvBase(), 'venv')],
    5 * MINUTE_MS,
    {},
    relayPieces(text => tell(text.slice(0, 300))),
  );
  if (run.code === 0 && existsSync(_cosyVenvPython())) {
    await rm(unfinishedEnvironment());
    return '';
  }
  say('创建虚拟环境失败');
  writeLog('警告', TAG, `CosyVoice 3 venv 创建失败: ${reasonOf(run, '')}`);
  return reasonOf(run, '创建虚拟环境失败');
}

async function installSource(say: Tell): Promise<string> {
  if (hasSource()) return '';
  const result = await _cosyInstallOfficialSource(say);
  return result.success ? '' : result.error;
}

async function downloadModel(tell: Tell): Promise<{ isDone: boolean; error: string }> {
  if (isModelThere()) return { isDone: true, error: '' };
  const download = async () => {
    const relay = relayPieces(text => {
      if (text.startsWith('[整体进度]') || /error/i.test(text)) tell(text.slice(0, 300));
    });
    const run = await _spawnVenvPy([_cosyEngineScript(), 'download'], 25 * MINUTE_MS, relay);
    if (run.code === 0) return { isDone: isModelThere(), error: '' };
    return { isDone: false, error: reasonOf(run, '模型下载失败') };
  };
  const first = await download();
  if (!first.error.includes('No module named')) return first;
  await _spawnVenvPy([...PIP_INSTALL, 'modelscope'], 3 * MINUTE_MS);
  return download();
}

/** Answers what the engine lacks, or nothing. A repair does without the model. */
async function verifyDeeply(needsModel = true): Promise<string> {
  if (!(await lackOf(needsModel))) return '';
  await fetchDamagedAgain(args => _spawnVenvPy(args, 30 * MINUTE_MS), PACKAGE_SOURCES);
  return lackOf(needsModel);
}

async function lackOf(needsModel: boolean): Promise<string> {
  const reply = await _runCosyEngine<VoiceEngineVerdict>(['verify', '--deep'], 1.5 * MINUTE_MS);
  const { ready, summary }: Partial<VoiceEngineVerdict> = 'ready' in reply ? reply : {};
  const { missing_pkgs = [], missing_files = [], missing_submodules = [] } = summary ?? {};
  if (ready || (summary?.pip_ok && !needsModel)) return '';
  return `verify 未通过：缺包=${missing_pkgs} 缺文件=${missing_files} 缺子模块=${missing_submodules}`;
}

/** Fetches the source and its packages again; environment, model and voices stay. */
export const repairCosyVoice = (cardId: string, tell: Tell) =>
  alone(cardId, async () => {
    const say: Tell = line => tell(`[补装] CosyVoice 3: ${line}`);
    writeLog('信息', TAG, '一键补装 CosyVoice 3 推理代码（不动模型）...');
    say('venv + 模型不动，只补 git clone 官方仓库 + 装 requirements.txt + 卸假包');
    const result = await _cosyInstallOfficialSource(say);
    const error = result.success ? await verifyDeeply(false) : result.error;
    if (error) {
      writeLog('警告', TAG, `CosyVoice 3 一键补装失败: ${error}`);
      return { success: false, error };
    }
    writeLog('信息', TAG, 'CosyVoice 3 一键补装完成，推理代码就绪');
    return { success: true, error: '', installDir: _cosyVenvBase() };
  });

/** The user's cloned voices go as well. */
export const uninstallCosyVoice = (cardId: string, tell: Tell) =>
  alone(cardId, async () => {
    const say: Tell = line => tell(`[卸载] CosyVoice 3: ${line}`);
    const installDir = _cosyVenvBase();
    writeLog('信息', TAG, '开始卸载 CosyVoice 3（删除 venv + 模型目录）...');
    say('清理独立环境目录（venv + 模型 + 源码，数 GB）');
    try {
      // Windows moves no folder of which a file is in use: the engine goes as a whole or stays as it is. What a killed
      // program leaves there goes at the next start.
      const aside = join(getDepsBase(), `_cosyvoice_tmp${Date.now()}`);
      if (existsSync(installDir)) await renameWhenFree(installDir, aside);
      await rm(aside, { recursive: true, force: true, maxRetries: 3 });
    } catch (failure) {
      const error = `无法删除（文件可能正被占用）: ${messageOf(failure)}`;
      writeLog('警告', TAG, `CosyVoice 3 卸载失败: ${error}`);
      say(`失败 ${error}`);
      return { success: false, error, installDir };
    }
    writeLog('信息', TAG, 'CosyVoice 3 卸载完成');
    say('完成');
    return { success: true, error: '', installDir };
  });
