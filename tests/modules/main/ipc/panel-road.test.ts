// Linux only: shell scripts take the place of what is installed.
// The whole road of everything that the environment panel installs: from nothing to what the program uses, and from
// there through damage and repair. They build on each other.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { app } from 'electron';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { EnvironmentStatus } from '../../../../app/channels/environment';
import { channels, request, requestWithProgress } from '../../../channels';
import { serveFiles } from '../../../file-server';
import { layComfyUI, OLLAMA } from '../../../local-engines';
import { enterOwnNetwork } from '../../../own-network';
import { BARE_MACHINE, bareMachine, makeRuntimes } from '../../../portable-runtimes';
import { writePrograms } from '../../../programs';
import { makePackages, OWN_PYTHON } from '../../../python-packages';
import { skipPauses } from '../../../time-limit';

type Card = keyof EnvironmentStatus['statuses'];
type Modules = Awaited<ReturnType<typeof loadModules>>;

const hasNetwork = enterOwnNetwork();
const root = join(import.meta.dirname, '..', '..', '..');
const home = mkdtempSync(join(tmpdir(), "o'neil-"));
const inDeps = (...names: string[]) => join(home, 'VQR', 'deps', ...names);
const inEngine = (...names: string[]) => join(home, 'VQR', 'ComfyUI', ...names);
const inVoices = (...names: string[]) => inDeps('cosyvoice', ...names);
let program: Modules;

/** Loaded once the addresses lead to this machine. */
async function loadModules() {
  const [
    { register },
    voices,
    { setupEnvDeploy },
    { setupComfyUI },
    { createModelShared },
    heal,
    server,
    launcher,
  ] = await Promise.all([
    import('../../../../app/modules/main/ipc/env-install'),
    import('../../../../app/modules/main/ipc/cosyvoice'),
    import('../../../../app/modules/main/ipc/models/model-env-deploy'),
    import('../../../../app/modules/main/ipc/models/model-comfyui'),
    import('../../../../app/modules/main/engines/model-shared'),
    import('../../../../app/modules/main/environment/deps-selfheal'),
    import('../../../../app/modules/main/engines/comfyui-server'),
    import('../../../../app/modules/main/engines/splash-launcher'),
  ]);
  const deps = { channels, writeLog() {} } as never;
  register(deps);
  voices.register(deps);
  const shared = createModelShared(deps);
  setupEnvDeploy(shared);
  setupComfyUI(shared);
  return { ...heal, ...server, ...launcher };
}

const answers = (command: string, ...args: string[]) => execFileSync(command, args, { encoding: 'utf8' });
const imports = (python: string, module: string) => answers(python, '-c', `import ${module}`);
const python = () => inDeps('python', 'python.exe');

/** A file of a Python package; pip still lists what has lost it. */
function packageFile(interpreter: string, name: string): string {
  const folder = join(`${interpreter}.packages`, 'lib');
  return join(folder, readdirSync(folder)[0]!, 'site-packages', name);
}
const damage = (file: string) => writeFileSync(file, 'damaged');

interface Road {
  install(): ReturnType<typeof requestWithProgress>;
  /** As the program does later. Fails when it can't. */
  use(): unknown;
  damage(): void;
}

const tool = (id: string, way: string[], use: Road['use']): Road => ({
  install: () => requestWithProgress('install-system-tool', 'card', id),
  use,
  damage: () => damage(inDeps(...way)),
});

const ROADS: Partial<Record<Card, Road>> = {
  python: tool('Python.Python.3.12', ['python', 'python.exe'], () => answers(python(), '--version')),
  git: tool('Git.Git', ['git', 'cmd', 'git.exe'], () => answers('git', '--version')),
  ffmpeg: tool('Gyan.FFmpeg', ['ffmpeg', 'ffmpeg.exe'], () => answers('ffmpeg', '-version')),
  sevenzip: tool('7zip.7zip', ['7z', '7zr.exe'], () => answers('7zr', 'i')),
  vcredist: {
    ...tool('Microsoft.VCRedist.2015+.x64', [], () => program.vcredistInstalled()),
    damage: () => rmSync(join(home, 'vc-ran')),
  },
  pip: {
    install: () => requestWithProgress('install-python-deps', 'card'),
    use: () => imports(python(), 'win32gui'),
    damage: () => answers(python(), '-m', 'pip', 'uninstall', '-y', 'pywin32'),
  },
  rapidocr: {
    install: () => requestWithProgress('install-rapidocr', 'card'),
    use: () => imports(python(), 'rapidocr_onnxruntime'),
    damage: () => rmSync(packageFile(python(), 'rapidocr_onnxruntime.py')),
  },
  video_pip: {
    install: () => requestWithProgress('install-video-deps', 'card'),
    use: () => imports(python(), 'faster_whisper, edge_tts'),
    damage: () => {
      rmSync(packageFile(python(), 'edge_tts.py'));
      rmSync(join(app.getPath('userData'), '模型', 'whisper', 'faster-whisper-small', 'model.bin'));
    },
  },
  hyperframes: {
    install: () => requestWithProgress('install-hyperframes', 'card'),
    use: () => answers(inDeps('node', 'node.exe'), inDeps('node', 'node_modules', 'hyperframes', 'cli.js')),
    damage: () => rmSync(inDeps('node', 'node_modules', 'hyperframes'), { recursive: true }),
  },
  ollama: {
    install: () => requestWithProgress('install-ollama', 'card'),
    use: () => answers('ollama', '--version'),
    damage: () => damage(join(home, 'ollama')),
  },
  comfyui: {
    install: () => requestWithProgress('install-comfyui', 'card'),
    async use() {
      program.spawnServer(inEngine(), { args: program.serverArguments(inEngine(), false) });
      await vi.waitFor(async () => expect(await program.checkComfyUIApi()).toBe(true));
      await program.stopOwnServer();
    },
    damage: () => rmSync(inEngine('ComfyUI', 'main.py')),
  },
  torch: {
    install: () => requestWithProgress('install-cuda-torch', 'card'),
    use: () => imports(inEngine('python_embeded', 'python.exe'), 'torch'),
    damage: () => damage(packageFile(inEngine('python_embeded', 'python.exe'), 'torch.py')),
  },
  cosyvoice: {
    install: () => requestWithProgress('install-cosyvoice', 'card'),
    use: async () => expect(await request('check-cosyvoice')).toMatchObject({ found: true }),
    damage: () => rmSync(packageFile(inVoices('venv', 'Scripts', 'python.exe'), 'librosa.py')),
  },
};
const CARDS = Object.keys(ROADS) as Card[];

/** What the panel says of each. An engine may be there and not work. */
async function look(): Promise<Record<string, boolean>> {
  const { statuses } = (await request('run-full-env-check'))!;
  return Object.fromEntries(
    CARDS.map(card => {
      const status = statuses[card];
      return [card, 'ready' in status ? Boolean(status.ready) : status.ok];
    }),
  );
}
const all = (isThere: boolean) => Object.fromEntries(CARDS.map(card => [card, isThere]));

/** The rest of this machine, without what is to be installed. */
function layOtherPrograms(): string {
  const folder = mkdtempSync(join(tmpdir(), 'others-'));
  const installed = /^(python|git|ffmpeg|7z|7zr|7za|node|npm|ollama|soffice|nvidia-smi|hyperframes)$/;
  for (const place of process.env['PATH']!.split(delimiter).filter(existsSync)) {
    for (const name of readdirSync(place)) {
      const isKept = !installed.test(name) && !existsSync(join(folder, name));
      if (isKept) symlinkSync(join(place, name), join(folder, name));
    }
  }
  return folder;
}

/** Of programs that bear no ending here: each leads to where it will be. */
function layNames(): string {
  const folder = mkdtempSync(join(tmpdir(), 'names-'));
  const names = {
    git: inDeps('git', 'cmd', 'git.exe'),
    ffmpeg: inDeps('ffmpeg', 'ffmpeg.exe'),
    '7zr': inDeps('7z', '7zr.exe'),
    ollama: join(home, 'ollama'),
    node: process.execPath,
  };
  for (const [name, place] of Object.entries(names)) symlinkSync(place, join(folder, name));
  return folder;
}

function makeEngine(): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'));
  layComfyUI(folder);
  writeFileSync(join(folder, 'python_embeded', 'python.exe'), OWN_PYTHON, { mode: 0o755 });
  return execFileSync('tar', ['-c', '.'], { cwd: folder, maxBuffer: 1e8 });
}

/** The voice engine's source, with a list of packages. */
function makeVoiceSource(): string {
  const folder = join(home, 'voice-source');
  cpSync(join(root, 'scripts', 'engines', 'CosyVoice'), folder, { recursive: true });
  writeFileSync(join(folder, 'requirements.txt'), 'openai-whisper==20231117\npyworld==0.3.4\n');
  return folder;
}

const SPEAKING = {
  ...{ numpy: '1.26.4', onnxruntime: '1', transformers: '4.51.3', onnx: '1', librosa: '0.10.2' },
  ...{ scipy: '1.13.1', soundfile: '1', pyworld: '0.3.5', inflect: '1', wetext: '1', matplotlib: '1' },
  ...{ pyarrow: '1', unidecode: '1', rootutils: '1', 'x-transformers': '2.11.24', wandb: '1' },
  ...{ phonemizer: '1', pydantic: '1', omegaconf: '1', HyperPyYAML: '1', modelscope: '1' },
  ...{ lightning: '2.2.4', setuptools: '80' },
};
const moduleOf = (name: string) => name.toLowerCase().replace('-', '_');

const server = await serveFiles({
  ...makePackages({
    pywin32: ['311', ['win32gui']],
    'rapidocr-onnxruntime': ['1', ['rapidocr_onnxruntime', 'onnxruntime']],
    'faster-whisper': ['1', ['faster_whisper']],
    'edge-tts': ['1', ['edge_tts']],
    torch: ['2.3.1', ['torch']],
    torchvision: ['1', ['torchvision']],
    torchaudio: ['2.3.1', ['torchaudio']],
    'openai-whisper': ['20231117', ['whisper']],
    ...(Object.fromEntries(
      Object.entries(SPEAKING).map(([name, version]) => [name, [version, [moduleOf(name)]]] as const),
    ) as Record<string, [string, string[]]>),
  }),
  ...Object.fromEntries(
    ['base', 'small', 'medium'].map(size => [
      `faster-whisper-${size}`,
      Buffer.from('{"sha":"a1","siblings":[{"rfilename":"model.bin"}]}'),
    ]),
  ),
  'model.bin': Buffer.from('weights'),
  'OllamaSetup.exe': Buffer.from(
    `#!/bin/sh\ncat >"$HOME/ollama" <<'END'\n${OLLAMA}END\nchmod +x "$HOME/ollama"\n`,
  ),
  'ComfyUI_windows_portable_nvidia.7z': makeEngine(),
});
afterAll(() => server.close());

beforeAll(async () => {
  const { files, checksums } = makeRuntimes({
    'python.exe': OWN_PYTHON,
    'git.exe': `#!/bin/sh\n[ "$3" = checkout ] && cp -r '${makeVoiceSource().replace("'", `'"'"'`)}/.' "$2"\necho git version 2\n`,
  });
  Object.assign(server.files, files);
  server.files['7zr.exe'] = Buffer.from(
    '#!/bin/sh\n[ "$1" = x ] && exec tar -xf "$2" -C "$(echo "$3" | cut -c3-)"\necho 7-Zip 25\n',
  );
  const ownChecksum = (name: string) =>
    createHash('sha256')
      .update(server.files[name] as Buffer)
      .digest('hex');
  for (const [name, value] of Object.entries({
    ...bareMachine(home),
    APPDATA: home,
    VQR_ROOT: join(home, 'VQR'),
    LOCAL_SOURCES: server.url,
    LOCAL_CHECKSUMS: JSON.stringify({
      ...checksums,
      'v0.31.2/OllamaSetup.exe': ownChecksum('OllamaSetup.exe'),
      'v0.32.0/ComfyUI_windows_portable_nvidia.7z': ownChecksum('ComfyUI_windows_portable_nvidia.7z'),
    }),
    PIP_CONFIG_FILE: '/dev/null',
    PIP_FIND_LINKS: '',
    PATH: [
      writePrograms({
        ...BARE_MACHINE,
        reg: `[ -f "$HOME/vc-ran" ] && echo '    Installed    REG_DWORD    0x1'`,
      }),
      layNames(),
      layOtherPrograms(),
    ].join(delimiter),
  }))
    vi.stubEnv(name, value);
  mkdirSync(join(home, 'VQR'));
  symlinkSync(join(root, '..', 'dist'), join(home, 'dist'));
  createRequire(import.meta.url)(join(root, 'e2e', 'faults', 'local-sources.cjs'));
  program = await loadModules();
  skipPauses();
  // The start of the program brings it, and no card of the panel.
  expect(await program.installOneDep('node')).toMatchObject({ ok: true });
});

async function succeed(install: Road['install']): Promise<void> {
  const { reply, lines } = install();
  expect(await reply, lines.join('\n')).toMatchObject({ success: true });
}

it.runIf(hasNetwork)('tells of a machine that has nothing', async () => {
  expect(await look()).toEqual(all(false));
});

it.runIf(hasNetwork).each(CARDS)('%s is installed, used, damaged and repaired', async card => {
  const { install, use, damage } = ROADS[card]!;
  await succeed(install);
  await use();
  damage();
  expect(await look()).toMatchObject({ [card]: false });
  await succeed(install);
  await use();
});

it.runIf(hasNetwork)('tells of a machine that has everything', async () => {
  expect(await look()).toEqual(all(true));
});
