// Linux only: the programs are shell scripts.
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { app } from 'electron';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import type { RequestChannels } from '../../../../app/channels';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { getDepsDir } from '../../../../app/modules/main/environment/deps-selfheal';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/env-install';
import { setupEnvDeploy } from '../../../../app/modules/main/ipc/models/model-env-deploy';
import { channels, request, requestWithProgress } from '../../../channels';
import { serveFiles } from '../../../file-server';
import { isRunning } from '../../../is-running';
import { putPrograms } from '../../../programs';
import { passShortWaits } from '../../../quick-waits';

const log: string[] = [];
const deps = {
  channels,
  writeLog: (...entry: string[]) => log.push(entry.join(' ')),
} as unknown as OverlayDeps;
register(deps);
setupEnvDeploy(createModelShared(deps));

const root = join(import.meta.dirname, '..', '..', '..', '..');
const IN_PYTHON = 'Python site-packages';
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'panel-'));
  vi.stubEnv('APPDATA', home);
  vi.stubEnv('SystemRoot', home);
  log.length = 0;
});

/** Runs an install to its end. */
async function run(channel: keyof RequestChannels, ...args: unknown[]) {
  const { reply, lines } = requestWithProgress(channel, ...(args as []));
  return { reply: await reply, lines };
}

it('installs the program’s own packages, and npm’s also when pip’s fail', async () => {
  putPrograms({ python: 'echo no network >&2; exit 1', npm: 'printf "10%%\\r99%%\\nadded $*\\r\\nend"' });
  const withoutCmd = await run('install-python-deps', 'core');
  expect(withoutCmd.reply).toMatchObject({
    error: expect.stringContaining('no network; 这台电脑的命令行组件'),
  });

  vi.stubEnv('ComSpec', '/bin/sh');
  const modules = join(root, 'node_modules');
  const { reply, lines } = await run('install-python-deps', 'core');
  expect(reply).toEqual({
    ...{ success: false, output: '', error: 'no network' },
    installDir: `${IN_PYTHON} + ${modules}`,
  });
  expect(lines).toEqual([
    '[安装] pip 依赖: pywin32',
    '[ERROR] pip 安装失败',
    '[安装] npm 依赖: sharp, robotjs, tinyglobby, @vscode/ripgrep, playwright-core',
    '\r10%\r99%',
    'added install --no-audit --no-fund --loglevel=verbose',
    'end',
    `[DONE] npm 依赖安装完成，目录: ${modules}`,
  ]);
});

it('lets only one npm at a time change the program’s packages', async () => {
  putPrograms({ python: '', npm: `mkdir '${home}/busy' && sleep 0.1 && rmdir '${home}/busy'` });
  vi.stubEnv('ComSpec', '/bin/sh');
  const both = await Promise.all(['pip', 'npm'].map(card => run('install-python-deps', card)));
  expect(both.map(({ reply }) => (reply as { error: string }).error)).toEqual(['', '']);
});

it('lets only one pip at a time change the packages of Python', async () => {
  putPrograms({ python: `mkdir '${home}/busy' && sleep 0.1 && rmdir '${home}/busy'` });
  const both = await Promise.all([run('install-rapidocr', 'ocr'), run('uninstall-video-deps', 'video')]);
  expect(both.map(({ reply }) => reply)).toEqual(
    Array(2).fill({ success: true, error: '', installDir: IN_PYTHON }),
  );
});

it('cancels an install with all that it has started, and installs when asked again', async () => {
  putPrograms({ python: `echo "Collecting $*"; sleep 1000 & echo $! > '${home}/child'; wait` });
  const first = requestWithProgress('install-rapidocr', 'ocr');
  await vi.waitFor(() => expect(readFileSync(join(home, 'child'), 'utf8')).toMatch(/\n/));
  expect(await request('cancel-install', 'another')).toEqual({ success: true });
  expect(await request('cancel-install', 'ocr')).toEqual({ success: true });
  expect(await first.reply).toEqual({ success: false, error: '用户取消' });
  expect(isRunning(Number(readFileSync(join(home, 'child'), 'utf8')))).toBe(false);
  expect(log).toEqual(['信息 环境部署 取消安装: ocr']);

  putPrograms({ python: 'echo "Collecting $*"' });
  const { reply, lines } = await run('install-rapidocr', 'ocr');
  expect(reply).toEqual({ success: true, error: '', installDir: IN_PYTHON });
  expect(lines).toEqual([
    '[安装] RapidOCR: pip install rapidocr-onnxruntime',
    expect.stringMatching(/^\[pip\] Collecting -m pip install -v .* rapidocr-onnxruntime$/),
  ]);
});

it('takes the removal of what isn’t there for done', async () => {
  putPrograms({ python: 'echo "rapidocr is Not installed" >&2; exit 1' });
  const done = { success: true, error: '', installDir: IN_PYTHON };
  expect((await run('uninstall-rapidocr', 'ocr')).reply).toEqual(done);
  expect((await run('uninstall-video-deps', 'video')).reply).toMatchObject({ success: false });
});

it('says how HyperFrames went', async () => {
  putPrograms({ npm: 'printf "npm warn old\\nnpm error broken\\n" >&2; exit 1' });
  vi.stubEnv('ComSpec', '/bin/sh');
  const installDir = '全局 npm';
  const failed = await run('install-hyperframes', 'frames');
  expect(failed.reply).toEqual({ success: false, error: 'npm error broken', installDir });
  expect(failed.lines.join()).not.toContain('[DONE]');
  putPrograms({ npm: 'echo a warning >&2' });
  const removed = await run('uninstall-hyperframes', 'frames');
  expect(removed.reply).toEqual({ success: true, error: '', installDir });
  expect(removed.lines).toEqual(['[卸载] HyperFrames: npm uninstall -g', '[DONE] HyperFrames 卸载完成']);
});

it('fetches the speech models, goes on with what broke off, and skips what is whole', async () => {
  passShortWaits();
  putPrograms({ python: '' });
  const model = randomBytes(2 * 1024 * 1024);
  const listing = (...names: string[]) =>
    Buffer.from(JSON.stringify({ sha: 'a1', siblings: names.map(rfilename => ({ rfilename })) }));
  const hub = await serveFiles({
    '/api/models/Systran/faster-whisper-base': listing(
      '.gitattributes',
      'README.md',
      'model.bin',
      'sub/a b.txt',
    ),
    '/api/models/Systran/faster-whisper-small': listing('model.bin', 'config.json'),
    '/api/models/Systran/faster-whisper-medium': listing('../../evil'),
    '/Systran/faster-whisper-base/resolve/a1/model.bin': model,
    '/Systran/faster-whisper-base/resolve/a1/sub/a b.txt': Buffer.from('text'),
    '/Systran/faster-whisper-small/resolve/a1/model.bin': { body: model, cutAt: 1_500_000 },
    '/Systran/faster-whisper-small/resolve/a1/config.json': Buffer.from('{}'),
  });
  afterAll(hub.close);
  const settings = createRequire(import.meta.url)('../../../../dist/app/settings.js');
  settings.MODEL_HUB = settings.MODEL_HUB_MIRROR = hub.url;
  const folder = join(app.getPath('userData'), '模型', 'whisper');

  const first = await run('install-video-deps', 'video');
  expect(first.reply).toEqual({ success: true, error: '', installDir: IN_PYTHON });
  expect(first.lines).toEqual(
    expect.arrayContaining([
      '\r[下载] whisper base model.bin 100%',
      'WHISPER_DL_DONE base',
      expect.stringMatching(/^\[失败\] whisper small model\.bin: ./),
      '[失败] whisper medium ../../evil: 文件名不合法',
      'WHISPER_DL_SUMMARY ok=base fail=small,medium',
    ]),
  );
  expect(readFileSync(join(folder, 'faster-whisper-base', 'sub', 'a b.txt'), 'utf8')).toBe('text');

  hub.files['/Systran/faster-whisper-small/resolve/a1/model.bin'] = model;
  hub.files['/api/models/Systran/faster-whisper-medium'] = 404;
  hub.requests.length = 0;
  const second = await run('install-video-deps', 'video');
  expect(second.lines).toContain(`[跳过] whisper base 已在本地（${join(folder, 'faster-whisper-base')}）`);
  expect(second.lines).toContain('[失败] whisper medium 文件清单获取失败（镜像与官网 API 均不通）');
  expect(second.lines.at(-2)).toBe('WHISPER_DL_SUMMARY ok=base,small fail=medium');
  expect(readFileSync(join(folder, 'faster-whisper-small', 'model.bin')).equals(model)).toBe(true);
  expect(hub.requests.join()).not.toContain('base');
  expect(hub.requests.join()).toContain('model.bin from 1');
});

it('has its own copy of the base tools, and asks the system for any other', async () => {
  mkdirSync(getDepsDir(), { recursive: true });
  writeFileSync(join(getDepsDir(), 'git.done'), '');
  expect(await run('install-system-tool', 'git', 'Git.Git')).toEqual({
    reply: { success: true, error: '', installDir: '便携目录(%APPDATA%\\VQR\\deps)' },
    lines: [
      '[安装] Git.Git 走自建 COS 快源便携版（断点续传，国内直连）...',
      '[DONE] Git.Git 安装完成（便携目录）',
    ],
  });

  const installDir = 'winget 管理的系统位置';
  putPrograms({ winget: 'printf "10%%\\r20%%\\nALREADY INSTALLED\\n"; echo "$*" >&2; exit 5' });
  expect(await run('install-system-tool', 'x', 'A.B')).toEqual({
    reply: { success: true, code: 5, error: '', installDir },
    lines: expect.arrayContaining([
      '[安装] A.B (winget install --id A.B)',
      '\r10%\r20%',
      'install --id A.B --source winget --silent --verbose-logs --accept-package-agreements --accept-source-agreements',
      '[DONE] A.B 安装完成，目录: winget 管理系统位置',
    ]),
  });
  const removal = await run('uninstall-system-tool', 'A.B');
  expect(removal.reply).toMatchObject({
    success: false,
    code: 5,
    error: expect.stringContaining('uninstall'),
  });
  expect(removal.lines.at(-1)).toBe('[ERROR] 卸载失败 (code=5)');
  vi.stubEnv('PATH', '/nowhere');
  expect(await run('install-system-tool', 'x', 'A.B')).toMatchObject({
    reply: { error: 'spawn winget ENOENT' },
  });
  expect((await run('install-system-tool', 'x')).reply).toEqual({ success: false, error: '缺少软件包 ID' });
});

it('removes the program’s own packages', async () => {
  const node = join(getDepsDir(), 'node');
  const npm = join(node, 'node_modules', 'npm', 'bin', 'npm-cli.js');
  mkdirSync(dirname(npm), { recursive: true });
  writeFileSync(join(node, 'node.exe'), '#!/bin/sh\nshift; echo "$@"; echo warning >&2', { mode: 0o755 });
  writeFileSync(npm, '');
  putPrograms({ python: 'echo "$@" >&2' });
  expect((await run('uninstall-deps', 'pip')).reply).toEqual({
    success: true,
    installDir: IN_PYTHON,
    error: '-m pip uninstall -y -v --disable-pip-version-check pywin32',
  });
  const { reply, lines } = await run('uninstall-deps', 'npm');
  expect(reply).toEqual({ success: true, installDir: join(root, 'node_modules'), error: 'warning\n' });
  expect(lines).toContainEqual(expect.stringMatching(/^uninstall sharp .* --loglevel=verbose$/));
  expect(await run('uninstall-deps', 'gems')).toEqual({
    reply: { success: false, error: '未知卸载类型: gems' },
    lines: [],
  });
});

it('knows the video memory of the first card', async () => {
  putPrograms({ 'nvidia-smi': 'echo 24564; echo 8192' });
  expect(await request('check-vram')).toEqual({ success: true, vram_mb: 24564 });
  putPrograms({ 'nvidia-smi': 'echo "[N/A]"' });
  expect(await request('check-vram')).toEqual({ success: false, error: 'nvidia-smi 返回无效值: [N/A]' });
  vi.stubEnv('PATH', '/nowhere');
  expect(await request('check-vram')).toEqual({ success: false, error: 'spawn nvidia-smi ENOENT' });
  expect(await request('check-disk-space')).toEqual({ ok: false, error: expect.stringContaining('ENOENT') });
  expect(await request('check-system-info')).toMatchObject({ success: false });
});
