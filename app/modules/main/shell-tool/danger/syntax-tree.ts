// What a command line consists of, whichever shell it is written for.

export type Shell = 'powershell' | 'cmd' | 'sh';

/** Each knows how it stands in the line. */
export type Expression = { written: string } & (
  | { kind: 'text'; text: string; isQuoted?: true }
  /** Text with something in it that the shell puts there. */
  | { kind: 'joined'; parts: Expression[]; isQuoted?: true }
  /** Without a name where the value can't be known. */
  | { kind: 'variable'; name?: string; isSplatted?: true }
  | { kind: 'list'; items: Expression[] }
  /** Commands whose output takes their place. */
  | { kind: 'commands'; statements: Statement[] }
  | { kind: 'block'; block: Block }
  | { kind: 'table'; entries: [key: Expression, value: Statement[]][] }
  /** Of a type where `of` is a text in square brackets; `given` is missing unless it is called. */
  | { kind: 'member'; of: Expression; name: Expression; given?: Expression[] }
  | { kind: 'index'; of: Expression; at: Statement[] }
  | { kind: 'operation'; left?: Expression; operator: string; right?: Expression }
);

export interface Parameter {
  name: string;
  /** Taken when none is given. */
  value?: Expression;
}

/** A piece of code that runs when it is called. */
export interface Block {
  parameters: Parameter[];
  statements: Statement[];
  written: string;
  /** Where it stands for several, of which one runs. */
  any?: readonly Block[];
}

/** `-Name`, `-Name:value` or a value alone. */
export interface Argument {
  written: string;
  parameter?: string;
  value?: Expression;
}

export interface Command {
  /** Missing where only a value stands. */
  program?: Expression;
  /** Called with a dot: its variables stay. */
  isDotted?: true;
  args: Argument[];
  /** Where redirections write. */
  writes: Expression[];
  reads: Expression[];
  /** A here-document. */
  input?: string;
}

export type Statement =
  | { kind: 'pipeline'; commands: Command[] }
  | { kind: 'assignment'; to: Expression; operator: string; from: Statement[] }
  /** At most one of the ways is taken; one surely is where there is no other. */
  | { kind: 'ways'; ways: Statement[][]; isSure: boolean }
  /** Runs for each value of `each`, or as long as its own conditions hold. */
  | { kind: 'loop'; variable?: string; each: Statement[]; body: Statement[] }
  | { kind: 'function'; name: string; block: Block }
  /** Decides what runs next, and hands nothing over. */
  | { kind: 'condition'; statements: Statement[] }
  /** What follows runs only if what stands before it went well. */
  | { kind: 'success' };

/** Thrown for a line that nobody can be sure to read as the shell does. */
export class UnreadableLine extends Error {}

/** Windows starts no longer one. */
export const LONGEST_LINE = 32_767;
const DEEPEST_NESTING = 60;

/** Walks through a line. */
export interface Reader {
  text: string;
  at: number;
  depth: number;
}

export function isAt(reader: Reader, pattern: RegExp): boolean {
  pattern.lastIndex = reader.at;
  return pattern.test(reader.text);
}

export function take(reader: Reader, pattern: RegExp): RegExpExecArray | null {
  pattern.lastIndex = reader.at;
  const found = pattern.exec(reader.text);
  if (found) reader.at += found[0].length;
  return found;
}

/** Reads what stands in another thing of its kind. */
export function readInner<Result>(reader: Reader, read: () => Result): Result {
  reader.depth += 1;
  if (reader.depth > DEEPEST_NESTING) throw new UnreadableLine();
  const result = read();
  reader.depth -= 1;
  return result;
}

/** Neighbouring texts become one. */
export function addText(parts: Expression[], text: string): void {
  const last = parts.at(-1);
  if (last?.kind === 'text') parts[parts.length - 1] = { ...last, text: last.text + text };
  else parts.push({ kind: 'text', text, written: text });
}

/** A word or a text in quotes, of what it is made of. */
export function joined(parts: Expression[]) {
  const [first] = parts;
  if (!first) return { kind: 'text' as const, text: '' };
  return parts.length === 1 && first.kind === 'text'
    ? { kind: 'text' as const, text: first.text }
    : { kind: 'joined' as const, parts };
}
