// Commands of cmd and of the POSIX shells that need no program.

import type { Word } from './call';
import { driveOf, goTo } from './go-to';
import { type Scope, setVariable } from './scope';
import { known, NOTHING, ONE_NAME, UNKNOWN, unknown, type Value } from './value';

/** `NAME=value` in front of a program, or alone. */
export function withoutAssignments(words: readonly Word[], scope: Scope): Word[] {
  const at = words.findIndex(word => !assigns(word, scope));
  return at < 0 ? [] : words.slice(at);
}

function assigns({ text, isKnown }: Word, scope: Scope): boolean {
  const [, variable, value = ''] = /^(\w+)=(.*)$/s.exec(text) ?? [];
  if (variable) setVariable(scope, variable, isKnown ? known(value) : unknown(`$${variable}`));
  return variable !== undefined;
}

type BuiltIn = (words: Word[], scope: Scope) => Value | undefined;

const goes: BuiltIn = (words, scope) => {
  const places = words.filter(({ text }) => !(scope.shell === 'cmd' && text.startsWith('/')));
  // cmd takes blanks without quotes, and only tells the folder when it is given none.
  const text = places.map(place => place.text).join(' ');
  if (!text) return scope.shell === 'cmd' ? UNKNOWN : undefined;
  const before = scope.folders;
  goTo({ texts: [text], isKnown: places.every(({ isKnown }) => isKnown) }, scope);
  const changesDrive = scope.shell !== 'cmd' || words.some(word => /^\/d$/i.test(word.text));
  if (!changesDrive && before && driveOf(before[0] ?? '') !== driveOf(scope.folders?.[0] ?? '')) {
    scope.folders = before;
    scope.foldersAfterSuccess = before;
  }
  return NOTHING;
};

const setsVariables: BuiltIn = (words, scope) => {
  for (const word of words)
    if (!assigns(word, scope)) setVariable(scope, word.text, unknown(`$${word.text}`));
  return NOTHING;
};

/** Commands of cmd and of the POSIX shells that change the scope, or whose output is plain to see. */
const BUILT_IN: Record<string, BuiltIn> = {
  cd: goes,
  chdir: goes,
  pushd(words, scope) {
    scope.left.push(scope.folders);
    return goes([...words, { text: '/d', isKnown: true }], scope);
  },
  popd(_, scope) {
    scope.folders = scope.left.pop();
    return NOTHING;
  },
  pwd: (_, { folders }) => (folders ? known(...folders) : UNKNOWN),
  date: () => ONE_NAME,
  for: setsVariables,
  read: setsVariables,
  unset: setsVariables,
  export: setsVariables,
  local: setsVariables,
  readonly: setsVariables,
};

/** Answers what the command hands over; nothing where it is a program. */
export const followBuiltIn = (name: string, words: Word[], scope: Scope) =>
  Object.hasOwn(BUILT_IN, name) ? BUILT_IN[name]!(words, scope) : undefined;
