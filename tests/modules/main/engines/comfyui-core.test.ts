// Linux only: scripts take the place of the driver's program and of winget.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { makeCore } from '../../../../app/modules/main/engines/comfyui-core';
import { writeModelPaths } from '../../../../app/modules/main/engines/comfyui-server';
import { hasComfyUIGpuSupport } from '../../../../app/modules/main/engines/graphics-card';
import { putPrograms } from '../../../programs';

const dist = join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app');
const pythonBridge: typeof import('../../../../app/modules/main/processes/py_bridge') = createRequire(
  import.meta.url,
)(join(dist, 'modules', 'main', 'processes', 'py_bridge.js'));
const core = makeCore({ writeLog() {} });

afterEach(() => vi.unstubAllEnvs());

describe('the server’s log', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'log-')), 'comfyui.log');
  const diagnose = (text: string, from?: number) => {
    writeFileSync(file, text);
    return core.extractComfyUIError(file, from);
  };

  it.each([
    ['[INFO] ImportError: no flash attention\nFound comfy_kitchen backend Error: x\nWARNING: slow\n', 0],
    ['Traceback (most recent call last):\r\n  File "main.py"\r\nOSError: [WinError 1114]\r\n', 2],
    [Array.from({ length: 20 }, (_, index) => `Error: ${index}`).join('\n'), 12],
    [`Error: long ago\n${'x'.repeat(8192)}`, 0],
  ])('%j holds this many fatal lines: %i', (text, expected) => {
    const found = diagnose(text);
    expect(found === '' || found.startsWith('真实错误: ')).toBe(true);
    expect(found.split('\n').filter(Boolean)).toHaveLength(expected);
  });

  it('begins where this run began, and may be missing', () => {
    expect(diagnose('Error: earlier\nfine\n', 15)).toBe('');
    expect(core.extractComfyUIError('/no/such.log')).toMatch(/^\(无法读取日志: ENOENT/);
  });
});

it.each([
  ['580.10, 8192 MiB, 8.6', true, true],
  ['576.02, 8192 MiB, 8.6', false, false],
  ['580.10, 2048 MiB, 7.5', true, false],
  ['580.10, 8192 MiB, 6.1', false, false],
  ['580.10, 8192 MiB, 6.1\n580.10, 8 GiB, 12.0', true, true],
  ['N/A', false, false],
])('with %j the engine uses the card: %s; is worth an install: %s', async (said, isUsed, isWorth) => {
  putPrograms({ 'nvidia-smi': `echo '${said}'` });
  expect([await hasComfyUIGpuSupport(), await core.hasSuitableGpu()]).toEqual([isUsed, isWorth]);
});

it('keeps what the user has told the engine of other models', () => {
  const dir = mkdtempSync(join(tmpdir(), 'engine-'));
  const folder = join(dir, 'ComfyUI');
  mkdirSync(folder);
  writeFileSync(join(folder, 'extra_model_paths.yaml'), 'mine:');
  for (const _start of [1, 2]) writeModelPaths(dir, join(dir, 'models'), 'VQR', []);
  const [written, kept, ...others] = readdirSync(folder).sort();
  expect([written, others]).toEqual(['extra_model_paths.yaml', []]);
  expect(readFileSync(join(folder, kept!), 'utf8')).toBe('mine:');
});

describe('the VC++ runtime', () => {
  const lines: string[] = [];
  const page = { isDestroyed: () => false, send: (_channel: string, line: string) => lines.push(line) };
  /** Whether the runtime is found at each look. */
  const ensure = (...looks: boolean[]) => {
    lines.length = 0;
    const answer = vi.spyOn(pythonBridge, 'startAndSend').mockRejectedValue(new Error('no bridge'));
    for (const found of looks) answer.mockResolvedValueOnce({ found, version: '14.44' });
    return core.autoEnsureVcRedist({ sender: page } as never);
  };

  it('is installed on a machine with a good graphics card', async () => {
    putPrograms({
      'nvidia-smi': 'echo 580, 8192 MiB, 8.6',
      winget: 'echo; echo "Package Already Installed"; exit 7',
    });
    expect(await ensure(true)).toEqual({ ok: true });
    expect(await ensure(false, true)).toEqual({ ok: true });
    expect(lines.slice(1)).toEqual(['Package Already Installed', '[DONE] VC++ 运行库自动安装完成']);
    expect(await ensure(false, false)).toEqual({
      ok: false,
      error: expect.stringContaining('版本校验仍不通过'),
    });
    putPrograms({ winget: 'echo no network >&2; exit 7' });
    expect(await ensure(false)).toEqual({
      ok: false,
      error: expect.stringContaining('（winget 退出码 7）：no network'),
    });
    expect(await ensure()).toEqual({ ok: false, error: expect.stringContaining('异常: no bridge') });
  });

  it('is left to the user on others', async () => {
    putPrograms({ 'nvidia-smi': 'exit 9' });
    expect(await ensure(false)).toMatchObject({ ok: false, manual: true });
    expect(lines).toEqual([]);
  });
});
