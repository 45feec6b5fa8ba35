// Finds and starts the helper programs that see and use the desktop: each a program of its own, else a PowerShell
// script that speaks the same protocol. The started process belongs to the caller.
import { ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { programDir } from '../../../program';
import { startChild } from '../processes/run-child';
import { tpath } from '../processes/tool-path';

export type HelperProcess = ChildProcessWithoutNullStreams;

/** In physical pixels of the virtual desktop. */
export interface Region {
  left?: number;
  top?: number;
  width: number;
  height: number;
}

/** Beside the program folder where it is installed, in it where it is developed. */
const FOLDERS = [join(programDir, '..', 'native_bin'), join(programDir, 'native', 'bin')];

const find = (name: string) => () =>
  FOLDERS.map(folder => join(folder, name)).find(path => existsSync(path)) ?? null;

export const findUiaExe = find('uia.exe');
export const findHookExe = find('hook.exe');
export const findReplayExe = find('replay.exe');
export const findCaptureExe = find('capture.exe');
export const findTypeExe = find('type.exe');

/** Developers can have the scripts instead of the programs. */
export const useNative = () => process.env['VQR_NATIVE_DEBUG'] !== '1';

/** The script's path, as PowerShell can open it. */
export const toolScript = (name: string) => tpath(join(programDir, 'modules', 'main', 'tools', name));

/** For scripts that ask for controls: Windows PowerShell would keep them to the thread that asked first. */
export const MANY_THREADS = '-Mta';

export const scriptArguments = (name: string, ...switches: string[]) => [
  '-NoProfile',
  ...switches,
  '-ExecutionPolicy',
  'Bypass',
  '-File',
  toolScript(name),
];

/** A program that can't be started, even one that the system refuses at once, tells so by its `error` event. */
export function startHelper(
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv = {},
): HelperProcess {
  try {
    const options = { env: { ...process.env, ...env }, stdio: 'pipe' } as const;
    return startChild(command, args, options) as HelperProcess;
  } catch (error) {
    const streams = { stdin: new PassThrough(), stdout: new PassThrough(), stderr: new PassThrough() };
    const child = Object.assign(new ChildProcess(), streams) as HelperProcess;
    child.on('error', () => {});
    process.nextTick(() => {
      child.emit('error', error);
      child.emit('close', null, null);
    });
    return child;
  }
}

const startProgramOrScript = (
  program: string | null,
  script: string[],
  args: string[] = [],
  env: NodeJS.ProcessEnv = {},
) =>
  useNative() && program
    ? startHelper(program, args, env)
    : startHelper('powershell', [...script, ...args], env);

export const spawnUia = (extraEnv?: NodeJS.ProcessEnv) =>
  startProgramOrScript(findUiaExe(), scriptArguments('rpa_uia.ps1', MANY_THREADS), [], extraEnv);

/** The folder is where the recorder puts a file while its menu is open. */
export const spawnHook = (flagDir: string) =>
  startProgramOrScript(findHookExe(), scriptArguments('rpa_hook.ps1'), [], { VQR_RPA_FLAG_DIR: flagDir });

export const spawnReplay = () =>
  startProgramOrScript(
    findReplayExe(),
    scriptArguments('rpa_replay_host.ps1', '-NonInteractive', MANY_THREADS),
  );

export function spawnCapture({ left, top, width, height }: Region): HelperProcess {
  const option = (name: string, value: number | undefined) =>
    value === undefined ? [] : [name, String(Math.round(value))];
  const args = [
    ...option('-width', width > 0 ? width : undefined),
    ...option('-height', height > 0 ? height : undefined),
    ...option('-left', left),
    ...option('-top', top),
  ];
  return startProgramOrScript(findCaptureExe(), scriptArguments('rpa_capture_region.ps1'), args);
}

/**
 * Nothing without the program: its callers have scripts of their own. The text is pasted, or typed on, only while the
 * window, if one is given, is in front.
 */
export function spawnType(text: string, { paste = false, hwnd = '' } = {}): HelperProcess | null {
  const program = findTypeExe();
  if (!useNative() || !program) return null;
  const child = startHelper(program, [paste ? '--paste' : '--humanized', ...(hwnd ? [hwnd] : [])]);
  child.stdin.end(text);
  return child;
}

/**
 * What a helper writes until it ends, and its exit code: none when it couldn't be started or was ended. Never fails.
 */
export const outputOf = (child: HelperProcess, limitMs: number) =>
  new Promise<{ code: number | null; output: string }>(resolve => {
    let output = '';
    const finish = (code: number | null) => {
      clearTimeout(timer);
      resolve({ code, output });
    };
    const timer = setTimeout(() => {
      child.kill('SIGKILL');
      finish(null);
    }, limitMs);
    child.stdout.setEncoding('utf8').on('data', (piece: string) => {
      output += piece;
    });
    child.stderr.resume();
    child.on('error', () => finish(null));
    child.on('close', finish);
  });
