// The application: its folders, its start and its way to end.
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App, CommandLine } from 'electron';
import { exit, quit, relaunch } from './ending';
import { preventable } from './events';
import { takeInstanceLock } from './instance-lock';

/**
 * Offers the one application object: it finds folders, tells when it is ready, and leaves ending,
 * relaunching and the instance lock to other modules. `getPath` prefers what `setPath` stored to
 * the defaults. The default `userData` asks `getPath` for `appData`, so changing `appData` moves
 * it too, unless it was set itself. Switches gather in an exported map until Chromium starts.
 */
type PathName = Parameters<App['getPath']>[0];

const programDir = join(__dirname, '..', '..', 'app');
const changedPaths = new Map<PathName, string>();

const readDescription = () =>
  JSON.parse(readFileSync(join(programDir, 'package.json'), 'utf8')) as { name: string; version: string };

/**
 * Functions, not values: each is worked out when asked for, after `app`, which is declared further
 * down, exists.
 */
const DEFAULT_PATHS: Partial<Record<PathName, () => string>> = {
  home: homedir,
  // With `||` an empty variable counts as unset, too.
  appData: () => process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config'),
  userData: () => join(app.getPath('appData'), readDescription().name),
  temp: tmpdir,
  exe: () => process.execPath,
  desktop: () => join(homedir(), 'Desktop'),
  documents: () => join(homedir(), 'Documents'),
  downloads: () => join(homedir(), 'Downloads'),
  pictures: () => join(homedir(), 'Pictures'),
  music: () => join(homedir(), 'Music'),
  videos: () => join(homedir(), 'Videos'),
};

/** Switches for Chromium, handed to it when it starts. */
export const chromiumSwitches = new Map<string, string>();

const commandLine: Pick<CommandLine, 'appendSwitch'> = {
  // A switch without a value is kept with an empty text; setting a name again replaces its value.
  appendSwitch: (name, value = '') => void chromiumSwitches.set(name, value),
};

class Application extends EventEmitter {
  isPackaged = false;
  readonly commandLine = commandLine;
  /**
   * `setImmediate` lets the code that loads this module finish and add its listeners first.
   * Although `resolve` comes before `emit`, the `ready` listeners run first, since what awaits the
   * promise has to wait until this callback is done.
   */
  #ready = new Promise<void>(resolve => {
    setImmediate(() => {
      resolve();
      this.emit('ready', preventable());
    });
  });

  whenReady = () => this.#ready;
  getAppPath = () => programDir;
  /**
   * The lock goes by the `userData` folder as it is now, so a changed path must be set before this
   * call.
   */
  requestSingleInstanceLock = () => takeInstanceLock(this.getPath('userData'), this);
  quit = () => void quit(this);
  exit = (code?: number) => void exit(code);
  relaunch = relaunch;
  /** There are no shortcuts that it could belong to. */
  setAppUserModelId = (_id: string) => {};
  getVersion = () => readDescription().version;

  getPath(name: PathName): string {
    const path = changedPaths.get(name) ?? DEFAULT_PATHS[name]?.();
    if (path === undefined) throw new Error(`Failed to get '${name}' path`);
    return path;
  }

  setPath(name: PathName, path: string): void {
    // The folder must exist already; otherwise this throws and the earlier path stays.
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path} does not exist`);
    changedPaths.set(name, path);
  }
}

export const app = new Application();
// Only the compiler looks at this: what is here must fit Electron's own types. `commandLine` is
// left out because it has just one of its methods.
app satisfies Partial<Omit<App, keyof EventEmitter | 'commandLine'>>;
