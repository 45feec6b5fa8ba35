/*
 * Runs the repair of optional packages in a throwaway data folder and checks its reports, its log
 * and the marker files it leaves. `mark` lays down `.done` files beforehand, `heal` starts the
 * repair and gathers its messages in `splash` and `log`, which are emptied before a test begins.
 * Where packages have to be installed, a shell script written as python.exe decides by its exit
 * code what succeeds. The closing test compares the npm packages asked for with the program's
 * manifest.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getDepsDir } from '../../../../app/modules/main/environment/deps-selfheal';
import { selfHealPackDeps } from '../../../../app/modules/main/environment/deps-selfheal-pkgs';
import { NPM_DEPS } from '../../../../app/modules/main/processes/env-py';
import packageManifest from '../../../../package.json' with { type: 'json' };
import { serveFiles } from '../../../file-server';
import { onLinux } from '../../../on-linux';
import { skipPauses } from '../../../time-limit';

let deps: string;
let splash: string[];
let log: string[];

beforeEach(() => {
  vi.unstubAllEnvs();
  // Comes before `getDepsDir`, whose path depends on APPDATA; a new folder has no markers from
  // another test.
  vi.stubEnv('APPDATA', mkdtempSync(join(tmpdir(), 'packages-')));
  deps = getDepsDir();
  mkdirSync(join(deps, 'python'), { recursive: true });
  [splash, log] = [[], []];
  skipPauses();
});

const mark = (...ids: string[]) => {
  for (const id of ids) writeFileSync(join(deps, `${id}.done`), '');
};

const heal = () =>
  selfHealPackDeps({
    splashSend: (...status) => splash.push(status.join('|')),
    log: (...entry) => log.push(entry.join(' ')),
  });

it('asks nothing about packages that are marked as installed', async () => {
  mark('npm', 'rapidocr', 'officedoc', 'video_pip', 'hyperframes');
  vi.stubEnv('PATH', '/nowhere');
  expect(await heal()).toBe(false);
  expect(splash).toEqual([
    'npm 核心包 已就绪|ok|96|npm',
    'OCR 增强引擎 已就绪|ok|97|rapidocr',
    '办公文档引擎 已就绪|ok|98|officedoc',
    '视频剪辑工具链（听写+配音） 已就绪|ok|99.2|video_pip',
    '网感特效引擎 (HyperFrames) 已就绪|ok|100|hyperframes',
  ]);
});

onLinux(
  'goes on after packages that can’t be installed or don’t work, and marks only what it has installed',
  async () => {
    mark('hyperframes');
    // Branches are tried from the top. Installing rapidocr fails, installing edge leaves
    // python.exe.edge, and other `pip install` calls succeed; the edge_tts check passes once that
    // file exists, and the rest ends in exit 1. So the office package installs but fails its
    // check, while the video tools pass both.
    const python = `#!/bin/sh
case "$*" in
  *'pip install'*rapidocr*) echo 'No network' >&2; exit 1 ;;
  *'pip install'*edge*) touch "$0.edge" ;;
  *'pip install'*) ;;
  *edge_tts) [ -f "$0.edge" ] ;;
  *) exit 1 ;;
esac`;
    writeFileSync(join(deps, 'python', 'python.exe'), python, { mode: 0o755 });
    expect(await heal()).toBe(true);
    expect(log).toEqual([
      '警告 自愈 OCR 增强引擎 安装失败：安装函数返回 false',
      '警告 自愈 办公文档引擎 安装失败：安装完成但验证未通过（可能是杀毒实时扫描占用文件）',
      '信息 自愈 视频剪辑工具链（听写+配音） 安装完成',
    ]);
    expect(splash).toContain('No network|info|96|rapidocr');
    expect(splash).toContain('办公文档引擎 安装失败（可进环境面板重试）|err|98|officedoc');
    expect(readdirSync(deps).sort()).toEqual(['hyperframes.done', 'python', 'video_pip.done']);
  },
);

onLinux('leaves all packages alone where the network takes connections and never answers', async () => {
  const server = await serveFiles({ ping: 'silence' });
  onTestFinished(() => server.close());
  createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'))(
    './settings.js',
  ).NPM_MIRROR = server.url;
  // A call that doesn't begin with -c leaves python.exe.ran behind, so the folder listing shows
  // whether more than a `-c` check was started.
  writeFileSync(join(deps, 'python', 'python.exe'), '#!/bin/sh\n[ "$1" = -c ] || touch "$0.ran"\nexit 1', {
    mode: 0o755,
  });
  mark('npm', 'hyperframes');
  // setImmediate stays real because the loop below needs it while the ping travels. Moving the
  // clock before the request is out could miss a timeout that isn't set yet.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const healing = heal();
  while (server.requests.length === 0) await setImmediate();
  vi.advanceTimersByTime(60_000);
  expect(await healing).toBe(false);
  expect(log).toHaveLength(3);
  expect(log.join()).toMatch(/网络没有响应.*网络没有响应.*网络没有响应/);
  // One unanswered ping settles it for the three unmarked packages.
  expect(server.requests).toEqual(['/-/ping']);
  expect(readdirSync(join(deps, 'python'))).toEqual(['python.exe']);

  // Packages may come through a proxy all the same; this one refuses at once.
  vi.useRealTimers();
  vi.stubEnv('HTTPS_PROXY', 'http://127.0.0.1:9');
  await heal();
  expect(server.requests).toEqual(['/-/ping']);
  expect(readdirSync(join(deps, 'python'))).toEqual(['python.exe', 'python.exe.ran']);
});

it('asks npm only for packages that the program has anyway', () => {
  // Further dependencies in the manifest do no harm; a name in NPM_DEPS that it lacks fails the
  // test.
  expect(Object.keys(packageManifest.dependencies)).toEqual(expect.arrayContaining(NPM_DEPS));
});
