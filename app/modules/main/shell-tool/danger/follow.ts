// Follows the statements of a command line in their order, each with what is known in its place.
import { statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt';
import type { Call } from './call';
import { addRedirections } from './changes';
import { followMethod } from './dotnet';
import { evaluate } from './evaluate';
import { callOf, followCall } from './follow-call';
import { followBlock } from './follow-inner';
import { readPowerShell } from './read-powershell';
import { readWords } from './read-words';
import {
  type Actions,
  charge,
  firstVariables,
  innerScope,
  joinWays,
  noActions,
  type Scope,
  setVariable,
} from './scope';
import type { Command, Expression, Shell, Statement } from './syntax-tree';
import { resolvePath } from './target';
import { addField, eachOf, known, NOTHING, textOf, union, unknown, type Value } from './value';

/** Whether there is such a folder; nothing for a place that can't be looked at. */
export type FolderTest = (path: string) => boolean | undefined;

/** A look at another machine would hold up the program, and show that machine who the user is. */
const isFolderHere: FolderTest = path =>
  path.startsWith('\\\\')
    ? undefined
    : attempt(() => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false);

/** Looks at each place once. */
function remembering(isFolder: FolderTest): FolderTest {
  const seen = new Map<string, boolean | undefined>();
  return path => {
    if (!seen.has(path)) seen.set(path, isFolder(path));
    return seen.get(path);
  };
}

/** So much may be read of one line: inner lines, loops and functions count each time that they run, and so do places. */
const MOST_READ = 80_000;

/** Throws for a line that can't be read. */
export function readActions(line: string, shell: Shell, folder?: string, isFolder = isFolderHere): Actions {
  const actions = noActions();
  followLine(line, {
    shell,
    folders: folder ? [resolvePath(shell, '', folder)] : undefined,
    variables: firstVariables(),
    functions: Object.create(null),
    left: [],
    depth: 0,
    line: {
      actions,
      budget: { left: MOST_READ },
      // A container has folders of its own.
      isFolder: shell === 'sh' ? () => undefined : remembering(isFolder),
      made: new Set(),
      followCall,
      follow,
      followLine,
      followMethod,
    },
  });
  return actions;
}

function followLine(line: string, scope: Scope): Value {
  charge(line.length, scope);
  const { shell, functions } = scope;
  const output = follow(
    shell === 'powershell' ? readPowerShell(line).statements : readWords(line, shell),
    scope,
  );
  // What nobody calls by name may still run in another way.
  for (const [name, own] of Object.entries(functions)) {
    const isMethod = /^\.|::/.test(name);
    if (own?.block && !own.isCalled && !isMethod) followBlock(own.block, [], own.scope);
  }
  return output;
}

/** Answers what the statements hand over, all together. */
function follow(statements: readonly Statement[], scope: Scope): Value {
  const [only] = statements;
  // `$a = $b = 'x'` and `($a = 'x')`
  if (statements.length === 1 && only?.kind === 'assignment') return followAssignment(only, scope);
  const outputs = statements.map(statement => followOne(statement, scope));
  return outputs.length > 0 ? union(outputs) : NOTHING;
}

function followOne(statement: Statement, scope: Scope): Value {
  switch (statement.kind) {
    case 'pipeline':
      return followPipeline(statement.commands, scope);
    case 'assignment':
      followAssignment(statement, scope);
      return NOTHING;
    case 'ways':
      return followWays(statement, scope);
    case 'loop':
      return followLoop(statement, scope);
    case 'function':
      scope.functions[statement.name.toLowerCase()] = { block: statement.block, scope: { ...scope } };
      return NOTHING;
    case 'condition':
      follow(statement.statements, scope);
      return NOTHING;
    case 'success':
      if (scope.foldersAfterSuccess) scope.folders = scope.foldersAfterSuccess;
      return NOTHING;
  }
}

function followPipeline(commands: readonly Command[], scope: Scope): Value {
  let source: Call | undefined;
  let piped: Value | undefined;
  for (const command of commands) {
    charge(command.program?.written.length ?? 1, scope);
    for (const word of command.reads) evaluate(word, scope);
    const call = callOf(command, scope);
    if (source) Object.assign(call, { source, piped });
    piped = followCall(call, scope);
    const targets = command.writes.map(word => evaluate(word, scope));
    if (targets.length > 0) addRedirections(targets, call, scope);
    source = call;
  }
  return piped ?? NOTHING;
}

type Statement_<Kind> = Extract<Statement, { kind: Kind }>;

function followWays({ ways, isSure }: Statement_<'ways'>, scope: Scope): Value {
  const ends = ways.map(way => {
    const own = innerScope(scope);
    return { own, output: follow(way, own) };
  });
  joinWays(
    scope,
    ends.map(({ own }) => own),
    isSure,
  );
  return union(ends.map(({ output }) => output));
}

function followLoop({ variable, each, body }: Statement_<'loop'>, scope: Scope): Value {
  const value = follow(each, scope);
  let output = NOTHING;
  // What one round changes counts in the next one.
  for (let round = 0; round < 2; round++) {
    const own = innerScope(scope);
    if (variable) setVariable(own, variable, eachOf(value));
    output = follow(body, own);
    const isChanged = own.folders !== scope.folders || Object.keys(own.variables).length > (variable ? 1 : 0);
    joinWays(scope, [own], false);
    if (!isChanged) break;
  }
  return output;
}

function followAssignment({ to, operator, from }: Statement_<'assignment'>, scope: Scope): Value {
  const value = follow(from, scope);
  const targets = to.kind === 'list' ? to.items : [to];
  const isInTurn = to.kind === 'list' && targets.length === value.items?.length;
  targets.forEach((target, at) => {
    const before = evaluate(target, scope);
    const own = isInTurn ? value.items![at]! : value;
    if (target.kind === 'member' || target.kind === 'index') changePart(target, own, scope);
    if (target.kind !== 'variable' || !target.name) return;
    setVariable(scope, target.name, operator ? changed(before, operator, own) : own);
  });
  return value;
}

/** `$table.Name = …`, `$list[0] = …` */
function changePart(
  target: Extract<Expression, { kind: 'member' | 'index' }>,
  value: Value,
  scope: Scope,
): void {
  const { of } = target;
  const owner = evaluate(of, scope);
  const name = textOf(target.kind === 'member' ? evaluate(target.name, scope) : follow(target.at, scope));
  if (owner.fields) addField(owner.fields, name, value);
  else if (target.kind === 'index' && of.kind === 'variable')
    setVariable(scope, of.name ?? '', union([owner, value]));
}

const isNumber = ({ texts }: Value) => texts.length > 0 && texts.every(text => /^[\d.]+$/.test(text));

/** `+=` adds to a text as well as to a list. */
function changed(before: Value, operator: string, value: Value): Value {
  if (operator === '??') return union([before, value]);
  if (isNumber(before) && isNumber(value)) return before;
  if (operator !== '+' || !before.isKnown || !value.isKnown) return unknown('');
  const longer = before.texts.flatMap(text => value.texts.map(next => text + next));
  return known(...before.texts, ...value.texts, ...longer);
}
