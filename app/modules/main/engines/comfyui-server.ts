// The workflow engine's server as a child process: how it is started and where its output goes. Both starts, the one
// behind the splash and the one on demand, stand on this.
import type { ChildProcess } from 'node:child_process';
import {
  closeSync,
  copyFileSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { hasExited, killTree } from '../processes/kill-tree';
import { startChild } from '../processes/run-child';
import { failWhenClosing } from './closing';
import { installLayout } from './comfyui-layout';
import { COMFYUI_PORT } from './local-api';

export const serverArguments = (dir: string, hasGpu: boolean): string[] => [
  // Its log would come in the system's own code page.
  ...['-X', 'utf8'],
  installLayout(dir).main,
  ...['--port', String(COMFYUI_PORT)],
  // The pages send their workflows from addresses of their own.
  ...['--enable-cors-header', '*'],
  ...(hasGpu ? ['--fast', 'fp16_accumulation', 'fp8_matrix_mult', 'cublas_ops'] : ['--cpu']),
];

/** The engine's own model folders; downloads go to those of the same names. */
const MODEL_KINDS = [
  ...['audio_encoders', 'checkpoints', 'classifiers', 'clip', 'clip_vision', 'configs', 'controlnet'],
  ...['diffusers', 'diffusion_models', 'embeddings', 'gligen', 'hypernetworks', 'latent_upscale_models'],
  ...['loras', 'model_patches', 'photomaker', 'style_models', 't2i_adapter', 'text_encoders', 'unet'],
  ...['upscale_models', 'vae', 'vae_approx'],
];

/** Both headings begin so. */
const OWN_MARK = '# VQR';

/**
 * Tells the engine of the user's own folder for models, and creates the folders for LoRA files in there. What the user
 * has written there for the engine is kept beside it.
 */
export function writeModelPaths(dir: string, folder: string, heading: string, baskets: string[]): void {
  const file = installLayout(dir).modelPaths;
  const isForeign = existsSync(file) && !readFileSync(file, 'utf8').startsWith(OWN_MARK);
  if (isForeign) copyFileSync(file, `${file}.bak-${Date.now()}`);
  const base = folder.replaceAll('\\', '/');
  // Behind a blank, the sign would begin a comment.
  const basePath = `  base_path: ${base.includes(' #') ? JSON.stringify(base) : base}`;
  const lines = [
    `# ${heading}`,
    // Some workflows name a model by its way from the folder,
    'other:',
    basePath,
    '  checkpoints: .',
    '  unet: .',
    '  diffusion_models: .',
    '  loras: loras',
    '  vae: .',
    '  text_encoders: .',
    '  clip: .',
    // others by its file name alone.
    'by_kind:',
    basePath,
    ...MODEL_KINDS.map(kind => `  ${kind}: ${kind}`),
  ];
  writeFileSync(file, `${lines.join('\n')}\n`);
  for (const basket of baskets) attempt(() => mkdirSync(join(folder, 'loras', basket), { recursive: true }));
}

export interface ServerLog {
  handle: number;
  /** Where this run begins in it. */
  from: number;
}

export function openLog(dir: string): ServerLog | undefined {
  return attempt(() => {
    const handle = openSync(installLayout(dir).log, 'a');
    return { handle, from: fstatSync(handle).size };
  });
}

interface ServerOptions {
  args: string[];
  env?: NodeJS.ProcessEnv;
  log?: ServerLog;
  onPiece?(piece: Buffer): void;
}

let lastServer: ChildProcess | undefined;

/** Whether a server that this program started is still running, be it that it answers or not yet. */
export const hasOwnServer = () => lastServer?.pid !== undefined && !hasExited(lastServer);

let stops = 0;

export async function stopOwnServer(): Promise<boolean> {
  stops += 1;
  return lastServer !== undefined && killTree(lastServer);
}

/** For a start that takes long to prepare: whether the engine has been stopped since. */
export function watchForStop(): () => boolean {
  const before = stops;
  return () => stops !== before;
}

/**
 * Its hidden console, which a detached one lacks, is that of all programs that it starts: none opens a window. It ends
 * with the program. Where the system refuses it, it has no id.
 */
export function spawnServer(dir: string, { args, env, log, onPiece }: ServerOptions): ChildProcess {
  const closeLog = () => log && closeSync(log.handle);
  let child: ChildProcess;
  try {
    failWhenClosing();
    child = startChild(installLayout(dir).python, args, {
      cwd: dir,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
  } catch (error) {
    closeLog();
    throw error;
  }
  lastServer = child;
  child.unref();
  // Without it the page sees no progress, but the engine works.
  const progress = attempt(() => require('./comfy-progress') as typeof import('./comfy-progress'));
  for (const output of [child.stdout, child.stderr]) {
    output?.on('data', (piece: Buffer) => {
      if (log) attempt(() => writeSync(log.handle, piece));
      onPiece?.(piece);
      progress?.feedComfyProgress(piece);
    });
  }
  child.on('close', closeLog);
  return child;
}

/** By this id the server is found when the program ends. */
export const writePid = (dir: string, { pid }: ChildProcess) =>
  attempt(() => writeFileSync(installLayout(dir).pid, String(pid)));
