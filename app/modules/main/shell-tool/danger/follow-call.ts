// What one command does: to places on the disk, to its own scope, and through the commands that it runs.

import { followBuiltIn, withoutAssignments } from './built-in';
import { type Call, type Given, nameOf, valueOfWord, wordsOf, wordsOfGiven } from './call';
import { note, noteDeletion, noteFolders, noteWriting } from './changes';
import { cmdletOf } from './cmdlets';
import { evaluate } from './evaluate';
import { followBlock, followForEach, followInner, splat } from './follow-inner';
import { followCmdlet } from './powershell';
import { answersNames, changesOf, innerOf } from './programs';
import type { Scope } from './scope';
import { type Command, UnreadableLine } from './syntax-tree';
import { known, NOTHING, SOME_NAME, UNKNOWN, union, type Value } from './value';

/** Full names of files don't come to more in one line. */
const MOST_ARGUMENTS = 4000;

export function callOf({ program, isDotted, args, input }: Command, scope: Scope): Call {
  if (args.length > MOST_ARGUMENTS) throw new UnreadableLine();
  const given = args.flatMap(({ parameter, value }): Given[] => {
    const own = value && evaluate(value, scope);
    return own && value.kind === 'variable' && value.isSplatted ? splat(own) : [{ parameter, value: own }];
  });
  const call: Call = { name: '', isDotted, words: given.flatMap(wordsOfGiven), given, input };
  if (!program) return call;
  const value = evaluate(program, scope);
  if (value.block) return { ...call, name: '&', block: value.block };
  return namedCall({ ...call, words: [...wordsOf(value).slice(0, 1), ...call.words] }, scope);
}

/** What is attached to a name: cmd reads `rd/s` as `rd /s`, and both shells of Windows know `cd..`. */
const ATTACHED = {
  powershell: /^(cd)(\.\.|\\)$/i,
  cmd: /^([^/]*[^/:.])(\/.*)$|^(cd|chdir|md|rd)([\\.].*)$/is,
};

/** Takes the program from the first of the words. */
function namedCall(call: Call, scope: Scope): Call {
  const { shell } = scope;
  const [first, ...words] = shell === 'sh' ? withoutAssignments(call.words, scope) : call.words;
  if (!first) return { ...call, name: '&', words };
  const { text, isKnown, isOpaque, isQuoted } = first;
  // A program may come from a variable; a name that is pieced together could be any command.
  if (!isKnown && isOpaque) return { ...call, name: '&', words };
  if (!isKnown && !/[\\/][\w.-]+$/.test(text)) throw new UnreadableLine();
  const found = shell === 'sh' || isQuoted ? null : ATTACHED[shell].exec(text);
  if (!found) return { ...call, name: nameOf(text), isFile: /[\\/]|\.\w+$/.test(text), words };
  const [name = '', attached = ''] = found.slice(1).filter(part => part !== undefined);
  const given = [{ value: known(attached) }, ...call.given];
  return { ...call, name: nameOf(name), words: [{ text: attached, isKnown: true }, ...words], given };
}

/** Answers what the command hands over, where that is plain to see. */
export function followCall(call: Call, scope: Scope): Value {
  const { name, given, block, isDotted } = call;
  if (block) return isDotted ? scope.line.follow(block.statements, scope) : followBlock(block, given, scope);
  if (!name) return union([NOTHING, ...given.map(({ value }) => value ?? UNKNOWN)]);
  if (call.isFile) return followProgram(call, scope);

  const own = scope.functions[name];
  if (own) return followFunction(call, own, scope);
  return scope.shell === 'powershell' && cmdletOf(name)
    ? followCmdlet(call, scope)
    : followProgram(call, scope);
}

function followFunction(call: Call, own: NonNullable<Scope['functions'][string]>, scope: Scope): Value {
  own.isCalled = true;
  // What it does within itself it does already.
  if (own.isRunning) return UNKNOWN;
  own.isRunning = true;
  const output = own.block
    ? followBlock(own.block, call.given, scope, call.piped)
    : followCall({ ...call, name: nameOf(own.alias ?? '') }, scope);
  own.isRunning = false;
  return output;
}

function followProgram(call: Call, scope: Scope): Value {
  const { name, words } = call;
  const { shell } = scope;
  if (shell !== 'powershell' && !call.isFile) {
    const output = followBuiltIn(name, words, scope);
    if (output) return output;
  }
  // Each drive has a folder of its own.
  if (/^[a-z]:$/.test(name)) scope.folders = undefined;
  const changes = changesOf(call, shell);
  const inner = innerOf(call);
  if (!inner || !(inner.line || inner.words)) note(call, scope);
  noteFolders(call, scope);
  if (changes.deletes?.length) noteDeletion(changes.deletes.map(valueOfWord), name, scope);
  if (changes.writes?.length) noteWriting(changes.writes.map(valueOfWord), scope);
  if (inner) followInner(inner, scope);
  for (const { value } of call.given) if (value?.block) followForEach(value, scope, call.piped);
  return answersNames(call) ? SOME_NAME : UNKNOWN;
}
