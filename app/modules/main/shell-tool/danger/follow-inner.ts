// Follows what a command is given: blocks, lines for other shells, other programs.

import { type Given, nameOf, valueOfWord, wordsOf } from './call';
import { judgeCode } from './changes';
import { evaluate } from './evaluate';
import { goTo } from './go-to';
import type { Inner } from './programs';
import { deeper, innerScope, joinWays, type Scope, setVariable, shellScope } from './scope';
import type { Block } from './syntax-tree';
import { eachOf, known, NOTHING, textOf, UNKNOWN, union, unknown, type Value } from './value';

/** A table names its parameters, a list has one value for each. */
export function splat(value: Value): Given[] {
  if (value.fields) return [...value.fields].map(([parameter, field]) => ({ parameter, value: field }));
  return value.isKnown ? value.texts.map(text => ({ value: known(text) })) : [{ value }];
}

/** Follows a block that is called with arguments. Its variables end with it; the folder that it goes to stays. */
export function followBlock(block: Block, given: readonly Given[], scope: Scope, piped?: Value): Value {
  const own = innerScope(deeper(scope));
  giveTo(block, given, own);
  if (piped) setVariable(own, '_', eachOf(piped));
  const output = scope.line.follow(block.statements, own);
  scope.folders = own.folders;
  return output;
}

function giveTo(block: Block, given: readonly Given[], own: Scope): void {
  const unnamed: Value[] = [];
  const named = new Map<string, Value>();
  for (let at = 0; at < given.length; at++) {
    const { parameter, value } = given[at]!;
    const rule =
      parameter &&
      block.parameters.find(({ name }) => name.toLowerCase().startsWith(parameter.toLowerCase()));
    if (!rule) unnamed.push(...(value ? [value] : []));
    else if (value) named.set(rule.name, value);
    else if (given[at + 1]?.value && !given[at + 1]!.parameter) named.set(rule.name, given[++at]!.value!);
  }
  for (const { name, value } of block.parameters) {
    const given = named.get(name) ?? unnamed.shift() ?? (value && evaluate(value, own));
    setVariable(own, name, given ?? unknown(`$${name}`));
  }
  setVariable(own, 'args', unnamed.length > 0 ? union(unnamed) : unknown('$args'));
}

/** Follows a block that may run often or never, for each thing that a pipe brings. */
export function followForEach(
  { block }: Value,
  scope: Scope,
  each?: Value,
  given: readonly Given[] = [],
): Value {
  if (!block) return NOTHING;
  const own = innerScope(deeper(scope));
  if (given.length > 0) giveTo(block, given, own);
  if (each) setVariable(own, '_', eachOf(each));
  const output = scope.line.follow(block.statements, own);
  delete own.variables['_'];
  joinWays(scope, [own], false);
  return output;
}

/** cmd finds a program as `Start-Process` does, and reads its arguments like it. */
export function followStart(
  program: Value,
  args: Value | undefined,
  folder: Value | undefined,
  scope: Scope,
) {
  const words = args ? wordsOf(args) : [];
  const line = [`"${textOf(program)}"`, ...words.map(({ text }) => text)].join(' ');
  return followInner({ line, shell: 'cmd', folder: folder && wordsOf(folder)[0] }, scope);
}

export function followInner({ line, shell, words, folder, code }: Inner, scope: Scope): Value {
  const inner = shell ? shellScope(scope, shell) : deeper(scope);
  if (folder) goTo(valueOfWord(folder), inner);
  if (code) judgeCode(code, inner);
  if (words) {
    const [program, ...rest] = words;
    if (!program) return UNKNOWN;
    const given = rest.map(word => ({ value: valueOfWord(word) }));
    return scope.line.followCall({ name: nameOf(program.text), isFile: true, words: rest, given }, inner);
  }
  if (!line) return UNKNOWN;
  const output = scope.line.followLine(line, inner);
  if (!shell) scope.folders = inner.folders;
  return output;
}
