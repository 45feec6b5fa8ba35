// Whether what was started appears: a program by its process, a document or folder by a new window with its name.
import { win32 } from 'node:path';
import { sleep } from '../../../common/sleep';
import { isAddress } from './start-line';
import type { RunningProcess } from './system-calls';
import { listProcesses } from './window-actions';
import { listWindows, type ModelWindow, toModelWindow, type WindowRecord } from './window-target';

export interface Launched {
  /** The name of its process; empty unless it was seen. */
  process: string;
  window: ModelWindow | null;
  /** False when it ran before the start already and nothing has come of that since. */
  isNew: boolean;
}

const LOOKS = 3;
const LOOK_PAUSE_MS = 1200;
const LOOK_MS = 4000;
const PROBE_LENGTH = 6;

const PROGRAM = /\.(exe|com|bat|cmd|lnk)$/i;

const isDocument = (app: string) => !isAddress(app) && !PROGRAM.test(app) && /[\\/]|\.\w+$/.test(app);

const NOTHING: Launched = { process: '', window: null, isNew: false };

/** Asked before the start; the answer then waits until a window of it is seen, or for nearly four seconds. */
export function lookOutFor(app: string): () => Promise<Launched> {
  const find = isDocument(app) ? documentFinder(app) : programFinder(app);
  return async () => {
    let found = NOTHING;
    for (let look = 1; look <= LOOKS && !(found.isNew && found.window); look++) {
      await sleep(LOOK_PAUSE_MS);
      found = find();
    }
    return found;
  };
}

/** Many programs show a document in a window that they have already, under another title. */
function documentFinder(path: string) {
  const name = win32.parse(path).name.toLowerCase();
  const named = () => listWindows().filter(({ title }) => title.toLowerCase().includes(name));
  const before = named().map(({ hwnd }) => hwnd);
  return (): Launched => {
    const window = named().find(({ hwnd }) => !before.includes(hwnd));
    return window ? { ...described(window), isNew: true } : NOTHING;
  };
}

/** Some programs run once only: another start of theirs opens a window, or brings up the one that is there. */
function programFinder(app: string) {
  const look = () => ({ processes: processesOf(app), windows: listWindows() });
  const before = look();
  const isNewProcess = ({ pid }: RunningProcess) => !before.processes.some(old => old.pid === pid);
  const isNewWindow = ({ hwnd, isForeground }: WindowRecord) => {
    const old = before.windows.find(other => other.hwnd === hwnd);
    return !old || (isForeground && !old.isForeground);
  };
  return (): Launched => {
    const { processes, windows } = look();
    const isOwn = ({ pid }: WindowRecord) => processes.some(process => process.pid === pid);
    const isNamed = ({ title }: WindowRecord) => title.toLowerCase().includes(app.toLowerCase());
    const window = windows.find(other => isNewWindow(other) && (isOwn(other) || isNamed(other)));
    const started = processes.filter(isNewProcess);
    if (window || started.length > 0) return { ...described(window, started), isNew: true };
    return { ...described(windows.find(isOwn), processes), isNew: false };
  };
}

const described = (window: WindowRecord | undefined, [process]: RunningProcess[] = []) => ({
  process: (window ? listProcesses([window.pid], LOOK_MS)[0] : process)?.name ?? '',
  window: toModelWindow(window),
});

/**
 * Goes by how the name begins: programs of several parts give their processes longer ones. The short name of a program
 * file must be the whole one, for some process or other has its letters.
 */
function processesOf(app: string): RunningProcess[] {
  const name = isAddress(app) ? app : win32.basename(app).replace(PROGRAM, '');
  const probe = name
    .slice(0, PROBE_LENGTH)
    .replace(/[^\w.-]/g, '')
    .toLowerCase();
  const isWhole = /[\\/]/.test(app) && name.length < PROBE_LENGTH;
  const isMeant = (other: string) => (isWhole ? other === probe : other.includes(probe));
  return probe ? listProcesses([], LOOK_MS).filter(other => isMeant(other.name.toLowerCase())) : [];
}
