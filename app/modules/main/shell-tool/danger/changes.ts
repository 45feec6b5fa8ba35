// Notes what a line changes.
import { win32 } from 'node:path';
import { ifReadable } from '../if-readable';
import { type Call, wordsOf } from './call';
import { readCode } from './read-code';
import { type Actions, noActions, type Scope, shellScope } from './scope';
import type { Shell } from './syntax-tree';
import { isWholeDrive, targetsOf } from './target';
import { known, type Value } from './value';

/** Without `..` in it. */
const folded = (text: string) => (/^[a-z]:\\/i.test(text) ? win32.normalize(text) : text);

export function note({ name, words }: Pick<Call, 'name' | 'words'>, { line: { actions } }: Scope): void {
  // It only asks whether something is there.
  if (name === 'test-path') return;
  const texts = words.map(({ text }) => folded(text));
  actions.named.push(...texts);
  if (name) actions.calls.push({ name, words: texts });
}

/** Whatever a command is given may be a folder that it makes. */
export function noteFolders({ words }: Call, { line: { made } }: Scope): void {
  for (const { text } of words) made.add(lastName(text));
}

/** `https://example.com/a/repo.git` -> `repo` */
export const lastName = (text: string) =>
  text
    .toLowerCase()
    .replace(/[\\/]+$/, '')
    .replace(/^.*[\\/]/s, '')
    .replace(/\.(?:git|zip|7z|tar|tgz|tar\.gz)$/, '');

export function noteWriting(values: readonly Value[], scope: Scope, content?: string): void {
  const targets = values.flatMap(value => targetsOf(value, scope));
  if (targets.length === 0) return;
  const { actions } = scope.line;
  actions.writes = true;
  actions.written.push(...targets);
  if (!content) return;
  for (const ending of new Set(values.map(endingOf))) judgeScript(ending, content, scope);
}

export function noteDeletion(values: readonly Value[], by: string, scope: Scope): void {
  const { actions } = scope.line;
  actions.writes = true;
  for (const target of values.flatMap(value => targetsOf(value, scope)))
    actions.deleted.push({ ...target, by });
}

export function addRedirections(to: readonly Value[], call: Call, scope: Scope): void {
  note({ name: '', words: to.flatMap(wordsOf) }, scope);
  noteWriting(to, scope, call.words.map(({ text }) => text).join(' '));
}

const SCRIPTS = new Map<string, Shell>([
  ['bat', 'cmd'],
  ['cmd', 'cmd'],
  ['ps1', 'powershell'],
  ['sh', 'sh'],
]);

const endingOf = ({ texts: [file = ''] }: Value) => /\.(\w+)$/.exec(file)?.[1]?.toLowerCase() ?? '';

/** A script counts for what it does in known places: whatever it is given later stays open. */
function judgeScript(ending: string, content: string, scope: Scope): void {
  if (/^(?:py|[cm]?js)$/.test(ending)) judgeCode(content, scope);
  const shell = SCRIPTS.get(ending);
  if (!shell) return;
  const actions = judgeApart(content, shell, scope);
  const isSure = ({ isKnown, isRelative }: { isKnown: boolean; isRelative: boolean }) =>
    isKnown && !isRelative;
  scope.line.actions.calls.push(...actions.calls);
  scope.line.actions.deleted.push(...actions.deleted.filter(isSure));
  scope.line.actions.written.push(...actions.written.filter(isSure));
}

/** What a text would do, read as a line; nothing where it can't be read. */
function judgeApart(text: string, shell: Shell, scope: Scope): Actions {
  const actions = noActions();
  ifReadable(() =>
    scope.line.followLine(text, { ...shellScope(scope, shell), line: { ...scope.line, actions } }),
  );
  return actions;
}

/** Beside what it changes by name, only what is refused everywhere counts of the commands that it may run. */
export function judgeCode(code: string, scope: Scope): void {
  const { deleted, written, texts } = readCode(code);
  if (deleted.length > 0) noteDeletion([known(...deleted)], 'delete', scope);
  noteWriting([known(...written)], scope);
  for (const text of texts) {
    const actions = judgeApart(text, 'cmd', scope);
    // Without a switch it is more likely a sentence.
    const calls = actions.calls.filter(({ words }) => words.some(word => /^[-/]/.test(word)));
    scope.line.actions.calls.push(...calls);
    scope.line.actions.deleted.push(...actions.deleted.filter(isWholeDrive));
  }
}
