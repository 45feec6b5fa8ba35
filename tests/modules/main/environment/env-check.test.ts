// Linux only: the programs are shell scripts.
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { getDepsDir } from '../../../../app/modules/main/environment/deps-selfheal';
import { _tcpCheck, runFullEnvCheck } from '../../../../app/modules/main/environment/env-check';
import { putPrograms } from '../../../programs';

beforeEach(() => {
  vi.stubEnv('APPDATA', mkdtempSync(join(tmpdir(), 'check-')));
  // The package is listed as PyWin32, while the check asks for pywin32, as the `missing` list
  // further down shows; the comparison has to ignore case.
  putPrograms({
    python: `case "$*" in *list*) echo '[{"name": "PyWin32"}]' ;; *) echo Python 3.12.7 ;; esac`,
  });
});

type Answers = Record<string, object | Error>;

/** A running Python process that knows these commands. */
function bridgeWith(answers: Answers) {
  // Keeps name and timeout in the order of the calls, so that a test can compare the whole
  // sequence.
  const asked: string[] = [];
  let inWork = 0;
  return {
    asked,
    // Ready from the beginning, so `start` has nothing to do.
    isReady: () => true,
    start: vi.fn(async () => {}),
    async send(command: string, args: { tool?: string } = {}, timeout?: number) {
      // Some tools are asked for through one shared command with the name in `args.tool`; those
      // are looked up and noted under the tool's name.
      const name = args.tool ?? command;
      asked.push(`${name} ${timeout}`);
      // The counter stays raised during the pause below. A second question sent before the first
      // is answered would make it 2 and fail the expectation.
      inWork += 1;
      expect(inWork).toBe(1);
      await new Promise(setImmediate);
      inWork -= 1;
      const answer = answers[name];
      // An Error given as the answer is thrown as it is, and a command without an answer fails
      // with an empty message. A test therefore names only the answers it cares about.
      if (!answer || answer instanceof Error) throw answer ?? new Error('');
      return answer;
    },
  };
}

const statusOf = async (answers: Answers) => (await runFullEnvCheck(bridgeWith(answers))).statuses;

it('tells of a machine that has everything, asking one thing at a time', async () => {
  // 12 * 1024 MB has to come out as '12GB' in the status text.
  const cuda = { compatible: true, driver_version: '581.2', vram_mb: 12 * 1024 };
  const bridge = bridgeWith({
    cuda_compat: cuda,
    check_pytorch: { found: true, version: '2.9.0', cuda_available: true },
    ollama: { found: true, version: 'ollama 0.31' },
    ffmpeg: { found: true, version: 'ffmpeg 8' },
    '7z': { found: true, version: '7-Zip 25' },
    check_comfyui: { found: true, version: 'v0.3', install_dir: 'D:\\VQR\\ComfyUI' },
    check_vcredist: { found: true, detail: 'v14.44' },
    git: { found: true, version: 'git 2' },
    check_rapidocr: { found: true },
    check_video_deps: {
      found: true,
      weights_complete: true,
      weights: { base: true, small: true, medium: true },
    },
    check_hyperframes: { found: true, browserReady: true },
    check_office_doc: { found: true, missing: [] },
    check_libreoffice: { found: true },
    disk_space: { disks: [] },
    system_info: { cpu: 'x' },
  });
  const record = await runFullEnvCheck(bridge);
  // Both the order and the timeouts are fixed here: a new check, or one that moves, changes this
  // text.
  expect(bridge.asked.join()).toBe(
    'cuda_compat 20000,check_pytorch 20000,ollama 30000,ffmpeg 30000,7z 30000,check_comfyui 10000,' +
      'check_vcredist 10000,git 10000,check_rapidocr 10000,check_video_deps 10000,check_hyperframes 10000,' +
      'check_office_doc 10000,check_libreoffice 10000,disk_space 15000,system_info 15000',
  );
  const python = { ok: true, detail: 'Python 3.12.7' };
  const running = { ok: true, detail: '运行中' };
  const installed = { ok: true, detail: '已安装' };
  // Compared as text because the order of the keys counts too, which toEqual would ignore. The two
  // `apiRunning` values are asked for on the spot, since such an engine may really be running on
  // the machine.
  expect(JSON.stringify(record.statuses, null, 1)).toBe(
    JSON.stringify(
      {
        python,
        pip: { ok: true, detail: '' },
        npm: { ok: true, detail: '' },
        pybridge: running,
        cuda: { ok: true, detail: '驱动 581.2, VRAM 12GB' },
        torch: { ok: true, detail: 'v2.9.0 +CUDA' },
        ollama: { ok: true, detail: 'ollama 0.31', apiRunning: await _tcpCheck(11434) },
        ffmpeg: { ok: true, detail: 'ffmpeg 8' },
        sevenzip: { ok: true, detail: '7-Zip 25' },
        vcredist: { ok: true, detail: 'v14.44' },
        git: { ok: true, detail: 'git 2' },
        rapidocr: installed,
        officedoc: installed,
        cosyvoice: { ok: false, ready: false, detail: 'venv 未就绪' },
        libreoffice: installed,
        video_pip: { ok: true, partial: false, detail: '工具链已装，听写模型 3/3✅' },
        hyperframes: { ok: true, detail: '已安装（含浏览器内核）' },
        comfyui: {
          ok: true,
          detail: 'v0.3',
          installDir: 'D:\\VQR\\ComfyUI',
          apiRunning: await _tcpCheck(8188),
        },
      },
      null,
      1,
    ),
  );
  // `all_ok` is true although the voice engine above isn't ready, so that engine doesn't count
  // towards it.
  expect(record).toMatchObject({
    envResult: {
      python,
      pip_deps: { ok: true, missing: [], total: 1 },
      npm_deps: { ok: true, missing: [], total: 5 },
      py_bridge: running,
      all_ok: true,
    },
    cudaResult: cuda,
    diskResult: { disks: [] },
    sysInfoResult: { cpu: 'x' },
  });
});

it('says that Python is missing, also where Windows itself has something of that name', async () => {
  const missing = { ok: false, detail: '未安装' };
  // With no program to be found, starting Python itself fails; the second half covers a program
  // that starts but is only Windows's hint to the Store.
  vi.stubEnv('PATH', '/nowhere');
  expect((await runFullEnvCheck()).statuses.python).toEqual(missing);
  vi.unstubAllEnvs();
  putPrograms({
    python: 'echo Python was not found\\; run without arguments to install from the Microsoft Store; exit 1',
  });
  expect((await runFullEnvCheck()).statuses.python).toEqual(missing);
});

it('goes on when nothing answers', async () => {
  // Ordinary output of a failing Python is passed on as the detail, unlike the hint of the Store
  // above.
  putPrograms({ python: 'echo no such module; exit 1' });
  // No bridge is handed over at all. `results` takes up whatever else the record has, so a further
  // field would fail the comparison below.
  const { statuses, envResult, ...results } = await runFullEnvCheck();
  expect(envResult).toMatchObject({ pip_deps: { ok: false, missing: ['pywin32'] }, all_ok: false });
  expect(results).toEqual({ cudaResult: null, diskResult: null, sysInfoResult: null });
  const details = Object.entries(statuses).map(([name, { ok, detail }]) => `${name} ${ok} ${detail}`);
  const installable = '未安装（环境面板可装）';
  // npm alone stays true, since it depends neither on Python nor on the bridge. The order of the
  // lines is that of the keys in `statuses`.
  expect(details).toEqual([
    'python false no such module',
    'pip false pywin32',
    'npm true ',
    'pybridge false 未启动',
    'cuda false 检测失败',
    'torch false 需安装 PyTorch CUDA 13.0 (pip install)',
    'ollama false ',
    'ffmpeg false ',
    'sevenzip false 未安装',
    'vcredist false 未安装',
    'git false 未安装',
    `rapidocr false ${installable}`,
    `officedoc false ${installable}`,
    'cosyvoice false venv 未就绪',
    `libreoffice false ${installable}`,
    `video_pip false ${installable}`,
    `hyperframes false ${installable}`,
    'comfyui false ',
  ]);
});

// Values that are absent become '?'. The message of a failed PyTorch check is shown, while a
// failed VC++ check just reads as not installed. With base and small there and medium absent, the
// models count as 2/3, which makes the video tools partial and not ok.
it.each<[Answers, object]>([
  [{ cuda_compat: { compatible: true } }, { cuda: { ok: true, detail: '驱动 ?, VRAM ?' } }],
  [{ cuda_compat: { compatible: false, error: 'x' } }, { cuda: { ok: false, detail: 'x' } }],
  [{ cuda_compat: {} }, { cuda: { ok: false, detail: '不兼容' } }],
  [{ check_pytorch: new Error('超时') }, { torch: { ok: false, detail: '超时' } }],
  [{ check_vcredist: new Error('超时') }, { vcredist: { ok: false, detail: '未安装' } }],
  [{ check_office_doc: { missing: ['a', 'b'] } }, { officedoc: { ok: false, detail: '缺失: a, b' } }],
  [
    { check_video_deps: { found: true, weights: { base: true, small: true } } },
    { video_pip: { ok: false, partial: true, detail: '工具链已装，听写模型 2/3 ⬇待下载' } },
  ],
  [
    { check_hyperframes: { found: true, browserReady: false } },
    { hyperframes: { ok: false, detail: 'CLI 已装，浏览器内核待补齐（点安装/重启自动下载）' } },
  ],
])('words %j', async (answers, expected) => {
  // Looks only at the status named in the row; the others have failed, because the bridge throws
  // for unanswered commands.
  expect(await statusOf(answers)).toMatchObject(expected);
});

it('tells whether an engine takes connections', async () => {
  // Port 0 lets the system choose a free one. It can be read only once the server is listening,
  // hence the wait before `address`.
  const server = createServer().listen(0, '127.0.0.1');
  await vi.waitFor(() => expect(server.listening).toBe(true));
  const { port } = server.address() as { port: number };
  expect(await _tcpCheck(port)).toBe(true);
  // Nobody listens on that port from here on, so the same check has to turn false.
  server.close();
  expect(await _tcpCheck(port)).toBe(false);
});

describe('the voice engine', () => {
  const silent = '⚠️ 检测未通过（推理代码/依赖可能缺，请点⬇继续下载或🔍深度校验）';
  const summary = { missing_pkgs: ['torchaudio'], missing_submodules: ['Matcha-TTS'] };
  // The second row puts a log line before the JSON and a line that breaks off after it: the result
  // has to be found between them. Its missing packages come first and its submodules second,
  // joined by '、'. Without a readable result the detail is `silent`.
  it.each<[string, string, boolean]>([
    ['{"ready": true}', '已就绪', true],
    [`loading\n${JSON.stringify({ ready: false, summary })}\n{"cut`, '缺：torchaudio、Matcha-TTS', false],
    ['{"ready": false, "summary": {}}', '缺：看深度校验', false],
    ['loading', silent, false],
  ])('says %j', async (said, detail, ready) => {
    const python = join(getDepsDir(), 'cosyvoice', 'venv', 'Scripts', 'python.exe');
    mkdirSync(dirname(python), { recursive: true });
    // Prints only if COSYVOICE_SRC is set, so these rows also prove that the variable is handed
    // over. The shell expands what stands between the END marks, so `said` mustn't contain dollar
    // signs or backticks.
    writeFileSync(python, `#!/bin/sh\n[ -n "$COSYVOICE_SRC" ] && cat <<END\n${said}\nEND`, { mode: 0o755 });
    // `ok` is true merely because the engine's python.exe exists; whether it can be used is told
    // by `ready` alone.
    expect((await statusOf({})).cosyvoice).toEqual({ ok: true, ready, detail });
  });
});
