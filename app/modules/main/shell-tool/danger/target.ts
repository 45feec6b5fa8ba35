// Which places on the disk a word of a command line stands for.
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { charge, type Scope, type Target } from './scope';
import type { Value } from './value';

const NOTHING = /^(?:nul:?|\/dev\/(?:null|std(?:out|err)|tty|fd\/\d+)|)$/i;
/** Drives of PowerShell that are no places on a disk: the first ones end with their process. */
export const PASSING = /^(?:alias|env|function|variable):/i;
const OTHER_DRIVE = /^(?:[\w.\\]*::|\w{2,}:)/;

/** Nobody can tell which place is meant. */
export const unsure = (path: string): Target => ({
  written: path,
  path,
  isKnown: false,
  isRelative: false,
  isMany: /[*?]/.test(path),
});

/** One for each place that may be meant; none for what is no place at all, such as the null device. */
export function targetsOf({ texts, isKnown }: Value, scope: Scope): Target[] {
  if (!isKnown) return texts.slice(0, 1).map(unsure);
  return texts.flatMap(text => placesOf(text, scope));
}

/** What it takes to tell where a place lies, in characters of the line. */
const PLACE_COST = 8;

function placesOf(text: string, scope: Scope): Target[] {
  const { shell, folders } = scope;
  charge(PLACE_COST, scope);
  // Where cmd's variables mean nothing, the user is asked about what was meant.
  if (/%[^%\\/]+%/.test(text)) return [unsure(text)];
  if (NOTHING.test(text) || PASSING.test(text)) return [];
  const isHome = /^~(?![^\\/])/.test(text) && shell !== 'cmd';
  // In a container neither home nor drives are this machine's.
  if (shell === 'sh' ? isHome : OTHER_DRIVE.test(text)) return [unsure(text)];

  const path = isHome ? homedir() + text.slice(1) : text;
  const isRelative = !win32.isAbsolute(path) && !/^[a-z]:/i.test(path);
  if (isRelative && !folders) return [unsure(text)];
  return (folders ?? ['']).map(folder => {
    const resolved = resolvePath(shell, folder, path);
    const isMany = /[*?]/.test(text) || (isRelative && folder.startsWith(resolved));
    return { written: text, path: resolved, isKnown: true, isRelative, isMany };
  });
}

/** By the rules of Windows paths on every system; a path keeps the slashes of the folder that it is seen from. */
export function resolvePath(shell: string, folder: string, path: string): string {
  if (shell === 'sh' && path.startsWith('/')) return posix.normalize(path);
  // A drive alone counts as all that is on it.
  const resolved = win32.resolve(folder, path.replace(/^[a-z]:$/i, '$&\\'));
  return (folder || path).startsWith('/') ? resolved.replaceAll('\\', '/') : resolved;
}

/** A whole drive, also by the variable that names the system's drive. */
export const DRIVE = String.raw`(?:[a-z]:|%(?:system|home)drive%|\$\{?env:(?:system|home)drive\}?)[\\/]*`;
const WHOLE_DRIVE = new RegExp(`^${DRIVE}$|^/+$`, 'i');

export const isWholeDrive = ({ path }: Target) => WHOLE_DRIVE.test(path);

const canonical = (path: string) => win32.resolve(path).toLowerCase();

/** Answers the test for the paths of one workspace. Without a workspace everything lies outside. */
export function _isInsideWorkspace(workspaceDir: string): (target: string) => boolean {
  if (!workspaceDir) return () => false;
  const root = canonical(workspaceDir).replace(/[\\/]+$/, '');
  return target => {
    const path = canonical(target);
    return path === root || path.startsWith(`${root}\\`);
  };
}
