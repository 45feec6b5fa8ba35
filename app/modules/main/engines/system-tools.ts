// Installs the base tools behind the panel's cards, and removes them and the program's own packages.
import { join } from 'node:path';
import type { InstallReply } from '../../../channels/environment';
import { messageOf } from '../../../common/error-text';
import { writeLog } from '../../../common/logger';
import { FFMPEG_PACKAGE } from '../../../settings';
import { holdChild, listed } from '../environment/_env-shared';
import { installOneDep } from '../environment/deps-selfheal';
import { relayLines, relayPieces, type Tell } from '../environment/install-progress';
import { canRunNpm, getProgramRoot, runNpm } from '../environment/npm-env';
import { addNewFolders } from '../processes/env-path-guard';
import { NPM_DEPS, PY_DEPS, spawnEnvPy } from '../processes/env-py';
import { type RunOptions, runChild } from '../processes/run-child';
import type { ModelShared } from './model-shared';
import { isInstalledNow } from './winget';

const TAG = '环境部署';
const INSTALL_MS = 1_800_000;
const UNINSTALL_MS = 180_000;
const PIP_MS = 60_000;
const SHOWN_OF_ERRORS = 500;

const log = (text: string) => writeLog('信息', TAG, text);
const logEnd = (success: boolean, done: string, failed: string) =>
  writeLog(success ? '信息' : '警告', TAG, success ? done : failed);

/** Packages of which the program has a portable copy, and the runtime that it is. */
const PORTABLE_MAP = new Map([
  ['Git.Git', 'git'],
  [FFMPEG_PACKAGE, 'ffmpeg'],
  ['7zip.7zip', '7z'],
  ['Python.Python.3.12', 'python'],
  ['Microsoft.VCRedist.2015+.x64', 'vcredist'],
]);

/** Everything that the program can't install by itself goes through the system's package manager. */
export async function installSystemTool(
  { _installProcesses }: Pick<ModelShared, '_installProcesses'>,
  cardId: string,
  tool: string,
  tell: Tell,
): Promise<InstallReply> {
  if (!tool) return { success: false, error: '缺少软件包 ID' };
  log(`开始安装 ${tool}...`);
  const runtime = PORTABLE_MAP.get(tool);
  if (runtime) return installRuntime(tool, runtime, tell);
  return listed(_installProcesses, cardId, slot => installByWinget(tool, tell, holdChild(slot)));
}

async function installRuntime(tool: string, runtime: string, tell: Tell): Promise<InstallReply> {
  tell(`[安装] ${tool} 走自建 COS 快源便携版（断点续传，国内直连）...`);
  const result = await installOneDep(runtime, { onMsg: text => tell(`[便携] ${text}`), log: writeLog });
  logEnd(result.ok, `${tool} 便携版安装完成`, `${tool} 便携版安装失败`);
  tell(
    result.ok ? `[DONE] ${tool} 安装完成（便携目录）` : `[ERROR] ${tool} 便携版安装失败，请检查网络后重试`,
  );
  return {
    success: result.ok,
    error: result.ok ? '' : result.error || 'unknown',
    installDir: '便携目录(%APPDATA%\\VQR\\deps)',
  };
}

const WINGET_DIR = 'winget 管理的系统位置';

async function runWinget(args: string[], tell: Tell, options: RunOptions) {
  const relay = relayLines(tell);
  const run = await runChild('winget', args, { ...options, onData: relay.onData });
  relay.end();
  // How a child ends that was ended tells nothing.
  return { ...run, code: run.exceeded ? null : run.code };
}

async function installByWinget(
  tool: string,
  tell: Tell,
  onStart: RunOptions['onStart'],
): Promise<InstallReply> {
  tell(`[安装] ${tool} (winget install --id ${tool})`);
  // The other source, the system's store, is out of reach for many, and would end the whole install.
  const source = ['--source', 'winget'];
  const options = ['--silent', '--verbose-logs', '--accept-package-agreements', '--accept-source-agreements'];
  const run = await runWinget(['install', '--id', tool, ...source, ...options], tell, {
    timeoutMs: INSTALL_MS,
    onStart,
  });
  const { code, stderr, error, exceeded } = run;
  if (error) {
    writeLog('警告', TAG, `${tool} 安装进程出错: ${messageOf(error)}`);
    tell(`[ERROR] ${messageOf(error)}`);
    return { success: false, error: messageOf(error) };
  }
  if (exceeded) {
    writeLog('警告', TAG, `${tool} 安装超时（30 分钟），已强制取消`);
    tell(`[ERROR] ${tool} 安装超时（30 分钟），已强制取消。请检查网络后重试`);
  }
  const success = isInstalledNow(run);
  if (success) await addNewFolders();
  logEnd(success, `${tool} 安装完成`, `${tool} 安装失败 (code=${code})`);
  tell(success ? `[DONE] ${tool} 安装完成，目录: winget 管理系统位置` : `[ERROR] 安装失败 (code=${code})`);
  if (exceeded) return { success: false, error: '安装超时（30 分钟）' };
  return { success, code, error: success ? '' : stderr.slice(-SHOWN_OF_ERRORS), installDir: WINGET_DIR };
}

export async function uninstallSystemTool(tool: string, tell: Tell): Promise<InstallReply> {
  if (!tool) return { success: false, error: '缺少软件包 ID' };
  const texts = { name: tool, command: `winget uninstall --id ${tool}`, place: 'winget 管理系统位置' };
  const reply = await uninstallByWinget(tool, texts, tell);
  return 'code' in reply ? { ...reply, installDir: WINGET_DIR } : reply;
}

/** The texts tell the user what is removed, how, and from where. */
export async function uninstallByWinget(
  id: string,
  { name, command, place }: { name: string; command: string; place: string },
  tell: Tell,
): Promise<InstallReply> {
  log(`开始卸载 ${name}...`);
  tell(`[卸载] ${name} (${command})`);
  const options = ['--silent', '--verbose-logs', '--accept-source-agreements'];
  const { code, stderr, error } = await runWinget(['uninstall', '--id', id, ...options], tell, {
    timeoutMs: UNINSTALL_MS,
  });
  if (error) {
    tell(`[ERROR] ${messageOf(error)}`);
    return { success: false, error: messageOf(error) };
  }
  const success = code === 0;
  // Latin letters are set off from Chinese ones.
  const subject = /[!-~]$/.test(name) ? `${name} ` : name;
  logEnd(success, `${subject}卸载完成`, `${subject}卸载失败 (code=${code})`);
  tell(success ? `[DONE] ${subject}已卸载，目录: ${place}` : `[ERROR] 卸载失败 (code=${code})`);
  return { success, code, error: stderr.slice(-SHOWN_OF_ERRORS), installDir: place };
}

/** Removes the packages that the program itself runs on. */
export async function uninstallDeps(type: unknown, tell: Tell): Promise<InstallReply> {
  if (type === 'pip') return uninstallPythonDeps(tell);
  if (type === 'npm') return uninstallNpmDeps(tell);
  return { success: false, error: `未知卸载类型: ${type}` };
}

async function uninstallPythonDeps(tell: Tell): Promise<InstallReply> {
  const installDir = 'Python site-packages';
  log('开始卸载 Python 依赖...');
  tell(`[卸载] pip 依赖: ${PY_DEPS.join(', ')}`);
  const args = ['-m', 'pip', 'uninstall', '-y', '-v', '--disable-pip-version-check', ...PY_DEPS];
  const { code, err } = await spawnEnvPy(args, PIP_MS);
  const success = code === 0;
  logEnd(success, 'Python 依赖卸载完成', 'Python 依赖卸载失败');
  tell(success ? `[DONE] pip 依赖已卸载，目录: ${installDir}` : '[ERROR] pip 卸载失败');
  return { success, installDir, error: err };
}

async function uninstallNpmDeps(tell: Tell): Promise<InstallReply> {
  const root = getProgramRoot();
  log('开始卸载 npm 依赖...');
  tell(`[卸载] npm 依赖: ${NPM_DEPS.join(', ')}`);
  if (!canRunNpm()) {
    const error = '这台电脑的命令行组件(cmd.exe)缺失或损坏，无法卸载 npm 依赖。请修复系统后再试';
    return { success: false, error };
  }
  const args = ['uninstall', ...NPM_DEPS, '--no-audit', '--no-fund', '--loglevel=verbose'];
  const { code, stderr, error } = await runNpm(args, { cwd: root, onData: relayPieces(tell) });
  if (error) return { success: false, error: messageOf(error) };
  const success = code === 0;
  const installDir = join(root, 'node_modules');
  logEnd(success, 'npm 依赖卸载完成', 'npm 依赖卸载失败');
  tell(success ? `[DONE] npm 依赖已卸载，目录: ${installDir}` : '[ERROR] 卸载失败');
  return { success, installDir, error: stderr.slice(-SHOWN_OF_ERRORS) };
}
