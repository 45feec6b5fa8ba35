// Linux only: shell scripts take the place of the installer and the package manager.
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { cancelInstall } from '../../../../app/modules/main/engines/cancel-install';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import {
  installOllama,
  uninstallOllamaModel,
  uninstallOllamaProgram,
} from '../../../../app/modules/main/engines/ollama-program';
import { serveFiles } from '../../../file-server';
import { putPrograms } from '../../../programs';

const dist = createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'));
const settings = dist('./settings.js');

const INSTALL_DIR = '%LOCALAPPDATA%\\Programs\\Ollama';
const MEGABYTE = 1024 * 1024;

const shared = createModelShared({ writeLog() {} } as never);
const server = await serveFiles({});
afterAll(() => server.close());

let home: string;
let lines: string[];
const tell = (line: string) => void lines.push(line);
const install = () => installOllama(shared, 'ollama', tell).catch(error => error.message);
const installer = () => join(home, 'OllamaSetup.exe');

/** Long enough that a broken download of it is gone on with. */
const program = (script: string) => Buffer.from(`#!/bin/sh\n${script}\nexit\n${'#'.repeat(3 * MEGABYTE)}`);

function serve(script: string): Buffer {
  const body = program(script);
  settings.CHECKSUMS['v0.31.2/OllamaSetup.exe'] = createHash('sha256').update(body).digest('hex');
  server.files['OllamaSetup.exe'] = body;
  return body;
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "o'neil-"));
  vi.stubEnv('TMPDIR', home);
  for (const name of ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(name, '');
  lines = [];
  server.requests.length = 0;
  for (const name of Object.keys(server.files)) delete server.files[name];
  settings.GITHUB = `${server.url}/github`;
  settings.GITHUB_ACCELERATOR = `${server.url}/accelerator`;
  settings.OLLAMA_SITE = `${server.url}/site`;
});

it('goes on with the next source where one broke off, and installs silently', async () => {
  const body = serve('echo "$* $OLLAMA_ORIGINS" >"$(dirname "$0")/ran"');
  server.files['accelerator/OllamaSetup.exe'] = { body, cutAt: 2 * MEGABYTE };
  vi.spyOn(dist('./common/sleep.js'), 'sleep').mockResolvedValue(undefined);
  const running = install();
  expect(await install()).toBe('Ollama 正在安装中，请稍候');
  expect(await running).toEqual({ success: true, installDir: INSTALL_DIR });
  expect(readFileSync(join(home, 'ran'), 'utf8')).toBe('/VERYSILENT /SUPPRESSMSGBOXES /NORESTART *\n');
  expect(server.requests.at(-1)).toMatch(/^\/github\/ollama\/ollama\/releases\/download\/v0.31.2\/.* from 2/);
  expect(lines.join()).toMatch(/\[WARN\] 源 localhost:\d+ 加速 失败（网络中断\/超时，已保留 2MB /);
  expect(lines.at(-1)).toBe(`[DONE] Ollama 安装完成，目录: ${INSTALL_DIR}`);
  expect(existsSync(installer())).toBe(false);
});

it('runs the newest version only with its maker’s signature', async () => {
  server.files['site/OllamaSetup.exe'] = program('touch "$(dirname "$0")/ran"');
  expect(await install()).toBe('安装包的数字签名无效，已删除');
  expect([existsSync(join(home, 'ran')), existsSync(installer())]).toEqual([false, false]);

  server.files['site/OllamaSetup.exe'] = program(
    'touch "$(dirname "$0")/ran" # CN=Ollama Inc., O=Ollama Inc., C=CA',
  );
  expect(await install()).toEqual({ success: true, installDir: INSTALL_DIR });
});

it('tells why it failed', async () => {
  expect(await install()).toBe('所有下载源均失败: HTTP 404');
  expect(lines.at(-1)).toBe('[ERROR] 所有下载源均失败: HTTP 404');
  serve('exit 1');
  expect(await install()).toBe('Ollama 安装程序退出码 1');
  expect(lines.at(-1)).toBe('[ERROR] 安装失败: 退出码 1');
  expect(existsSync(installer())).toBe(false);
});

it('ends a download or the installer when it is cancelled', async () => {
  const body = serve('sleep 60');
  server.files['OllamaSetup.exe'] = { body, stallsAt: 2 * MEGABYTE };
  const running = install();
  await vi.waitFor(() => expect(lines.at(-1)).toMatch(/^\r.*\d+% \(.*MB \/ 3MB\)/));
  await cancelInstall(shared, 'ollama');
  expect(await running).toBe('用户取消');
  expect(lines.at(-1)).toBe('[取消] 已取消安装');
  expect(existsSync(installer())).toBe(true);

  server.files['OllamaSetup.exe'] = body;
  const again = install();
  await vi.waitFor(() => expect(shared._installProcesses.get('ollama')?.child).toBeTruthy());
  await cancelInstall(shared, 'ollama');
  expect(await again).toBe('Ollama 安装程序退出码 null');
});

it('removes the program or a model', async () => {
  putPrograms({ winget: 'echo "$*"', ollama: 'echo "$*"; echo gone >&2; [ "$2" != missing ]' });
  expect(await uninstallOllamaProgram(tell)).toMatchObject({ success: true, installDir: INSTALL_DIR });
  expect(lines).toEqual([
    '[卸载] Ollama 程序 (winget uninstall Ollama.Ollama)',
    'uninstall --id Ollama.Ollama --silent --verbose-logs --accept-source-agreements',
    `[DONE] Ollama 程序已卸载，目录: ${INSTALL_DIR}`,
  ]);
  expect(await uninstallOllamaModel(shared, 'a b; c')).toEqual({
    success: true,
    output: 'rm a b; c',
    error: 'gone',
  });
  expect(await uninstallOllamaModel(shared, 'missing')).toMatchObject({ success: false });
});
