// Installs the workflow engine from its maker's portable build.
import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { EngineInstallReply } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { sleep } from '../../../common/sleep';
import { COMFYUI_RELEASE, GITHUB, GITHUB_ACCELERATOR, SEVEN_ZIP_SITE } from '../../../settings';
import { getVqrRoot } from '../data/vqr-root';
import { holdChild, type InstallSlot, listed } from '../environment/_env-shared';
import { removeDownload } from '../environment/download-record';
import type { Tell } from '../environment/install-progress';
import { psLiteral } from '../processes/pwsh-resolver';
import { failureOf, runChild } from '../processes/run-child';
import type { ComfyUICore } from './comfyui-core';
import { archiveFile, isInstalledIn } from './comfyui-layout';
import { ensureComfyUINodes } from './comfyui-nodes';
import { endEngine } from './comfyui-stop';
import { inMegabytes, speedText } from './download-line';
import { fetchInstaller, stopIfCancelled } from './fetch-installer';
import type { ModelShared } from './model-shared';
import { findEngine, placeEngine } from './place-engine';

type Shared = Pick<
  ModelShared,
  'writeLog' | 'getComfyUIDir' | 'downloadWithResume' | '_installProcesses' | '_modelDownloads'
>;

const EXPAND_MS = 600_000;
const KEPT_OUTPUT = 1024 * 1024;
const BUSY_TRIES = 3;
const RELEASE_MS = 2000;
const SHOWN_ERROR = 300;
/** In the engine's folder while an install is under way. */
const UNPACKED = '.new';

const IS_BUSY = /being used by another process|另一个程序正在使用|Cannot open the file|拒绝访问/i;
const IS_DAMAGED =
  /Data Error|CRC (Error|Failed)|Headers Error|Unexpected end|Is not archive|Cannot open the file as|校验错误/i;

function sources() {
  const asset = 'ComfyUI_windows_portable_nvidia.7z';
  const url = `${GITHUB}/Comfy-Org/ComfyUI/releases/download/${COMFYUI_RELEASE}/${asset}`;
  return [
    { label: `${new URL(GITHUB_ACCELERATOR).host} 加速`, url: `${GITHUB_ACCELERATOR}/${url}` },
    { label: `GitHub ${COMFYUI_RELEASE} 官方(兜底)`, url },
  ];
}

/** What every step of an install needs. */
interface Install {
  shared: Shared;
  core: ComfyUICore;
  dir: string;
  archive: string;
  slot: InstallSlot;
  tell: Tell;
}

let underWay = '';

/** An install and a removal, or two of them, would work on the same files. Fails with what the page is told. */
export async function alone<Result>(work: '安装' | '卸载', run: () => Promise<Result>): Promise<Result> {
  if (underWay) throw new Error(`ComfyUI 正在${underWay}中，请稍候`);
  underWay = work;
  try {
    return await run();
  } finally {
    underWay = '';
  }
}

export const installComfyUI = (
  shared: Shared,
  core: ComfyUICore,
  cardId: string,
  tell: Tell,
): Promise<EngineInstallReply> =>
  alone('安装', () => {
    const archive = archiveFile();
    const dir = shared.getComfyUIDir();
    const log = (message: string) => shared.writeLog('信息', '环境部署', message);
    return listed(shared._installProcesses, cardId, async slot => {
      slot.tempFiles.push(archive);
      slot.downloadKey = `install-comfyui-${cardId || 'default'}`;
      const install = { shared, core, dir, archive, slot, tell };
      log('开始安装 ComfyUI...');
      tell('[安装] ComfyUI — 正在下载便携版安装包...');
      await download(install);
      await expand(install);
      tell('[安装] ComfyUI 本体就绪，正在配齐视频节点依赖...');
      await ensureComfyUINodes(dir, undefined, shared.writeLog, true).catch(error =>
        shared.writeLog('警告', '环境部署', `节点依赖安装异常(不阻断): ${messageOf(error)}`),
      );
      tell(`[DONE] ComfyUI 安装完成，目录: ${dir}`);
      log(`ComfyUI 安装完成: ${dir}`);
      await removeDownload(archive);
      return { success: true, installDir: dir };
    });
  });

/** What one source has brought, the next goes on with. */
async function download({ shared, archive, slot, tell }: Install): Promise<void> {
  let problem = '所有下载源均失败';
  const result = await fetchInstaller({
    shared,
    slot,
    destPath: archive,
    sources: sources(),
    tell,
    showProgress(done, total, percent, speed) {
      const progress = total
        ? `${percent}% (${inMegabytes(done, 1)}MB / ${inMegabytes(total)}MB)`
        : `已下载 ${inMegabytes(done)}MB`;
      return `[下载] ComfyUI 便携版 ${progress}${speedText(speed)}`;
    },
    onBroken({ label }, done) {
      problem = `mirror ${label} 下载失败 (downloaded=${inMegabytes(done, 1)}MB)`;
    },
  });
  if ('source' in result) return;
  tell(`[ERROR] ${problem}`);
  throw new Error(problem);
}

/** Unpacks with 7-Zip: the one that was found, else the first that PowerShell finds. */
function expandCommand(archive: string, dir: string, sevenZip?: string): string[] {
  const places = [
    '7z.exe',
    '7za.exe',
    join(getVqrRoot(), 'tools', '7za.exe'),
    'C:\\Program Files\\7-Zip\\7z.exe',
    'C:\\Program Files (x86)\\7-Zip\\7z.exe',
  ];
  const search = `Get-Command ${places.map(psLiteral).join(',')} -EA SilentlyContinue | Select-Object -First 1`;
  const missing = `未找到 7-Zip，请安装 7-Zip (${SEVEN_ZIP_SITE}) 或将 7za.exe 放到 tools 目录`;
  const script = [
    '[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)',
    `$zip = ${sevenZip ? psLiteral(sevenZip) : `(${search}).Source`}`,
    `if (-not $zip) { throw ${psLiteral(missing)} }`,
    '"7-Zip: $zip"',
    `& $zip x ${psLiteral(archive)} ${psLiteral(`-o${dir}`)} -y -sccUTF-8`,
    'if ($LASTEXITCODE -ne 0) { throw "7z extract failed (exit code $LASTEXITCODE)" }',
  ];
  return ['-NoProfile', '-Command', script.join('; ')];
}

/** Unpacks aside: what is in place is another engine, perhaps, or a part of one. */
async function expand(install: Install): Promise<void> {
  const { dir, slot, tell } = install;
  stopIfCancelled(slot, tell);
  tell(`[解压] 正在解压到 ${dir}...`);
  const unpacked = join(dir, UNPACKED);
  const clear = () => rm(unpacked, { recursive: true, force: true }).catch(() => {});
  try {
    await clear();
    attempt(() => mkdirSync(unpacked, { recursive: true }));
    await unpack(install, unpacked);
    const engine = await findEngine(unpacked).catch(error => giveUp(install, messageOf(error)));
    if (isInstalledIn(dir)) {
      tell('[停止] 正在停止已安装的 ComfyUI，以便更新...');
      await endEngine();
      await sleep(RELEASE_MS);
    }
    const moved = await placeEngine(engine, dir).catch(error =>
      giveUp(install, `文件未能放到 ${dir}（可能被其他程序占用）: ${messageOf(error)}`),
    );
    if (engine !== unpacked) tell(`[解压] 已修复包装目录（移出 ${moved} 项）`);
  } finally {
    await clear();
  }
}

async function unpack(install: Install, target: string): Promise<void> {
  const { core, archive, slot, tell } = install;
  const command = expandCommand(archive, target, await core.getSevenZipPath().catch(() => undefined));
  for (let tries = 0; ; tries++) {
    const run = await runChild('powershell', command, {
      timeoutMs: EXPAND_MS,
      maxBytes: KEPT_OUTPUT,
      stopWhenFull: true,
      onStart: holdChild(slot),
    });
    slot.child = null;
    const failure = failureOf(run);
    if (!failure) return;
    const problem = run.stderr.trim() || failure;
    const isBusy = IS_BUSY.test(problem) && !IS_DAMAGED.test(problem);
    if (!isBusy || tries === BUSY_TRIES || slot.canceled) return giveUp(install, problem);
    tell(`[重试] 7z 解压文件被占用，第 ${tries + 1} 次重试（2秒后）...`);
    await sleep(RELEASE_MS);
  }
}

async function giveUp({ archive, tell }: Install, problem: string): Promise<never> {
  if (IS_DAMAGED.test(problem)) {
    tell('[清理] 检测到安装包数据损坏（Data Error），正在删除损坏文件...');
    await removeDownload(archive);
    tell('[清理] 已删除损坏的安装包，请重新点「安装」从头下载');
  }
  const damaged = problem.match(/Data Error/gi)?.length ?? 0;
  const rest = `... (共 ${problem.length} 字符${damaged > 0 ? `，${damaged} 个文件数据损坏` : ''})`;
  const shown = problem.length > SHOWN_ERROR ? problem.slice(0, SHOWN_ERROR) + rest : problem;
  tell(`[ERROR] 解压失败: ${shown}`);
  throw new Error('解压失败');
}
