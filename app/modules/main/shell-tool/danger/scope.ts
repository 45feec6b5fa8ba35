// What is known at one place of a command line: the shell, its folder, its variables and functions.
import { homedir } from 'node:os';
import type { Call } from './call';
import { type Block, type Shell, type Statement, UnreadableLine } from './syntax-tree';
import { known, limited, MOST_TEXTS, textOf, union, unknown, type Value } from './value';

/** A place on the disk that the line changes. */
export interface Target {
  /** As the line names it. */
  written: string;
  /** Absolute, but as it is written where it isn't known. */
  path: string;
  isKnown: boolean;
  /** The line names the place by the folder that it runs in. */
  isRelative: boolean;
  /** A pattern, or a whole folder by another name. */
  isMany: boolean;
}

export interface Deletion extends Target {
  /** The command that deletes it. */
  by: string;
}

/** What a line does, as far as the danger rules want to know. */
export interface Actions {
  /** Each program that is started, with the words that it gets. */
  calls: { name: string; words: string[] }[];
  /** Whatever the commands are given. The paths of the programs are not among it. */
  named: string[];
  writes: boolean;
  deleted: Deletion[];
  /** What is changed otherwise. */
  written: Target[];
}

export const noActions = (): Actions => ({ calls: [], named: [], writes: false, deleted: [], written: [] });

/** What the commands of one line share. */
export interface LineState {
  actions: Actions;
  /** Characters that may still be read, all inner lines and calls of functions together. */
  budget: { left: number };
  /** Answers nothing for a place that nobody can look at. */
  isFolder(path: string): boolean | undefined;
  /** Names that earlier commands were given: a folder of such a name is theirs. */
  made: Set<string>;
  /** Answers what the command hands over, where that is plain to see. */
  followCall(call: Call, scope: Scope): Value;
  /** Follows inner commands, and answers what they hand over. */
  follow(statements: readonly Statement[], scope: Scope): Value;
  /** The same for a text, read as the scope's shell does. */
  followLine(line: string, scope: Scope): Value;
  /** A method of a type, or of what stands in `of`. */
  followMethod(name: string, given: readonly Value[], scope: Scope, of?: Value): Value;
}

/** A function that the line defines, or another name for a command. */
export interface LineFunction {
  block?: Block;
  alias?: string;
  /** Where it stands. */
  scope: Scope;
  isCalled?: true;
  isRunning?: boolean;
}

export interface Scope {
  shell: Shell;
  /** It runs in one of them; missing where nobody can tell. */
  folders?: readonly string[];
  /** Those that remain if the commands so far went well. */
  foldersAfterSuccess?: readonly string[];
  variables: Record<string, Value | undefined>;
  functions: Record<string, LineFunction | undefined>;
  /** Folders to return to. */
  left: (readonly string[] | undefined)[];
  depth: number;
  line: LineState;
}

const key = (variable: string) =>
  variable.toLowerCase().replace(/^(?:global|local|private|script|using|variable):/, '');

/** `$alias:x = 'Remove-Item'` and `$function:x = { … }` make a command. */
const COMMAND = /^(alias|function):(.+)$/i;

export function setVariable(scope: Scope, name: string, value: Value): void {
  const { variables, functions } = scope;
  const [, drive = '', command = ''] = COMMAND.exec(name) ?? [];
  if (command) {
    const isAlias = /^a/i.test(drive);
    functions[command.toLowerCase()] = {
      ...(isAlias ? { alias: textOf(value) } : { block: value.block }),
      scope,
    };
  }
  const own = limited(value, `$${name}`);
  variables[key(name)] = own;
  if (!/^(?:global|script):/i.test(name)) return;
  // The function may run or not.
  for (let outer = Object.getPrototypeOf(variables); outer; outer = Object.getPrototypeOf(outer)) {
    outer[key(name)] = outer[key(name)] ? union([outer[key(name)], own]) : own;
  }
}

export function valueOfVariable(name: string, written: string, scope: Scope): Value {
  const { shell, folders, variables } = scope;
  const own = variables[key(name)];
  if (own) return own.isKnown ? own : { ...own, texts: [written] };
  if (key(name) === (shell === 'cmd' ? 'cd' : 'pwd') && folders) return known(...folders);
  const text = textOfVariable(key(name), shell);
  return text === undefined ? unknown(written) : limited(known(text), written);
}

function textOfVariable(name: string, shell: Shell): string | undefined {
  if (shell === 'cmd') return process.env[name.toUpperCase()] ?? process.env[name];
  if (shell === 'sh') return undefined;
  if (name === 'home') return homedir();
  if (name === 'null' || name === 'true' || name === 'false') return '';
  if (!name.startsWith('env:')) return undefined;
  const variable = name.slice('env:'.length);
  return process.env[variable.toUpperCase()] ?? process.env[variable];
}

/** A scope whose variables are its own. */
export const innerScope = (scope: Scope): Scope => ({
  ...scope,
  variables: Object.create(scope.variables),
});

/** Throws where the line would take too long. */
export function charge(length: number, { line: { budget } }: Scope): void {
  budget.left -= length;
  if (budget.left < 0) throw new UnreadableLine();
}

/** So many shells, programs and functions may call each other. */
const DEEPEST_CALL = 16;

export const deeper = (scope: Scope): Scope => {
  if (scope.depth >= DEEPEST_CALL) throw new UnreadableLine();
  return { ...scope, depth: scope.depth + 1 };
};

/** As each PowerShell has them when it starts. */
export const firstVariables = (): Scope['variables'] =>
  Object.assign(Object.create(null), {
    [DEFAULTS]: { ...unknown('$PSDefaultParameterValues'), fields: new Map() },
  });

/** Values for parameters that a command isn't given, by `Command:Parameter`. */
const DEFAULTS = 'psdefaultparametervalues';
export const defaultsIn = ({ variables }: Scope) => variables[DEFAULTS]?.fields;

/** Of another shell, which knows nothing of this one's variables. */
export const shellScope = (scope: Scope, shell: Shell): Scope => ({
  ...deeper(scope),
  shell,
  variables: firstVariables(),
  functions: Object.create(null),
  left: [],
});

/** PowerShell starts anew for each line: what the line hasn't set yet is empty. */
const valueBefore = (name: string, { shell }: Scope) =>
  shell === 'powershell' && !name.includes(':') ? known('') : unknown(`$${name}`);

/** Goes on behind several ways, of which one or (unless `isSure`) none was taken. */
export function joinWays(scope: Scope, ways: readonly Scope[], isSure: boolean): void {
  const ends = isSure ? ways : [scope, ...ways];
  const changed = new Set(ways.flatMap(({ variables }) => Object.keys(variables)));
  const values = [...changed].map(name => {
    const before = valueBefore(name, scope);
    const possible = ends.map(({ variables }) => variables[name] ?? before);
    return [name, limited(union(possible), `$${name}`)] as const;
  });
  for (const [name, value] of values) scope.variables[name] = value;
  scope.folders = anyOf(ends.map(({ folders }) => folders));
  scope.foldersAfterSuccess = undefined;
}

export function anyOf(folders: readonly (readonly string[] | undefined)[]): readonly string[] | undefined {
  if (folders.some(each => !each)) return undefined;
  const all = [...new Set(folders.flatMap(each => each!))];
  return all.length > MOST_TEXTS ? undefined : all;
}
