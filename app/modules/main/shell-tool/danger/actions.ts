// What a command line does, as far as the danger rules want to know: read once, then judged by all of them.
import { win32 } from 'node:path';
import { followFolder, followVariables } from './after-effects';
import { callOf, outputOf, single, textOf } from './call';
import { type Command, DEEPEST_NESTING, readCommandLine, UnreadableLine, type Word } from './command-line';
import { _extractTargets } from './file-command';
import { innerLineOf, startedBy } from './inner-command';
import { type Call, LONGEST_VALUE, type Scope, setVariable, type Text } from './scope';
import type { Shell } from './shell-syntax';
import { resolvePath, type Target, targetOf } from './target';

export interface Actions {
  /** Each command with its arguments, one blank between two words and none within. */
  commands: string[];
  /** Whatever the commands are given. The paths of the programs are not among it. */
  named: string[];
  writes: boolean;
  /** What is deleted, and what is changed otherwise. */
  deleted: Target[];
  written: Target[];
}

/** How often as long as the whole line everything may be that is read of it, inner lines in each other included. */
const INNER_LINES = 4;

/** Throws for a line that can't be read. */
export function readActions(line: string, shell: Shell, folder?: string): Actions {
  const actions: Actions = { commands: [], named: [], writes: false, deleted: [], written: [] };
  const budget = { left: INNER_LINES * (line.length + LONGEST_VALUE) };
  const scope: Scope = { shell, variables: Object.create(null), left: [], depth: 0, budget };
  if (folder) scope.folder = resolvePath(scope, folder);
  follow(read(line, scope), scope, actions);
  return actions;
}

function read(line: string, { shell, depth, budget }: Scope): Command[] {
  budget.left -= line.length;
  if (budget.left < 0) throw new UnreadableLine();
  return readCommandLine(line, shell, depth);
}

/** Answers what a single pipeline hands over, where that is plain to see. */
function follow(commands: Command[], scope: Scope, actions: Actions): string | undefined {
  let source: Call | undefined;
  for (const command of commands) {
    const { words, reads, writes } = command;
    const piped = command.source && source && outputOf(source, scope);
    followBrackets(words, scope, actions, single(piped));
    followBrackets(reads, scope, actions);
    followBrackets(writes, scope, actions);
    for (const word of writes) addRedirection(textOf(word, scope), scope, actions);

    const call = callOf(command, scope);
    if (piped) Object.assign(call, { source, piped });
    source = call;
    if (!followVariables(command, call, scope)) perform(call, scope, actions);
  }
  const isSingle = source && commands.every((command, index) => index === 0 || command.source);
  return isSingle ? single(outputOf(source!, scope)) : undefined;
}

/** `each` is what a block behind a pipe gets, one after the other. */
function followBrackets(words: Word[], scope: Scope, actions: Actions, each?: string): void {
  for (const { parts } of words) {
    for (const part of parts) {
      if (typeof part === 'string' || !part.code) continue;
      if (scope.shell !== 'powershell' || part.written.startsWith('{')) {
        part.answer = followBlock(part.code, scope, actions, each);
        continue;
      }
      scope.depth += 1;
      part.answer = follow(part.code, scope, actions);
      scope.depth -= 1;
    }
  }
}

/** A block may run or not: whatever it changes is unknown afterwards. */
function followBlock(commands: Command[], scope: Scope, actions: Actions, each?: string): string | undefined {
  const block: Scope = { ...scope, variables: Object.create(scope.variables), depth: scope.depth + 1 };
  if (each !== undefined) setVariable(block, '_', each);
  const answer = follow(commands, block, actions);
  // There it runs in a process of its own.
  if (scope.shell === 'sh') return answer;
  for (const variable of Object.keys(block.variables)) {
    if (variable !== '_') scope.variables[variable] = undefined;
  }
  if (block.folder !== scope.folder) scope.folder = undefined;
  return undefined;
}

function addRedirection(text: Text, scope: Scope, actions: Actions): void {
  const target = targetOf(text, scope);
  if (!target) return;
  actions.named.push(folded(text.text));
  actions.written.push(target);
  actions.writes = true;
}

function perform(call: Call, scope: Scope, actions: Actions): void {
  if (!call.name) {
    note(call, actions);
    return;
  }
  followFolder(call, scope);
  const changes = _extractTargets(call, scope.shell);
  if (changes) {
    actions.writes = true;
    actions.deleted.push(...targetsOf(changes.deletes, scope));
    actions.written.push(...targetsOf(changes.writes, scope));
  }
  if (!performInner(call, scope, actions)) note(call, actions);
}

const targetsOf = (texts: Text[] = [], scope: Scope) =>
  texts.map(text => targetOf(text, scope)).filter(target => target !== undefined);

/** A program that runs another one counts for what that one does. */
function performInner(call: Call, scope: Scope, actions: Actions): boolean {
  const started = startedBy(call, scope);
  if (started) {
    scope.depth += 1;
    if (scope.depth > DEEPEST_NESTING) throw new UnreadableLine();
    perform(started, scope, actions);
    scope.depth -= 1;
    return true;
  }
  const inner = innerLineOf(call, scope.shell);
  if (!inner) return false;
  const { line, shell } = inner;
  const own = { ...scope, depth: scope.depth + 1 };
  if (shell) {
    Object.assign(own, { shell, variables: Object.create(null), left: [] });
    follow(read(line, own), own, actions);
  } else followBlock(read(line, own), scope, actions);
  return true;
}

/** Without `..` in it. */
const folded = (text: string) => (/^[a-z]:\\/i.test(text) ? win32.normalize(text) : text);

function note({ name, args }: Call, actions: Actions): void {
  const words = args.map(({ text }) => folded(text));
  actions.named.push(...words);
  actions.commands.push([name, ...words].map(word => word.replace(/\s+/g, '_')).join(' '));
}
