// Linux only: scripts take the place of PowerShell and 7-Zip.
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { cancelInstall } from '../../../../app/modules/main/engines/cancel-install';
import { makeCore } from '../../../../app/modules/main/engines/comfyui-core';
import { installComfyUI } from '../../../../app/modules/main/engines/comfyui-install';
import { archiveFile } from '../../../../app/modules/main/engines/comfyui-layout';
import { uninstallComfyUI } from '../../../../app/modules/main/engines/comfyui-uninstall';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { serveFiles } from '../../../file-server';
import { layComfyUI } from '../../../local-engines';
import { putPrograms } from '../../../programs';
import { skipPauses } from '../../../time-limit';

const dist = createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'));
const settings = dist('./settings.js');
const pythonBridge: typeof import('../../../../app/modules/main/processes/py_bridge') = dist(
  './modules/main/processes/py_bridge.js',
);

const ASSET = 'ComfyUI_windows_portable_nvidia.7z';
/** Unpacks what is a tar file here, into the folder behind `-o`. */
const SEVEN_ZIP = 'tar -xf "$2" -C "$(echo "$3" | cut -c3-)"';

const shared = createModelShared({ writeLog() {} } as never);
const server = await serveFiles({});
afterAll(() => server.close());

let archive: Buffer;
let dir: string;
let lines: string[];
const tell = (line: string) => void lines.push(line);
const install = (cardId = 'comfyui') =>
  installComfyUI(shared, makeCore(shared), cardId, tell).catch(error => error.message);
const uninstall = (cleanOnly: boolean) => uninstallComfyUI(shared, cleanOnly, tell);

/** The engine with everything in one more folder, and enough besides that a broken download is gone on with. */
function pack(): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'build-'));
  const packages = ['python_embeded', 'Lib', 'site-packages'];
  layComfyUI(join(folder, 'ComfyUI_windows_portable'));
  mkdirSync(join(folder, 'ComfyUI_windows_portable', ...packages, 'tokenizers-0.22.0.dist-info'), {
    recursive: true,
  });
  writeFileSync(join(folder, 'ComfyUI_windows_portable', 'weights'), randomBytes(3 * 1024 * 1024));
  execFileSync('tar', ['-cf', `${folder}.tar`, 'ComfyUI_windows_portable'], { cwd: folder });
  return readFileSync(`${folder}.tar`);
}

function useSevenZip(script: string): void {
  const programs = putPrograms({ '7z': script });
  vi.spyOn(pythonBridge, 'startAndSend').mockResolvedValue({ full_path: join(programs, '7z') });
}

beforeEach(() => {
  archive ??= pack();
  const home = mkdtempSync(join(tmpdir(), "o'neil-"));
  vi.stubEnv('APPDATA', home);
  vi.stubEnv('TMPDIR', home);
  dir = join(home, 'VQR', 'ComfyUI');
  lines = [];
  server.requests.length = 0;
  for (const name of Object.keys(server.files)) delete server.files[name];
  server.files[ASSET] = archive;
  settings.GITHUB = `${server.url}/github`;
  settings.GITHUB_ACCELERATOR = `${server.url}/accelerator`;
  settings.CHECKSUMS[`v0.32.0/${ASSET}`] = createHash('sha256').update(archive).digest('hex');
  useSevenZip(SEVEN_ZIP);
  skipPauses();
});

it('fetches, unpacks and removes the engine', async () => {
  server.files[`accelerator/${ASSET}`] = { body: archive, cutAt: 2 * 1024 * 1024 };
  const running = install();
  expect(await install('other')).toBe('ComfyUI 正在安装中，请稍候');
  await expect(uninstall(true)).rejects.toThrow('ComfyUI 正在安装中，请稍候');
  expect(await running).toEqual({ success: true, installDir: dir });
  expect(server.requests.at(-1)).toMatch(
    /^\/github\/Comfy-Org\/ComfyUI\/releases\/download\/v0.32.0\/.* from /,
  );
  expect(readdirSync(dir).sort()).toEqual(['ComfyUI', 'python_embeded', 'weights']);
  expect(existsSync(archiveFile())).toBe(false);
  expect(lines.find(line => line.includes(' 100% '))).toMatch(
    /^\r\[下载\] ComfyUI 便携版 100% \(3\.\dMB \/ 3MB\) {2}[\d.]+ [KM]B\/s$/,
  );
  expect(lines.filter(line => !line.startsWith('\r')).slice(-4)).toEqual([
    `[解压] 正在解压到 ${dir}...`,
    '[解压] 已修复包装目录（移出 3 项）',
    '[安装] ComfyUI 本体就绪，正在配齐视频节点依赖...',
    `[DONE] ComfyUI 安装完成，目录: ${dir}`,
  ]);

  expect(await uninstall(true)).toMatchObject({ success: false, targetDirExists: true });
  expect(await uninstall(false)).toEqual({ success: true, installDir: dir });
  expect(existsSync(dir)).toBe(false);
  writeFileSync(archiveFile(), '');
  expect(await uninstall(true)).toEqual({ success: true, cleaned: true, installDir: dir });
  expect(await uninstall(true)).toMatchObject({ cleaned: false });
});

it('completes an engine of which only a part is in place', async () => {
  mkdirSync(join(dir, 'ComfyUI'), { recursive: true });
  writeFileSync(join(dir, 'ComfyUI', 'main.py'), '');
  expect(await install()).toMatchObject({ success: true });
  expect(existsSync(join(dir, 'python_embeded', 'python.exe'))).toBe(true);
});

it('puts a new build over an older one and leaves what the user has in there', async () => {
  layComfyUI(dir);
  const own = ['models/mine.safetensors', 'custom_nodes/mine/nodes.py', 'output/mine.png'];
  for (const way of own) {
    mkdirSync(dirname(join(dir, 'ComfyUI', way)), { recursive: true });
    writeFileSync(join(dir, 'ComfyUI', way), '');
  }
  const python = join(dir, 'python_embeded', 'python.exe');
  // Until all is in place, nothing there passes for an engine.
  const notes = 'echo "$*" $(ls "$(dirname "$0")/../ComfyUI" | grep main) >>"$0.asked"';
  writeFileSync(python, `#!/bin/sh\n${notes}`, { mode: 0o755 });
  writeFileSync(join(dir, 'ComfyUI', 'main.py'), 'old');
  expect(await install()).toMatchObject({ success: true });
  expect(readFileSync(`${python}.asked`, 'utf8')).toBe('-m pip uninstall -y tokenizers\n');
  expect(readFileSync(join(dir, 'ComfyUI', 'main.py'), 'utf8')).not.toBe('old');
  expect(own.filter(way => existsSync(join(dir, 'ComfyUI', way)))).toEqual(own);
  expect(readdirSync(dir).sort()).toEqual(['ComfyUI', 'python_embeded', 'weights']);
});

it('puts nothing in place that doesn’t run', async () => {
  useSevenZip(
    `${SEVEN_ZIP}; echo damaged >"$(echo "$3" | cut -c3-)/ComfyUI_windows_portable/python_embeded/python.exe"`,
  );
  expect(await install()).toBe('解压失败');
  expect(lines.at(-1)).toMatch(/^\[ERROR\] 解压失败: ComfyUI 自带的 Python 无法运行/);
  expect(readdirSync(dir)).toEqual([]);
});

it('is no success when nothing of it is in place afterwards', async () => {
  useSevenZip('true');
  expect(await install()).toBe('解压失败');
  expect(existsSync(archiveFile())).toBe(true);
});

it('keeps what has come when it is cancelled, and what is unpacked ends at once', async () => {
  server.files[ASSET] = { body: archive, stallsAt: 2 * 1024 * 1024 };
  const downloading = install();
  await vi.waitFor(() => {
    expect(statSync(archiveFile()).size).toBe(2 * 1024 * 1024);
    expect(lines.at(-1)).toContain('\r[下载]');
  });
  await cancelInstall(shared, 'comfyui');
  expect(await downloading).toBe('用户取消');
  expect(lines.at(-1)).toBe('[取消] 已取消安装');

  server.files[ASSET] = archive;
  useSevenZip('cd "$(echo "$3" | cut -c3-)" && touch begun; sleep 600');
  const unpacking = install();
  await vi.waitFor(() => expect(existsSync(join(dir, '.new', 'begun'))).toBe(true));
  expect(server.requests.at(-1)).toContain(' from ');
  await cancelInstall(shared, 'comfyui');
  expect(await unpacking).toBe('解压失败');
  expect(existsSync(archiveFile())).toBe(true);
});

it.each([
  ['The file is being used by another process', 3, true],
  ['ERROR: a.7z\nCannot open the file as archive', 0, false],
  ['ERROR: CRC Failed : a', 0, false],
  [`ERROR: Data Error : a\n${'x'.repeat(300)}\nERROR: data error : b`, 0, false],
])('an unpacking that fails with %j', async (problem, retries, keepsArchive) => {
  useSevenZip(`printf %s '${problem}' >&2; exit 2`);
  expect(await install()).toBe('解压失败');
  expect(lines.filter(line => line.startsWith('[重试]'))).toHaveLength(retries);
  expect(existsSync(archiveFile())).toBe(keepsArchive);
  if (problem.length > 300) expect(lines.at(-1)).toMatch(/\.\.\. \(共 \d+ 字符，2 个文件数据损坏\)$/);
});

it('says that the disk is full', async () => {
  symlinkSync('/dev/full', archiveFile());
  expect(await install()).toBe('写入失败: 磁盘空间不足，请清理后重试');
  expect(server.requests).toHaveLength(1);
});

it('takes nothing that is not what its maker publishes', async () => {
  server.files[ASSET] = Buffer.from('something else');
  mkdirSync(dir, { recursive: true });
  expect(await install()).toMatch(/^mirror GitHub v0\.32\.0 官方\(兜底\) 下载失败/);
  expect(lines.at(-2)).toBe('文件校验未通过，已删除下载的文件');
  server.files[ASSET] = 404;
  expect(await install()).toBe('所有下载源均失败');
  expect(readdirSync(dir)).toEqual([]);
});
