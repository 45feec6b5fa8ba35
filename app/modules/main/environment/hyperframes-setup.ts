// Installs and removes HyperFrames, the command-line tool that renders HTML compositions to video, and the browser that
// it renders with.
import type { ChildProcess } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, symlink, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, dirname, extname, join } from 'node:path';
import components from '../../../../scripts/components.json';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { type WriteLog, writeLog } from '../../../common/logger';
import { takeTurn } from '../../../common/take-turn';
import { HF_COS, NPM_MIRROR, NPM_MIRROR_NAME, NPM_REGISTRY } from '../../../settings';
import { getAutomationBrowsers, getBrowsersBase, RENDER_BROWSER } from '../data/vqr-root';
import { resolveCmd } from '../processes/env-path-guard';
import { failureOf, type RunOptions, runChild } from '../processes/run-child';
import { isWholeArchive } from './archive';
import { getDepsDir } from './deps-selfheal';
import { removeDownload } from './download-record';
import { installPortable } from './install-methods';
import { relayPieces } from './install-progress';
import { canRunNpm, findPortableNpm, npmEnvFor, npmErrorsIn, runNpm } from './npm-env';
import { _downloadWithResume } from './start-up-download';

export interface SetupOptions {
  onMsg?(text: string): void;
  /**
   * Gets the outcome of an install or uninstall. What npm says while installing goes to writeLog
   * whether this is given or not.
   */
  log?: WriteLog;
  /** Gets the running npm, so that a cancellation can end it. */
  onChild?(child: ChildProcess): void;
}

/**
 * Judge by success alone: after an uninstall that worked, error can still hold what npm wrote to
 * stderr.
 */
export interface SetupResult {
  success: boolean;
  error: string;
  /**
   * Words for the user, not a path to open: it may say 全局 npm.
   */
  installDir: string;
}

export const HF_BROWSER_VER = components.browser.version;
const HF_ZIP = `chrome-headless-shell-${components.browser.build}.zip`;
/**
 * Taken by position: the build's folder, the platform's folder within it, and the program's file
 * name. shellFolder and fetchShell build their paths from the same three, so where the archive is
 * unpacked and where the program is looked for agree.
 */
const [SHELL_BUILD, SHELL_PLATFORM, SHELL_PROGRAM] = RENDER_BROWSER;

const SEARCH_MS = 5000;
const SCRIPT_MS = 25_000;
const COMMAND_MS = 15_000;
/** The program's start may be waiting for it. */
const NPM_MS = 900_000;
/**
 * Counts pieces, not characters. With LOGGED_LENGTH it limits one npm run to 400 × 800 = 320,000
 * characters of running log.
 */
const LOGGED_PIECES = 400;
const LOGGED_LENGTH = 800;

const _puppeteerCacheDir = () => join(getBrowsersBase(), 'puppeteer');
const shellFolder = () => join(getAutomationBrowsers(), SHELL_BUILD, SHELL_PLATFORM);
const linkFolder = () => join(_puppeteerCacheDir(), 'chrome-headless-shell', HF_BROWSER_VER);

/** The command in the program's own folder. */
const portableEntry = () =>
  ['hyperframes.cmd', 'hyperframes'].map(name => join(getDepsDir(), 'node', name)).find(existsSync);

/** The command as npm has laid it down. */
async function _hyperframesEntry(): Promise<string | undefined> {
  // The program's own copy wins, and then `where` isn't run at all.
  const portable = portableEntry();
  if (portable) return portable;
  const { code, stdout } = await runChild('where', ['hyperframes'], { timeoutMs: SEARCH_MS });
  const found = code === 0 ? stdout.split(/\r?\n/).map(line => line.trim()) : [];
  // Also drops the blank line at the end of the output, since existsSync('') is false.
  const entries = found.filter(existsSync);
  // In order of preference, which outweighs the order of the hits: of "hyperframes" and
  // "hyperframes.cmd" the second is taken, though `where` may list it later. Without any of these
  // endings the first hit is used, and with no hits the result is undefined.
  const endings = ['.cmd', '.js', '.exe', '.bat'];
  const runnable = endings.map(ending => entries.find(entry => extname(entry).toLowerCase() === ending));
  return runnable.find(Boolean) ?? entries[0];
}

/** The script behind the command. Started by itself, it needs no `node` on PATH. */
function scriptBehind(entry: string): string | undefined {
  // On Windows npm puts global packages into node_modules beside the commands, so the package is
  // found from the command's own folder.
  const folder = join(dirname(entry), 'node_modules', 'hyperframes');
  const { bin } = attempt(() => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))) ?? {};
  // In package.json, bin is either one path or a map from command names to paths. If neither gives
  // a script, or the file can't be read, the caller falls back on the command itself.
  const script = typeof bin === 'string' ? bin : bin?.hyperframes;
  return script && join(folder, String(script));
}

const succeeds = async (command: string, args: string[], options: RunOptions) =>
  (await runChild(command, args, options)).code === 0;

/** Whether the tool really runs: files alone prove nothing. */
export async function isHyperframesInstalled(): Promise<boolean> {
  const entry = await _hyperframesEntry();
  if (!entry) return false;
  const script = scriptBehind(entry);
  // A try that fails doesn't settle the matter: the portable Node.js comes first, then this
  // program's own executable, then the command as it lies there. Each may be missing or broken
  // while another works.
  if (script) {
    const args = [script, '--version'];
    const node = join(getDepsDir(), 'node', 'node.exe');
    if (existsSync(node) && (await succeeds(node, args, { timeoutMs: SCRIPT_MS }))) return true;
    // Makes the Electron executable behave as plain Node.js. Without it, the call would start the
    // app again instead of running the script.
    const env = { ...process.env, ELECTRON_RUN_AS_NODE: '1' };
    if (await succeeds(process.execPath, args, { timeoutMs: SCRIPT_MS, env })) return true;
  }
  // Node.js starts batch files only through a shell. The quotes keep a path with spaces in one
  // piece, as the shell gets the whole line as text.
  const isBatch = /\.(cmd|bat)$/i.test(entry);
  return isBatch && resolveCmd()
    ? succeeds(`"${entry}" --version`, [], { timeoutMs: COMMAND_MS, shell: true })
    : succeeds(entry, ['--version'], { timeoutMs: COMMAND_MS });
}

/**
 * Looks for the program's file and starts nothing; one of the two folders is enough.
 */
export const isHyperframesBrowserReady = () =>
  [join(linkFolder(), SHELL_PLATFORM), shellFolder()].some(folder => existsSync(join(folder, SHELL_PROGRAM)));

export const isHyperframesReady = async () => (await isHyperframesInstalled()) && isHyperframesBrowserReady();

/** Fails when the browser can't be had. */
export async function setupHyperframesBrowser(onMsg: (text: string) => void = () => {}): Promise<void> {
  const program = join(shellFolder(), SHELL_PROGRAM);
  if (!existsSync(program)) {
    onMsg('[下载] HyperFrames: 本机没有浏览器内核，正在从 COS 下载（约 150MB）...');
    // fetchShell doesn't throw when the download or the unpacking fails, so the second look at the
    // program below is what turns that into an error.
    await fetchShell();
  }
  if (!existsSync(program)) {
    throw new Error(`未找到 Chromium 无头壳（本机未装 Playwright 且 COS 兜底下载失败）：${shellFolder()}`);
  }
  // existsSync follows links, so this is true only while the target exists too. A link that leads
  // nowhere goes on to be removed and made anew.
  if (existsSync(linkFolder())) return;
  // Makes the parent only: the link can't be created where a folder of its name already stands.
  await mkdir(dirname(linkFolder()), { recursive: true });
  // One whose target has moved away is still there.
  await unlink(linkFolder()).catch(() => {});
  // A junction needs no administrator.
  await symlink(shellFolder(), linkFolder(), 'junction').catch(() =>
    askCmd(`mklink /J "${linkFolder()}" "${shellFolder()}"`),
  );
}

/** For links that Node.js can't make or remove. Without an interpreter they stay as they are. */
async function askCmd(command: string): Promise<void> {
  // The exit is turned into an exception so that this can stand in a catch chain: in
  // setupHyperframesBrowser it reaches the caller, in removeHyperframesBrowser it is swallowed.
  const failure = resolveCmd() && failureOf(await runChild(command, [], { shell: true }));
  if (failure) throw new Error(failure);
}

async function fetchShell(): Promise<void> {
  const archive = join(tmpdir(), HF_ZIP);
  // The archive check is handed to the download, so unpacking starts only after the download has
  // reported success.
  const { ok } = await _downloadWithResume([HF_COS], archive, undefined, undefined, isWholeArchive);
  if (ok) {
    await mkdir(getAutomationBrowsers(), { recursive: true });
    // Returns its problem as text instead of throwing. It is only logged here, and the archive is
    // still removed below.
    const problem = await installPortable(archive, getAutomationBrowsers(), {
      name: 'HyperFrames',
      target: SHELL_BUILD,
      top: SHELL_BUILD,
      program: [SHELL_PLATFORM, SHELL_PROGRAM],
    });
    if (problem) writeLog('警告', '环境检测', `HyperFrames 浏览器内核安装失败: ${problem}`);
  }
  await removeDownload(archive);
}

/** Removes the link alone: the browser may serve others. */
export async function removeHyperframesBrowser(): Promise<void> {
  // A link whose target is gone counts as absent here and stays; the next setupHyperframesBrowser
  // unlinks it.
  if (!existsSync(linkFolder())) return;
  // rmdir without /s takes away a junction and leaves the folder that it leads to alone. If that
  // fails too, the error is dropped and the uninstall goes on.
  await unlink(linkFolder())
    .catch(() => askCmd(`rmdir "${linkFolder()}"`))
    .catch(() => {});
}

const NO_CMD = '这台电脑的命令行组件(cmd.exe)缺失或损坏';

/**
 * A code of -1 stands for an npm that wasn't started, failed to run or ended without a code. err
 * may hold text beside a code of 0, so the code decides.
 */
interface NpmRun {
  code: number;
  err: string;
}

/** Without the portable npm, the user's own does it. */
async function _npmInstallOnce(
  registry: string,
  { onMsg = () => {}, onChild }: SetupOptions,
): Promise<NpmRun> {
  const args = ['install', '-g', '--no-audit', '--no-fund', `--registry=${registry}`, 'hyperframes'];
  if (!canRunNpm()) return { code: -1, err: `${NO_CMD}，无法安装。请先修复系统` };

  // Gathered from the pieces as they come, each ended with a line break, because the failure log
  // and npmErrorsIn need the text after the run.
  const said = { stdout: '', stderr: '' };
  let pieces = 0;
  const options: RunOptions = {
    timeoutMs: NPM_MS,
    maxBytes: 0,
    onStart: onChild,
    onData: relayPieces((text, stream) => {
      said[stream] += `${text}\n`;
      onMsg(`[npm] ${text}`);
      pieces += 1;
      const tag = stream === 'stdout' ? 'npm|out' : 'npm|err';
      // After the 400th piece only this log falls silent; said and onMsg still get everything.
      if (pieces <= LOGGED_PIECES) writeLog('信息', tag, text.slice(0, LOGGED_LENGTH));
    }),
  };
  if (findPortableNpm(getDepsDir())) {
    onMsg(`[npm] 独立缓存目录: ${npmEnvFor(getDepsDir())['npm_config_cache'] ?? '?'}`);
  }
  const { code, error } = await runNpm(args, options);
  if (error) return { code: -1, err: messageOf(error) };
  if (code !== 0) {
    // The end of the output is kept, up to 8000 characters of stdout and 20,000 of stderr, since
    // npm sums up its errors last.
    const all = [
      `npm install 退出码 ${code}（registry=${registry}）`,
      '===== stdout 全量 =====',
      said.stdout.slice(-8000),
      '===== stderr 全量 =====',
      said.stderr.slice(-20_000),
    ];
    writeLog('警告', 'npm|全量', all.join('\n'));
  }
  return { code: code ?? -1, err: npmErrorsIn(said.stderr) };
}

/** Two installs at once would break each other's packages. */
export const installHyperframes = (options: SetupOptions = {}) =>
  takeTurn('install hyperframes', () => install(options));

async function install(options: SetupOptions): Promise<SetupResult> {
  const { onMsg = () => {}, log = () => {} } = options;
  // Settled before the try, so that the success and the failure result can both name the place.
  const isPortable = findPortableNpm(getDepsDir()) !== undefined;
  try {
    const runner = isPortable ? '使用便携 Node（%APPDATA%\\VQR\\deps）执行' : '执行';
    onMsg(`${runner} npm install -g hyperframes（${NPM_MIRROR_NAME} 镜像）...`);
    await installCommand(options);
    onMsg('准备 Chromium 无头壳（本机没有则从 COS 自动下载）...');
    // The message says that the command is installed already, because nothing is rolled back:
    // npm's part stays when the browser's part fails.
    await setupHyperframesBrowser(onMsg).catch(error => {
      throw new Error(`hyperframes CLI 已装，但浏览器内核未就位: ${messageOf(error)}`);
    });
    if (!isHyperframesBrowserReady()) {
      throw new Error('hyperframes CLI 已装，但浏览器内核验证失败（无头壳缺失）');
    }
    // Comes last, so PATH changes only after both the command and the browser have passed their
    // checks.
    putCommandOnPath();
    return {
      success: true,
      error: '',
      installDir: isPortable ? '便携 Node（%APPDATA%\\VQR\\deps\\node）' : '全局 npm',
    };
  } catch (error) {
    log('警告', '环境检测', `HyperFrames 安装失败: ${messageOf(error)}`);
    return { success: false, error: messageOf(error), installDir: isPortable ? '便携 Node' : '全局 npm' };
  }
}

/** What the mirror has may be incomplete: then the official registry gets its turn. */
async function installCommand(options: SetupOptions): Promise<void> {
  const first = await _npmInstallOnce(NPM_MIRROR, options);
  // An npm that fails ends the install here. The official registry is tried only when npm reported
  // success and the tool still doesn't run.
  if (first.code !== 0) throw new Error(first.err || `npm install 失败(code ${first.code})`);
  if (await isHyperframesInstalled()) return;
  options.onMsg?.('[重试] hyperframes 装好但跑不起来（镜像包可能残缺），自动卸载并切官方源重装...');
  // The result isn't looked at: the second install follows even if this fails. It also removes the
  // browser link, which install restores later through setupHyperframesBrowser.
  await uninstallHyperframes({ log: options.log });
  const second = await _npmInstallOnce(NPM_REGISTRY, options);
  if (second.code !== 0 || !(await isHyperframesInstalled())) {
    throw new Error(second.err || '官方源重装后仍验证失败');
  }
}

/** For shell commands that are started later. */
function putCommandOnPath(): void {
  const folder = join(getDepsDir(), 'node');
  const path = process.env['PATH'] ?? '';
  // Compared in lower case, as Windows paths ignore case. The folder goes to the front to win over
  // other copies, and repeated installs don't add it again. This changes the running process and
  // the children that inherit its environment, not the user's settings.
  if (!path.toLowerCase().includes(folder.toLowerCase())) process.env['PATH'] = folder + delimiter + path;
}

export async function uninstallHyperframes({
  log = () => {},
  onChild,
}: SetupOptions = {}): Promise<SetupResult> {
  const installDir = '全局 npm';
  // The command below needs a shell, so without an interpreter this returns before npm or the
  // browser link is touched.
  if (!resolveCmd()) {
    log('警告', '环境检测', `HyperFrames 卸载失败: ${NO_CMD}`);
    return { success: false, error: `${NO_CMD}，无法卸载。请修复系统后再试`, installDir };
  }
  const command = 'npm uninstall -g --no-audit --no-fund hyperframes';
  // Looking anywhere else, npm would find nothing and call that a success.
  const env = portableEntry() ? npmEnvFor(getDepsDir()) : process.env;
  const options: RunOptions = { shell: true, env, timeoutMs: NPM_MS, onStart: onChild };
  const { code, stderr, error } = await runChild(command, [], options);
  // Done whether npm succeeded or not, so a failed uninstall also leaves the tool without its
  // link.
  await removeHyperframesBrowser();
  const success = code === 0;
  log(success ? '信息' : '警告', '环境检测', success ? 'HyperFrames 卸载完成' : 'HyperFrames 卸载失败');
  // npm's own error lines come first; the error of the run itself is used only when there are
  // none.
  const said = npmErrorsIn(stderr) || (error ? messageOf(error) : '');
  return { success, error: said || (success ? '' : '卸载失败'), installDir };
}
