// Windows only: the engines and runtimes are unpacked and started by the real PowerShell.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { app } from 'electron';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { makeCore } from '../../app/modules/main/engines/comfyui-core';
import { installComfyUI } from '../../app/modules/main/engines/comfyui-install';
import { archiveFile, installLayout } from '../../app/modules/main/engines/comfyui-layout';
import { spawnServer } from '../../app/modules/main/engines/comfyui-server';
import { createModelShared } from '../../app/modules/main/engines/model-shared';
import { isInstalledNow } from '../../app/modules/main/engines/winget';
import { unpack } from '../../app/modules/main/environment/archive';
import { exportDebugPack } from '../../app/modules/main/environment/debug-pack';
import { runChild } from '../../app/modules/main/processes/run-child';
import { killEngines } from '../../app/start-up/engine-kill';
import { waitForPrograms } from '../patient-scripts';
import { realPowerShell } from '../real-powershell';

const dist = join(import.meta.dirname, '..', '..', 'dist');
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "o'neil’s [x] 工作-"));
  vi.stubEnv('PATH', `${realPowerShell};${process.env['PATH']}`);
});

describe.skipIf(!realPowerShell)('PowerShell', () => {
  it('packs and unpacks in folders of any name', async () => {
    app.setPath('desktop', folder);
    writeFileSync(join(folder, 'desktop.log'), '日志');
    const deps = { writeLog() {}, LOG_DIR: folder, DESKTOP_VERSION: '1', IS_DEV_MODE: false };
    const reply = await exportDebugPack(deps);
    expect(reply).toMatchObject({ success: true });
    expect(await unpack((reply as { path: string }).path, join(folder, 'new'))).toBe('');
    expect(readFileSync(join(folder, 'new', '桌面端日志', 'desktop.log'), 'utf8')).toBe('日志');
  });

  it('ends the engines after the program has ended', async () => {
    const engine = join(folder, 'ollama.exe');
    copyFileSync(process.execPath, engine);
    const running = spawn(engine, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
    const ended = once(running, 'exit');
    const modules = ['standin/register.js', 'app/start-up/engine-kill.js'].map(path => join(dist, path));
    const script = `for (const path of ${JSON.stringify(modules)}) require(path).killEnginesDetached?.()`;
    execFileSync(process.execPath, ['-e', script], { stdio: 'ignore' });
    await ended;
  });

  it('ends the engines without being ended itself', async () => {
    waitForPrograms();
    expect((await killEngines()).status).toBeGreaterThanOrEqual(0);
  });

  it('tells why an engine can’t be unpacked, and a damaged one goes', async () => {
    const load = createRequire(join(dist, 'app', 'main.js'));
    const shared = createModelShared({ writeLog() {} } as never);
    vi.spyOn(shared, 'downloadWithResume').mockImplementation(async () => {
      writeFileSync(archiveFile(), 'archive');
      return { success: true } as never;
    });
    const bridge: typeof import('../../app/modules/main/processes/py_bridge') = load(
      './modules/main/processes/py_bridge.js',
    );
    const findSevenZip = vi.spyOn(bridge, 'startAndSend').mockRejectedValue(new Error('no bridge'));
    const lines: string[] = [];
    const install = () => installComfyUI(shared, makeCore(shared), '', line => void lines.push(line));

    await expect(install()).rejects.toThrow('解压失败');
    expect(lines.at(-1)).toContain('未找到 7-Zip');
    expect(existsSync(archiveFile())).toBe(true);

    const program = join(folder, '7z.cmd');
    writeFileSync(program, '@echo ERROR: CRC Failed : a 1>&2\r\n@exit /b 2\r\n');
    findSevenZip.mockResolvedValue({ full_path: program });
    await expect(install()).rejects.toThrow('解压失败');
    expect(existsSync(archiveFile())).toBe(false);
  });
});

it('the workflow engine has a console, so what it starts opens no window', async () => {
  const { python, main } = installLayout(folder);
  for (const file of [python, main]) mkdirSync(dirname(file), { recursive: true });
  copyFileSync(process.execPath, python);
  const koffi = JSON.stringify(createRequire(import.meta.url).resolve('koffi'));
  const hasConsole = `require(${koffi}).load('kernel32.dll').func('uint GetConsoleCP()')() > 0`;
  writeFileSync(main, `console.log('console: ' + (${hasConsole}))`);
  const output: string[] = [];
  spawnServer(folder, { args: [main], onPiece: piece => void output.push(String(piece)) });
  await vi.waitFor(() => expect(output.join('')).toBe('console: true\n'));
});

it('a package that is there already counts as installed in every language', async () => {
  expect(isInstalledNow(await runChild('cmd', ['/c', 'exit -1978335189']))).toBe(true);
});
