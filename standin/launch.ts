// Starts the program the way a developer's machine needs it: with stand-ins for whatever the platform lacks.
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, parse } from 'node:path';
import { LIFELINE } from './electron/lifeline';

export interface Launched {
  process: ChildProcess;
  /** Settles with the exit code when the program and any copy that it started in its own place have ended. */
  ended: Promise<number | null>;
  signal(name: NodeJS.Signals): void;
}

interface LaunchOptions {
  /** Electron's program, where it can be had. */
  electron?: string;
  env?: NodeJS.ProcessEnv;
  /** Lets the program install the runtimes for Windows. */
  installs?: boolean;
}

const dist = join(__dirname, '..');
const isWindows = process.platform === 'win32';

const RUNTIMES = ['python', 'node', 'ffmpeg', 'git', '7z', 'vcredist'];
const PACKAGES = ['npm', 'rapidocr', 'officedoc', 'video_pip', 'hyperframes'];

/** The stand-ins take the place of what the program would fetch for Windows: it finds all of that installed. */
export function markInstalled(env: NodeJS.ProcessEnv): void {
  const own = join(env['APPDATA'] || join(env['HOME'] || homedir(), 'AppData', 'Roaming'), 'VQR');
  const shared = join(parse(process.cwd()).root, 'VQR');
  for (const root of existsSync(shared) ? [own, shared] : [own]) {
    mkdirSync(join(root, 'deps'), { recursive: true });
    for (const id of [...RUNTIMES, ...PACKAGES]) writeFileSync(join(root, 'deps', `${id}.done`), '');
  }
}

export function launch({ electron, env = process.env, installs = isWindows }: LaunchOptions = {}): Launched {
  if (!installs) markInstalled(env);
  const register = ['--require', join(dist, 'standin', 'register.js'), join(dist, 'app', 'main.js')];
  const commands = join(dist, 'standin', 'bin');
  // Who has put them there already has something else in front.
  const isReady = isWindows || env['PATH']?.split(delimiter).includes(commands);
  const PATH = isReady ? env['PATH'] : commands + delimiter + env['PATH'];
  const program = spawn(electron ?? process.execPath, electron ? [join(dist, '..')] : register, {
    env: {
      ...env,
      PATH,
      // With it, Electron's program is a plain Node.js.
      ELECTRON_RUN_AS_NODE: undefined,
      ...(!isWindows && { ComSpec: join(commands, 'cmd') }),
      ...(!electron && { [LIFELINE]: '3' }),
    },
    // A copy that the program starts in its own place shares the pipes, so their end is the end of both.
    stdio: ['ignore', 'pipe', 'pipe', electron ? 'ignore' : 'pipe'],
    // A group of its own, by which a signal finds the copy.
    detached: !isWindows,
  });

  function signal(name: NodeJS.Signals): void {
    if (program.kill(name) || isWindows || !program.pid) return;
    try {
      process.kill(-program.pid, name);
    } catch {
      // There is no copy.
    }
  }

  const ended = new Promise<number | null>((resolve, reject) => {
    program.once('error', reject);
    program.once('close', resolve);
  });
  return { process: program, ended, signal };
}
