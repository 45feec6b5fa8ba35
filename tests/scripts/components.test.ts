// Linux only: Python with its packages is set up there.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { getPythonScriptsDir } from '../../app/modules/main/processes/env-py';
import { writePrograms } from '../programs';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'components-'));
});

/** Paths to contents; without one a file is empty. */
function lay(files: Record<string, string | Buffer> | string[]): void {
  for (const [name, content] of Array.isArray(files)
    ? files.map(file => [file, ''])
    : Object.entries(files)) {
    mkdirSync(dirname(join(root, name!)), { recursive: true });
    writeFileSync(join(root, name!), content!, { mode: 0o755 });
  }
}

/** What the resident Python process answers on a machine with these programs. */
function ask(command: string, programs: Record<string, string> = {}): unknown {
  const output = execFileSync('python3', [join(getPythonScriptsDir(), 'py-bridge.py')], {
    input: `${JSON.stringify({ id: 1, cmd: command })}\n`,
    env: {
      PATH: writePrograms(programs) + delimiter + process.env['PATH'],
      PYTHONPATH: join(root, 'python'),
      VQR_ROOT: root,
      SystemRoot: root,
      VQR_WHISPER_DIR: join(root, 'whisper'),
    },
  });
  const { ok, data, error } = JSON.parse(String(output));
  return ok ? data : error;
}

it.each([
  ['576.02, 8192\n560.9, 24576', { compatible: false, driver_version: '560.9', vram_mb: 24576 }],
  ['581.15, 8192', { compatible: true, driver_version: '581.15', vram_mb: 8192 }],
  ['NVIDIA-SMI has failed', { compatible: false, reason: '显卡驱动没有回答: NVIDIA-SMI has failed' }],
])('judges the graphics driver that says %j', (said, expected) => {
  expect(ask('cuda_compat', { 'nvidia-smi': `echo '${said}'` })).toMatchObject(expected);
});

it('tells what the largest graphics card does', () => {
  expect(ask('check_gpu_status', { 'nvidia-smi': 'echo No devices were found' })).toEqual({});
  const cards = 'printf "GT 710, 1, 2048, [N/A], 575.1\\nRTX 4090, 512, 24564, 37, 575.1\\n"';
  expect(ask('check_gpu_status', { 'nvidia-smi': cards })).toEqual({
    gpu_name: 'RTX 4090',
    vram_used_mb: 512,
    vram_total_mb: 24564,
    utilization_pct: 37,
    driver_version: '575.1',
  });
});

it('finds packages without loading them, and takes no empty folder for one', () => {
  const broken = 'raise SystemExit("loaded")';
  const modules = ['docx', 'pptx', 'openpyxl', 'reportlab', 'pypdf', 'rapidocr_onnxruntime', 'onnxruntime'];
  lay(['python/markitdown/left/behind']);
  lay(Object.fromEntries(modules.map(name => [`python/${name}/__init__.py`, broken])));
  expect(ask('check_office_doc')).toEqual({ found: false, missing: ['markitdown'] });
  expect(ask('check_rapidocr')).toEqual({ found: true });
});

it('counts a speech model whose files are still coming as missing', () => {
  lay(['whisper/faster-whisper-base/model.bin', 'whisper/faster-whisper-small/model.bin']);
  lay(['whisper/faster-whisper-small/.unfinished', 'python/faster_whisper.py', 'python/edge_tts.py']);
  expect(ask('check_video_deps')).toEqual({
    found: true,
    missing: [],
    weights: { base: true, small: false, medium: false },
    weights_complete: false,
  });
});

it('asks PyTorch in a process of its own: in the workflow engine’s Python, where there is one', () => {
  expect(ask('check_pytorch')).toEqual({ found: false });
  lay({
    'python/torch-2.9.0.dist-info/METADATA': 'Version: 2.9.0',
    'python/torch.py': 'raise OSError("WinError 1114")',
  });
  expect(ask('check_pytorch')).toEqual({
    found: false,
    error: 'PyTorch 无法加载: OSError: WinError 1114',
  });
  lay({ 'ComfyUI/python_embeded/python.exe': '#!/bin/sh\necho 2.9.1+cu130; echo True' });
  expect(ask('check_pytorch')).toEqual({ found: true, version: '2.9.1+cu130', cuda_available: true });
});

it('finds the workflow engine where the user has put it, or where the program does', () => {
  expect(ask('check_comfyui')).toEqual({ found: false, error: '未安装' });
  lay({ 'ComfyUI/ComfyUI/main.py': '', 'ComfyUI/ComfyUI/comfyui_version.py': '__version__ = "0.3.1"' });
  expect(ask('check_comfyui')).toMatchObject({ found: false });
  lay(['ComfyUI/python_embeded/python.exe', 'elsewhere/python_embeded/python.exe']);
  const own = join(root, 'ComfyUI');
  expect(ask('check_comfyui')).toEqual({ found: true, version: 'v0.3.1', install_dir: own });
  const comfyuiInstallDir = join(root, 'elsewhere');
  lay({ 'elsewhere/ComfyUI/main.py': '', 'local-models.json': JSON.stringify({ comfyuiInstallDir }) });
  expect(ask('check_comfyui')).toMatchObject({ install_dir: comfyuiInstallDir });
});

it('reads the VC++ runtime’s version from the registry', () => {
  const said = '    Installed    REG_DWORD    0x1\r\n    Version    REG_SZ    v14.44.35211.00\r';
  const version = '14.44.35211.00';
  expect(ask('check_vcredist', { reg: `echo '${said}'` })).toEqual({
    found: true,
    version,
    detail: `v${version}`,
  });
  expect(ask('check_vcredist', { reg: 'exit 1' })).toEqual({ found: false, detail: 'VC++ 运行库缺失' });
});

it('tells the HyperFrames command from its browser', () => {
  lay(['deps/node/node_modules/hyperframes/package.json']);
  expect(ask('check_hyperframes')).toEqual({ found: true, browserReady: false });
  const shell = 'chromium_headless_shell-1228/chrome-headless-shell-win64/chrome-headless-shell.exe';
  lay([`browsers/ms-playwright/${shell}`]);
  expect(ask('check_hyperframes')).toEqual({ found: true, browserReady: true });
  expect(ask('check_libreoffice', { soffice: '' })).toEqual({ found: true });
});

it('replaces runtime libraries beside the engine that are older than the system’s', () => {
  const version = (minor: number) =>
    Buffer.from([...[0x4d, 0x5a, 0xbd, 0x04, 0xef, 0xfe], ...[0, 0, 1, 0], minor, 0, 14, 0, 0, 0, 0, 0]);
  const own = 'ComfyUI/python_embeded';
  expect(ask('fix_cpp_runtime')).toEqual({ copied: [], detail: '未找到嵌入式 Python' });
  lay({
    'System32/vcruntime140.dll': version(44),
    'System32/msvcp140.dll': version(44),
    [`${own}/python.exe`]: '',
    [`${own}/vcruntime140.dll`]: version(29),
    [`${own}/msvcp140.dll`]: version(50),
  });
  expect(ask('fix_cpp_runtime')).toEqual({ copied: ['vcruntime140.dll'] });
  expect(readFileSync(join(root, own, 'vcruntime140.dll'))).toEqual(version(44));
  expect(ask('fix_cpp_runtime')).toEqual({ copied: [] });
});
