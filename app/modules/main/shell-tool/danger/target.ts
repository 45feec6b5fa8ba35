// Which place on the disk a word of a command line stands for.
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import type { Scope, Text } from './scope';

export interface Target {
  /** Absolute, but as it is written where it isn't known. */
  path: string;
  isKnown: boolean;
  /** The line names the place by the folder that it runs in. */
  isRelative: boolean;
  /** A pattern, or a whole folder by another name. */
  isMany: boolean;
}

const NOTHING = /^(?:nul:?|\/dev\/(?:null|std(?:out|err)|tty|fd\/\d+))?$/i;
/** Drives of PowerShell that are no places on a disk: the first ones end with their process. */
const PASSING = /^(?:alias|env|function|variable):/i;
const OTHER_DRIVE = /^(?:[\w.\\]*::|\w{2,}:)/;

/** Answers nothing for what is no place at all, such as the null device. */
export function targetOf({ text, isKnown }: Text, scope: Scope): Target | undefined {
  const target = { path: text, isKnown: false, isRelative: false, isMany: /[*?]/.test(text) };
  // Where cmd's variables mean nothing, the user is asked about what was meant.
  if (!isKnown || /%[^%\\/]+%/.test(text)) return target;
  if (NOTHING.test(text) || PASSING.test(text)) return undefined;

  const isHome = /^~(?![^\\/])/.test(text) && scope.shell !== 'cmd';
  // In a container neither home nor drives are this machine's.
  if (scope.shell === 'sh' ? isHome : OTHER_DRIVE.test(text)) return target;
  const path = isHome ? homedir() + text.slice(1) : text;
  const isRelative = !win32.isAbsolute(path) && !/^[a-z]:/i.test(path);
  if (isRelative && scope.folder === undefined) return target;

  const resolved = resolvePath(scope, path);
  const isMany = target.isMany || (isRelative && scope.folder!.startsWith(resolved));
  return { path: resolved, isKnown: true, isRelative, isMany };
}

/** By the rules of Windows paths on every system; a path keeps the slashes of the folder that it is seen from. */
export function resolvePath({ shell, folder = '' }: Pick<Scope, 'folder' | 'shell'>, path: string): string {
  if (shell === 'sh' && path.startsWith('/')) return posix.normalize(path);
  const resolved = win32.resolve(folder, path);
  return (folder || path).startsWith('/') ? resolved.replaceAll('\\', '/') : resolved;
}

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
