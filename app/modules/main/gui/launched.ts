// Whether what was started appears: a program by its process, a document or folder by a new window with its name.
import { win32 } from 'node:path';
import { sleep } from '../../../common/sleep';
import { isAddress } from './start-line';
import { listProcesses } from './window-actions';
import { listWindows, type ModelWindow, resolveTargetWindow, toModelWindow } from './window-target';

export interface Launched {
  /** The name of its process; empty unless it was seen. */
  process: string;
  window: ModelWindow | null;
}

const LOOKS = 3;
const LOOK_PAUSE_MS = 1200;
const LOOK_MS = 4000;
const PROBE_LENGTH = 6;

const PROGRAM = /\.(exe|com|bat|cmd|lnk)$/i;

const isDocument = (app: string) => !isAddress(app) && !PROGRAM.test(app) && /[\\/]|\.\w+$/.test(app);

/** Asked before the start; the answer then waits until something of it is seen, or for nearly four seconds. */
export function lookOutFor(app: string): () => Promise<Launched> {
  const find = isDocument(app) ? documentFinder(app) : () => findProgram(app);
  return async () => {
    for (let look = 1; look <= LOOKS; look++) {
      await sleep(LOOK_PAUSE_MS);
      const found = find();
      if (found) return found;
    }
    return { process: '', window: isDocument(app) ? null : windowTitled(app) };
  };
}

const windowTitled = (windowTitle: string) => toModelWindow(resolveTargetWindow({ windowTitle }).window);

/** Many programs show a document in a window that they have already, under another title. */
function documentFinder(path: string) {
  const name = win32.parse(path).name.toLowerCase();
  const named = () => listWindows().filter(({ title }) => title.toLowerCase().includes(name));
  const before = named().map(({ hwnd }) => hwnd);
  return (): Launched | undefined => {
    const window = named().find(({ hwnd }) => !before.includes(hwnd));
    return (
      window && {
        process: listProcesses([window.pid], LOOK_MS)[0]?.name ?? '',
        window: toModelWindow(window),
      }
    );
  };
}

/**
 * Goes by how the name begins: programs of several parts give their processes longer ones. The short name of a program
 * file must be the whole one, for some process or other has its letters.
 */
function findProgram(app: string): Launched | undefined {
  const name = isAddress(app) ? app : win32.basename(app).replace(PROGRAM, '');
  const probe = name
    .slice(0, PROBE_LENGTH)
    .replace(/[^\w.-]/g, '')
    .toLowerCase();
  const isWhole = /[\\/]/.test(app) && name.length < PROBE_LENGTH;
  const isMeant = (other: string) => (isWhole ? other === probe : other.includes(probe));
  const found = probe && listProcesses([], LOOK_MS).find(other => isMeant(other.name.toLowerCase()));
  return found ? { process: found.name, window: windowTitled(found.name) } : undefined;
}
