// Linux only: a shell script takes the place of Python.
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { cancelInstall } from '../../../../app/modules/main/engines/cancel-install';
import { installCudaTorch, uninstallCudaTorch } from '../../../../app/modules/main/engines/cuda-torch';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { PYTORCH_INDEX, PYTORCH_MIRROR } from '../../../../app/settings';

const log: string[] = [];
const shared = createModelShared({ writeLog: (...texts: string[]) => log.push(texts.join(' ')) } as never);
let lines: string[];
const tell = (line: string) => void lines.push(line);
let python: string;

const usePython = (script: string) => writeFileSync(python, `#!/bin/sh\n${script}\n`, { mode: 0o755 });

beforeEach(() => {
  lines = [];
  const home = mkdtempSync(join(tmpdir(), 'torch-'));
  vi.stubEnv('APPDATA', home);
  vi.stubEnv('HTTPS_PROXY', 'http://me:secret@proxy:1');
  python = join(home, 'VQR', 'ComfyUI', 'python_embeded', 'python.exe');
  mkdirSync(dirname(python), { recursive: true });
});

it('takes the next index when one fails, and shows each drawing of pip’s progress', async () => {
  usePython(`case "$*" in
    *${PYTORCH_INDEX}/cu130*) exit 1 ;;
    *) printf ' 1%%\\r 2%%\\r\\n%s\\n' "$HTTPS_PROXY $HTTP_PROXY $*" ;;
  esac`);
  expect(await installCudaTorch(shared, 'torch', tell)).toEqual({ success: true, mirror: '南京大学镜像' });
  const asked = `-m pip install torch torchvision torchaudio --index-url ${PYTORCH_MIRROR}/cu130`;
  const proxy = 'http://me:secret@proxy:1';
  expect(lines.slice(2)).toEqual([
    `[环境] 使用 Python: ${python}`,
    '[网络] 已应用系统代理: http://proxy:1',
    `[下载] 尝试 PyTorch官方 — ${PYTORCH_INDEX}/cu130`,
    '[WARN] PyTorch官方 失败 (code=1)，尝试备用源...',
    `[下载] 尝试 南京大学镜像 — ${PYTORCH_MIRROR}/cu130`,
    '1%',
    '2%',
    `${proxy} ${proxy} ${asked} --progress-bar on --disable-pip-version-check --no-input --default-timeout 120`,
    '[DONE] PyTorch CUDA 安装完成（南京大学镜像），目录: Python site-packages',
  ]);
  expect(log.join()).not.toContain('secret');

  usePython(
    'case "$*" in *"import torch") echo "Traceback" >&2; echo "OSError: c10.dll" >&2; exit 1 ;; esac',
  );
  expect(await installCudaTorch(shared, 'torch', tell)).toEqual({
    success: false,
    error: 'PyTorch 已安装，但无法加载：OSError: c10.dll',
  });

  usePython('exit 2');
  expect(await installCudaTorch(shared, 'torch', tell)).toEqual({
    success: false,
    error: '所有镜像源均失败',
  });
});

it('tries no other index after a cancellation', async () => {
  usePython('echo started; sleep 60');
  const running = installCudaTorch(shared, 'torch', tell);
  await vi.waitFor(() => expect(lines).toContain('started'));
  await cancelInstall(shared, 'torch');
  expect(await running).toEqual({ success: false, error: '用户取消' });
  expect(lines.at(-1)).toBe('[ERROR] 安装失败: 用户取消');
  expect(lines.join()).not.toContain('南京大学镜像');
  expect(shared._installProcesses.size).toBe(0);
});

it('removes the packages', async () => {
  usePython('echo "$*"');
  expect(await uninstallCudaTorch(shared, '', tell)).toEqual({ success: true, code: 0 });
  expect(lines[1]).toBe('-m pip uninstall -y --quiet torch torchvision torchaudio');
  usePython('exit 3');
  expect(await uninstallCudaTorch(shared, '', tell)).toEqual({ success: false, code: 3 });
  expect(lines.at(-1)).toBe('[ERROR] 卸载失败');
});
