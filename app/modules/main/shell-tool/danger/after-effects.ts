// What a command changes for those behind it: the folder and the variables.
import { win32 } from 'node:path';
import { callOf, outputOf, single } from './call';
import type { Command, Word } from './command-line';
import { operandsOf } from './file-command';
import { type Call, ifShort, type Scope, setVariable } from './scope';
import { targetOf } from './target';

const GOES = /^(?:cd|chdir|sl|set-location|pushd|push-location)$/;
const RETURNS = /^(?:popd|pop-location)$/;

export function followFolder(call: Call, scope: Scope): void {
  const { name } = call;
  // With nothing on the stack, `pop` gives undefined, which stands for an unknown folder.
  if (RETURNS.test(name)) scope.folder = scope.left.pop();
  // Each drive has a folder of its own.
  else if (/^[a-z]:$/.test(name)) scope.folder = undefined;
  else if (GOES.test(name)) {
    // Saved before the next line replaces it, or `popd` would lead back to the new folder.
    if (name.startsWith('push')) scope.left.push(scope.folder);
    scope.folder = folderAfter(call, scope);
  }
}

function folderAfter(call: Call, scope: Scope): string | undefined {
  const { shell, folder } = scope;
  const places = operandsOf(call, shell);
  // cmd takes blanks without quotes, and only tells the folder when it is given none.
  if (shell === 'cmd' && places.length === 0) return folder;
  if (places.length === 0 || (places.length > 1 && shell !== 'cmd')) return undefined;
  // In cmd, `cd My Files` comes as two words and means one folder, `My Files`. One unknown word
  // makes the whole path unknown.
  const text = places.map(place => place.text).join(' ');
  const target = targetOf({ ...places[0], text, isKnown: places.every(place => place.isKnown) }, scope);
  if (!target?.isKnown || /[*?]/.test(text)) return undefined;

  // Without `/d`, cmd stays on its drive: from `C:\a`, `cd D:\b` leaves the folder at `C:\a`.
  // `pushd` changes the drive by itself.
  const staysOnDrive =
    shell === 'cmd' && call.name !== 'pushd' && !call.args.some(({ text }) => /^\/d$/i.test(text));
  return staysOnDrive && folder && driveOf(folder) !== driveOf(target.path) ? folder : ifShort(target.path);
}

const driveOf = (path: string) => win32.parse(path).root.toLowerCase();

/** Commands whose arguments name variables that change. */
const SETS = /^(?:for|read|unset|set-variable|sv|new-variable|nv)$/;

/** Answers whether the command does nothing else. */
export function followVariables({ sets, words }: Command, call: Call, scope: Scope): boolean {
  if (sets) {
    // With `isAdded` the old value isn't joined to the new one; the variable becomes unknown
    // instead.
    setVariable(scope, sets.variable, sets.isAdded ? undefined : single(outputOf(call, scope)));
    // True makes the caller skip the command, so a call with a name or with further words has to
    // answer false: what it deletes or writes must still be noted.
    return !call.name && words.length === 1;
  }
  if (SETS.test(call.name)) for (const { text } of call.args) setVariable(scope, text);
  if (call.name || words.length === 0) return false;
  if (scope.shell === 'sh') return assignEach(call, scope);

  // `foreach ($file in …)` and `$a, $b = …`
  const [first, second] = words;
  if (call.args[1]?.text === 'in') setVariable(scope, nameIn(first), single(eachOf(words.slice(2), scope)));
  else if (second && call.args.some(({ text }) => text.startsWith('='))) {
    // Words behind the `=` are cleared as well: `$a, $b = $c` leaves `$c` unknown too.
    for (const word of words) setVariable(scope, nameIn(word));
  }
  return false;
}

/**
 * The name of the variable that a word begins with, or an empty one where it begins with anything
 * else.
 */
const nameIn = ({ parts: [first] }: Word) => (typeof first === 'object' && first.variable) || '';

const eachOf = (words: Word[], scope: Scope) =>
  outputOf(callOf({ words, writes: [], reads: [] }, scope), scope);

function assignEach({ args }: Call, scope: Scope): true {
  for (const { text, isKnown } of args) {
    // Split at the first `=`, so `A=b=c` sets `A` to `b=c`, and a value may run over several
    // lines.
    const [, variable, value] = /^(\w+)=(.*)$/s.exec(text) ?? [];
    if (variable) setVariable(scope, variable, isKnown ? value : undefined);
  }
  return true;
}
