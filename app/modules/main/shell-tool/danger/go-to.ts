// Where a line goes.
import { win32 } from 'node:path';
import { lastName } from './changes';
import { anyOf, charge, type Scope } from './scope';
import { targetsOf } from './target';
import type { Value } from './value';

export const driveOf = (path: string) => win32.parse(path).root.toLowerCase();

/** Goes to a folder. PowerShell and cmd stay where they are when there is none. */
export function goTo(value: Value, scope: Scope): void {
  const { folders, line } = scope;
  const { texts } = value;
  // Each drive remembers its folder.
  const staysOn = (drive: string) => folders?.every(folder => driveOf(folder) === drive);
  if (texts.every(text => /^[a-z]:$/i.test(text) && staysOn(`${text.toLowerCase()}\\`))) return;
  const targets = targetsOf(value, scope);
  const isBack = texts.some(text => /^[-+]$/.test(text));
  if (isBack || targets.length === 0 || targets.some(({ isKnown }) => !isKnown)) {
    scope.folders = undefined;
    scope.foldersAfterSuccess = undefined;
    return;
  }
  const isMade = texts.some(text => text.split(/[\\/]/).some(name => line.made.has(lastName(name))));
  const ends = targets.map(({ path }) => {
    // Each may lie in the one before.
    charge(path.length, scope);
    const isThere = isMade || /[*?]/.test(path) || line.isFolder(path);
    if (isThere) return [path];
    return isThere === undefined ? [path, ...(folders ?? [])] : folders;
  });
  scope.folders = anyOf(ends);
  scope.foldersAfterSuccess = targets.map(({ path }) => path);
}
