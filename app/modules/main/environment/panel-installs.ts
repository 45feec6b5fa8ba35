// What the cards of the environment panel install and remove: the program's own packages, those of its tools, and the
// HyperFrames command. Each can be cancelled and asked for again.
import { join } from 'node:path';
import components from '../../../../scripts/components.json';
import type { InstallReply } from '../../../channels/environment';
import { messageOf } from '../../../common/error-text';
import { writeLog } from '../../../common/logger';
import { takeTurn } from '../../../common/take-turn';
import {
  NPM_DEPS,
  PIP_ENVIRONMENT,
  PIP_SOURCE,
  PY_DEPS,
  type PythonRun,
  spawnEnvPy,
  versionLimits,
} from '../processes/env-py';
import { _installProcesses, holdChild, type InstallSlot, listed } from './_env-shared';
import { fetchDamagedAgain } from './damaged-packages';
import { installHyperframes, uninstallHyperframes } from './hyperframes-setup';
import { relayLines, relayPieces, type Tell } from './install-progress';
import { canRunNpm, getProgramRoot, runNpm } from './npm-env';
import { type Download, fetchSpeechModels } from './speech-models';

const TAG = '环境检测';
const IN_PYTHON = 'Python site-packages';
const GLOBAL_NPM = '全局 npm';

const log = (text: string) => writeLog('信息', TAG, text);
const logEnd = (work: string, success: boolean, problem: string) =>
  writeLog(success ? '信息' : '警告', TAG, success ? `${work}完成` : `${work}失败: ${problem}`);

const LOADING_MS = 120_000;
const PIP_OPTIONS = ['--disable-pip-version-check', '--no-input'];
const INSTALL_OPTIONS = ['-v', ...PIP_SOURCE];

/** Two that change the same packages would leave broken ones there: the second waits. */
const inTurn = (slot: InstallSlot, change: () => Promise<PythonRun>): Promise<PythonRun> =>
  takeTurn('packages of Python', async () => (slot.canceled ? { code: -1, out: '', err: '' } : change()));

/** By the names that pip and Python know them by. Those that can't be loaded afterwards aren't installed. */
const installPackages = (
  packages: Record<string, string>,
  timeoutMs: number,
  slot: InstallSlot,
  tell?: Tell,
  options: string[] = [],
) => inTurn(slot, () => install(packages, timeoutMs, slot, tell, options));

async function install(
  packages: Record<string, string>,
  timeoutMs: number,
  slot: InstallSlot,
  tell: Tell | undefined,
  options: string[],
): Promise<PythonRun> {
  // The page reads the progress of downloads from these lines.
  const onData = tell && relayPieces(text => tell(`[pip] ${text}`));
  const run = (args: string[]) => spawnEnvPy(args, timeoutMs, PIP_ENVIRONMENT, onData, holdChild(slot));
  const load = () =>
    spawnEnvPy(['-c', `import ${Object.values(packages)}`], LOADING_MS, {}, undefined, holdChild(slot));

  const wanted = [...INSTALL_OPTIONS, ...versionLimits(), ...options, ...Object.keys(packages)];
  const installed = await run(['-m', 'pip', 'install', ...wanted]);
  if (installed.code !== 0 || slot.canceled || (await load()).code === 0 || slot.canceled) return installed;
  await fetchDamagedAgain(run, INSTALL_OPTIONS);
  const loaded = await load();
  return loaded.code === 0 ? installed : loaded;
}

/** npm has its turn when pip has failed, too. */
export const installPythonDeps = (cardId: string, tell: Tell) =>
  listed(_installProcesses, cardId, async (slot): Promise<InstallReply> => {
    const cancelled = (): InstallReply => {
      tell('[取消] 已取消安装');
      return { success: false, error: '用户取消' };
    };
    log('开始安装 Python 依赖...');
    tell(`[安装] pip 依赖: ${PY_DEPS.join(', ')}`);
    const pip = await installPackages(components.packages.core, 120_000, slot);
    if (slot.canceled) return cancelled();
    const hasPip = pip.code === 0;
    logEnd('Python 依赖安装', hasPip, pip.err);
    tell(hasPip ? `[DONE] pip 依赖安装完成，目录: ${IN_PYTHON}` : '[ERROR] pip 安装失败');

    const modules = join(getProgramRoot(), 'node_modules');
    log('开始安装 npm 依赖...');
    tell(`[安装] npm 依赖: ${NPM_DEPS.join(', ')}`);
    const npm = await installNpmDeps(slot, tell);
    if (slot.canceled) return cancelled();
    logEnd('npm 依赖安装', npm.success, npm.error);
    tell(npm.success ? `[DONE] npm 依赖安装完成，目录: ${modules}` : '[ERROR] npm 安装失败');
    return {
      success: hasPip && npm.success,
      output: '',
      error: [pip.err, npm.error].filter(Boolean).join('; '),
      installDir: `${IN_PYTHON} + ${modules}`,
    };
  });

async function installNpmDeps(slot: InstallSlot, tell: Tell): Promise<{ success: boolean; error: string }> {
  if (!canRunNpm()) {
    const error = '这台电脑的命令行组件(cmd.exe)缺失或损坏，无法自动安装 npm 依赖。请修复系统后再试';
    return { success: false, error };
  }
  const relay = relayLines(tell);
  const { code, stderr, error } = await runNpm(['install', '--no-audit', '--no-fund', '--loglevel=verbose'], {
    cwd: getProgramRoot(),
    onStart: holdChild(slot),
    onData: relay.onData,
  });
  relay.end();
  return { success: code === 0, error: error ? messageOf(error) : stderr.trim() };
}

interface PackageJob {
  run(slot: InstallSlot, tell: Tell): Promise<PythonRun>;
  /** What the log says first, what the page is shown, and what the log calls the work. */
  texts: [begin: string, line: string, work: string];
  cancelled: InstallReply;
  /** Packages that were not there are removed as well. */
  takesAbsence?: boolean;
}

const packageJob =
  ({ run, texts, cancelled, takesAbsence }: PackageJob) =>
  (cardId: string, tell: Tell) =>
    listed(_installProcesses, cardId, async (slot): Promise<InstallReply> => {
      const [begin, line, work] = texts;
      log(begin);
      tell(line);
      const { code, out, err } = await run(slot, tell);
      if (slot.canceled) return cancelled;
      const success = code === 0 || (takesAbsence === true && /not installed/i.test(out + err));
      logEnd(work, success, err);
      return { success, error: success ? '' : err, installDir: IN_PYTHON };
    });

const removal =
  (...packages: string[]): PackageJob['run'] =>
  slot => {
    const args = ['-m', 'pip', 'uninstall', '-y', ...PIP_OPTIONS, ...packages];
    return inTurn(slot, () => spawnEnvPy(args, 300_000, {}, undefined, holdChild(slot)));
  };

const { ocr, video } = components.packages;
const [OCR, VIDEO] = [Object.keys(ocr), Object.keys(video)];

export const installRapidocr = packageJob({
  run: (slot, tell) => installPackages(ocr, 600_000, slot, tell),
  texts: [`开始安装 RapidOCR (Python 包 ${OCR})...`, `[安装] RapidOCR: pip install ${OCR}`, 'RapidOCR 安装'],
  cancelled: { success: false, error: '用户取消' },
});

export const uninstallRapidocr = packageJob({
  run: removal(...OCR),
  texts: [
    `开始卸载 RapidOCR (Python 包 ${OCR})...`,
    `[卸载] RapidOCR: pip uninstall ${OCR}`,
    'RapidOCR 卸载',
  ],
  cancelled: { success: false, error: '用户取消' },
  takesAbsence: true,
});

const installVideoPackages = packageJob({
  // Old versions of edge-tts stop working when the service behind them changes.
  run: (slot, tell) => installPackages(video, 600_000, slot, tell, ['--upgrade']),
  texts: [
    `开始安装视频剪辑工具链 (${VIDEO.join(' + ')})...`,
    `[安装] 视频剪辑工具链: pip install ${VIDEO.join(' ')}`,
    '视频剪辑工具链安装',
  ],
  cancelled: { success: false, error: '已取消', installDir: IN_PYTHON },
});

/** The answer tells of the packages alone; how the models went, the page reads from the lines. */
export async function installVideoDeps(
  cardId: string,
  tell: Tell,
  download: Download,
): Promise<InstallReply> {
  const reply = await installVideoPackages(cardId, tell);
  if (reply.success) await fetchSpeechModels(tell, download);
  return reply;
}

/** Older versions installed one more package. The speech models stay. */
export const uninstallVideoDeps = packageJob({
  run: removal(...VIDEO, 'moviepy'),
  texts: ['开始卸载视频剪辑工具链...', '[卸载] 视频剪辑工具链: pip uninstall', '视频剪辑工具链卸载'],
  cancelled: { success: false, error: '已取消', installDir: IN_PYTHON },
});

const HYPERFRAMES_CANCELLED: InstallReply = { success: false, error: '已取消', installDir: GLOBAL_NPM };

export const installHyperframesCard = (cardId: string, tell: Tell) =>
  listed(_installProcesses, cardId, async (slot): Promise<InstallReply> => {
    log('开始安装网感特效引擎 (HyperFrames)...');
    const result = await installHyperframes({ onMsg: tell, log: writeLog, onChild: holdChild(slot) });
    if (slot.canceled) return HYPERFRAMES_CANCELLED;
    if (!result.success) return result;
    tell('[DONE] HyperFrames 安装完成（已复用系统 Chromium，未下载浏览器）');
    log('HyperFrames 安装完成（复用系统浏览器）');
    return result;
  });

export const uninstallHyperframesCard = (cardId: string, tell: Tell) =>
  listed(_installProcesses, cardId, async (slot): Promise<InstallReply> => {
    log('开始卸载 HyperFrames...');
    tell('[卸载] HyperFrames: npm uninstall -g');
    const { success, error } = await uninstallHyperframes({ log: writeLog, onChild: holdChild(slot) });
    if (slot.canceled) return HYPERFRAMES_CANCELLED;
    tell(success ? '[DONE] HyperFrames 卸载完成' : '[ERROR] HyperFrames 卸载失败');
    return { success, error: success ? '' : error || '卸载失败', installDir: GLOBAL_NPM };
  });
