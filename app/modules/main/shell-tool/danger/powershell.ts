// What PowerShell's own commands do.

import { type Call, wordsOf } from './call';
import { note, noteDeletion, noteFolders, noteWriting } from './changes';
import { type Bound, bind, cmdletOf } from './cmdlets';
import { followMethod } from './dotnet';
import { nameIn, pathOf } from './evaluate';
import { followForEach, followInner, followStart, splat } from './follow-inner';
import { goTo } from './go-to';
import { joinedLine, lineOfInput } from './programs';
import { charge, defaultsIn, type Scope, setVariable } from './scope';
import { PASSING, targetsOf, unsure } from './target';
import {
  eachOf,
  known,
  NOTHING,
  NUMBER,
  ONE_NAME,
  SOME_NAME,
  textOf,
  UNKNOWN,
  unknown,
  type Value,
} from './value';

/** Also take what a pipe brings them. */
const TAKES_PIPED = /^(?:remove-item|move-item|rename-item|clear-content)$/;

/**
 * Binds the words to parameters, notes what is deleted or written, then does the cmdlet's own
 * work, follows its blocks and sets the variables that take the output. Noting comes first, so
 * places are judged by the folder and variables from before the command's own work. The name must
 * be one that cmdletOf knows, as the result is used unchecked.
 */
export function followCmdlet(call: Call, scope: Scope): Value {
  const cmdlet = cmdletOf(call.name)!;
  const defaults = defaultsIn(scope);
  // Binding goes through the defaults anew for each command, so their names count against the
  // budget each time.
  for (const name of defaults?.keys() ?? []) charge(name.length, scope);
  const bound = bind(cmdlet, call.given, defaults);
  const { values, roles } = bound;
  // A program that is only started is no place that the line names.
  const program = cmdlet.name === 'start-process' ? textOf(programIn(values) ?? NOTHING) : '';
  // Any text ends with an empty one, so without the first test all words would be dropped when no
  // program is named.
  const words = call.words.filter(({ text }) => !program || !text.endsWith(program));
  note({ name: call.name, words }, scope);
  if (!/-location$/.test(cmdlet.name)) noteFolders(call, scope);
  // A block given as a place is followed with what is piped, and its output is the place.
  const placeOf = (value: Value) => (value.block ? followForEach(value, scope, call.piped) : value);
  // A missing or empty value counts as not given. Otherwise the two steps below note no deletion
  // or writing, while own work and blocks are still followed.
  const isTried = (values.get('whatif')?.texts[0] ?? '') !== '';
  const first = cmdlet.positions[0];
  // What is piped fills the first position only if that was left open: `'a' | Remove-Item` deletes
  // a. This changes the roles in place and so has to stand before they are read below.
  if (TAKES_PIPED.test(cmdlet.name) && call.piped && first?.role && !values.has(first.name)) {
    roles[first.role].push(call.piped);
  }
  if (!isTried && roles.deletes.length > 0) noteDeletion(roles.deletes, call.name, scope);
  if (!isTried && roles.writes.length > 0) {
    const content = values.get('value') ?? (call.source && call.piped);
    noteWriting(roles.writes.map(placeOf), scope, content?.texts.join('\n'));
  }
  // Own work decides the output. All blocks are still followed for their effects, but the first
  // one's output counts only where own work answered undefined.
  let output = OWN_WORK[cmdlet.name]?.({ ...bound, call, scope });
  for (const block of roles.runs) {
    const handed = followForEach(block, scope, call.piped, splat(values.get('argumentlist') ?? NOTHING));
    output ??= handed;
  }
  for (const { texts } of roles.variable) setVariable(scope, texts[0] ?? '', output ?? UNKNOWN);
  return output ?? UNKNOWN;
}

/**
 * Undefined leaves the output to the blocks, and then to UNKNOWN; NOTHING settles that no output
 * is handed over.
 */
type OwnWork = (given: Bound & { call: Call; scope: Scope }) => Value | undefined;

const HERE = known('.');

const pathIn = (values: Bound['values']) => values.get('path') ?? values.get('literalpath');

const programIn = (values: Bound['values']) => values.get('filepath') ?? values.get('path');

/** `Set-Item alias:x Remove-Item` does what `$alias:x = 'Remove-Item'` does. */
function setByDrive(place: Value | undefined, value: Value | undefined, scope: Scope): void {
  for (const text of place?.texts ?? []) {
    // Texts that don't match are left alone. `alias:\x` and `alias:x` set the same name.
    if (PASSING.test(text)) setVariable(scope, text.replace(/:\\/, ':'), value ?? UNKNOWN);
  }
}

const setsByDrive: OwnWork = ({ values, call, scope }) => {
  setByDrive(pathIn(values), values.get('value') ?? call.piped, scope);
  return undefined;
};

/**
 * Hands on each piped thing, so the output of a block that merely tests or sorts them is not used.
 */
const passes: OwnWork = ({ call }) => call.piped && eachOf(call.piped);
const goesTo: OwnWork = ({ values, scope }) => {
  const to = pathIn(values);
  if (to) goTo(to, scope);
  return NOTHING;
};

/** Where the things lie that a command finds. */
function placesOf(path: Value, scope: Scope): Value {
  const targets = targetsOf(path, scope);
  // One unknown target makes the whole answer unknown, rather than leaving a list that looks
  // complete.
  return targets.every(({ isKnown }) => isKnown) ? known(...targets.map(target => target.path)) : unknown('');
}

/** What commands of PowerShell do beyond changing the places that they name, and what they hand over. */
const OWN_WORK: Record<string, OwnWork | undefined> = {
  'set-location': goesTo,
  'push-location'(given) {
    // Has to come before goesTo, which replaces the folders.
    given.scope.left.push(given.scope.folders);
    return goesTo(given);
  },
  'pop-location'({ scope }) {
    // With nothing left to go back to, pop answers undefined, which stands for unknown folders.
    scope.folders = scope.left.pop();
    return NOTHING;
  },
  'new-item'({ values, scope }) {
    const name = values.get('name');
    // A name alone lies in the current folder; with neither name nor path the place is unknown.
    const path = values.get('path') ?? (name ? HERE : UNKNOWN);
    const place = name ? pathOf([path, name], textOf(name)) : path;
    setByDrive(place, values.get('value'), scope);
    noteWriting([place], scope, values.get('value')?.texts.join('\n'));
    return placesOf(place, scope);
  },
  'set-item': setsByDrive,
  'set-content': setsByDrive,
  'new-temporaryfile': () => NOTHING,
  'start-process'({ values, scope }) {
    const program = programIn(values);
    if (!program) return undefined;
    const args = values.get('argumentlist') ?? values.get('args');
    return followStart(program, args, values.get('workingdirectory'), scope);
  },
  'invoke-expression'({ values, call, scope }) {
    const command = values.get('command');
    // No shell is given, so the line runs in this one. Without a command the text comes from the
    // pipe: `write-output 'rm x' | iex` runs `rm x`. lineOfInput throws when the source is not
    // plain text.
    return followInner({ line: command ? joinedLine(wordsOf(command)) : lineOfInput(call) }, scope);
  },
  'set-variable'({ values, call, scope }) {
    setVariable(scope, textOf(values.get('name') ?? NOTHING), values.get('value') ?? call.piped ?? UNKNOWN);
    return NOTHING;
  },
  'set-alias'({ values, scope }) {
    const name = textOf(values.get('name') ?? NOTHING);
    // Aliases share the table of functions, with names in lower case as there, so a later
    // definition replaces an earlier one of either kind.
    scope.functions[name.toLowerCase()] = { alias: textOf(values.get('value') ?? NOTHING), scope };
    return NOTHING;
  },
  'join-path': ({ values }) => {
    // The order is that of the path; missing pieces drop out.
    const pieces = ['path', 'childpath', 'additionalchildpath'].flatMap(name => values.get(name) ?? []);
    return pathOf(pieces, '');
  },
  'split-path': ({ values }) =>
    values.has('leaf') || values.has('leafbase')
      ? nameIn(values.get('path') ?? UNKNOWN, values.has('leaf') ? 'base' : 'name')
      : pathOf([values.get('path') ?? UNKNOWN, known('..')], ''),
  'get-childitem': ({ values, scope }) => {
    const path = pathIn(values) ?? HERE;
    if (values.has('name')) return SOME_NAME;
    return placesOf({ ...path, texts: path.texts.map(text => `${text}/*`) }, scope);
  },
  'get-item': ({ values, scope, call }) => {
    const path = pathIn(values) ?? call.piped;
    return path && placesOf(path, scope);
  },
  'get-location': ({ scope: { folders } }) => folders && known(...folders),
  'get-date': () => ONE_NAME,
  'get-random': () => NUMBER,
  'get-command': ({ values }) => values.get('name'),
  'write-output': ({ values, call }) => values.get('inputobject') ?? call.piped,
  'foreach-object'({ values, call, scope }) {
    // The name of a method, called on each.
    const process = values.get('process');
    // `$x | ForEach-Object Delete` is followed as `.Delete` on what is piped. Undefined lets the
    // output of a block count instead.
    return process?.isKnown && call.piped
      ? followMethod(`.${process.texts[0]}`, [], scope, call.piped)
      : undefined;
  },
  'new-object'({ values, scope }) {
    const given = values.get('argumentlist');
    const type = textOf(values.get('typename') ?? NOTHING);
    // A list gives one argument for each item, a single value gives one, and a missing value none.
    return followMethod(`${type}::new`, given?.items ?? (given ? [given] : []), scope);
  },
  'group-object': passes,
  'get-filehash': given => OWN_WORK['get-item']?.(given),
  'where-object': passes,
  'select-object': passes,
  'sort-object': passes,
  'tee-object': passes,
  'format-volume'({ call, scope: { line } }) {
    const path = [call.name, ...call.words.map(({ text }) => text)].join(' ');
    line.actions.writes = true;
    // The whole command stands in for the place, marked as unsure, and is added here directly
    // instead of through noteDeletion.
    line.actions.deleted.push({ ...unsure(path), isMany: true, by: call.name });
    return NOTHING;
  },
};
