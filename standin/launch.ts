// Starts the program the way a developer's machine needs it: with stand-ins for whatever the platform lacks.
import { type ChildProcess, spawn } from 'node:child_process';
import { delimiter, join } from 'node:path';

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
}

const dist = join(__dirname, '..');
const isWindows = process.platform === 'win32';

export function launch({ electron, env = process.env }: LaunchOptions = {}): Launched {
  const register = ['--require', join(dist, 'standin', 'register.js'), join(dist, 'app', 'main.js')];
  const PATH = isWindows ? env['PATH'] : join(dist, 'standin', 'bin') + delimiter + env['PATH'];
  const program = spawn(electron ?? process.execPath, electron ? [join(dist, '..')] : register, {
    env: { ...env, PATH },
    // A copy that the program starts in its own place shares the pipes, so their end is the end of both.
    stdio: ['ignore', 'pipe', 'pipe'],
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
