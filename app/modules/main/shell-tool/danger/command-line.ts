// Cuts a command line into commands, words, redirections and inner commands, as the shell that will run it does.
import { type Quote, type Shell, SYNTAX, type Syntax } from './shell-syntax';

/** Text that stands for itself, or something that the shell puts in its place. */
export type Part = string | Replaced;

export interface Replaced {
  /** As it stands in the line. */
  written: string;
  variable?: string;
  code?: Command[];
  /** What the commands answer, where that is plain to see; known when they have been followed. */
  answer?: string;
}

export interface Word {
  parts: Part[];
  /** Begins with a quote. */
  isQuoted: boolean;
}

export interface Command {
  words: Word[];
  /** Where redirections write. */
  writes: Word[];
  reads: Word[];
  /** A here-document. */
  input?: string;
  /** The command before the pipe that leads to this one. */
  source?: Command;
  /** The first word names a program, whatever it looks like. */
  isCalled?: boolean;
  /** The variable that takes the result of the pipeline, or has it added. */
  sets?: { variable: string; isAdded: boolean };
}

/** Thrown for a line that nobody can be sure to read as the shell does. */
export class UnreadableLine extends Error {}

/** Windows starts no longer one. */
export const LONGEST_LINE = 32_767;
export const DEEPEST_NESTING = 8;

interface Reader {
  text: string;
  at: number;
  shell: Shell;
  syntax: Syntax;
  depth: number;
  /** Ends the inner commands that are being read. */
  closer: string;
  /** Here-documents that begin on the next line. */
  documents: { command: Command; end: string }[];
}

const CLOSERS: Record<string, string> = { '(': ')', '{': '}', '`': '`' };
/** What a letter behind PowerShell's escape character stands for. */
const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t' };

/** `depth` tells how deep the text itself stands in another line. */
export function readCommandLine(line: string, shell: Shell, depth = 0): Command[] {
  if (line.length > LONGEST_LINE) throw new UnreadableLine();
  const text = line.replaceAll('\r\n', '\n');
  return readCommands({
    text,
    at: 0,
    shell,
    syntax: SYNTAX[shell],
    depth: depth - 1,
    closer: '',
    documents: [],
  });
}

const isAtEnd = ({ text, at }: Reader) => at >= text.length;

function isAt(reader: Reader, pattern: RegExp): boolean {
  pattern.lastIndex = reader.at;
  return pattern.test(reader.text);
}

function take(reader: Reader, pattern: RegExp | undefined): RegExpExecArray | null {
  if (!pattern) return null;
  pattern.lastIndex = reader.at;
  const found = pattern.exec(reader.text);
  if (found) reader.at += found[0].length;
  return found;
}

function readCommands(reader: Reader): Command[] {
  reader.depth += 1;
  if (reader.depth > DEEPEST_NESTING) throw new UnreadableLine();
  const commands: Command[] = [];
  let isPiped = false;
  for (;;) {
    const command = readCommand(reader);
    if (command.words.length + command.writes.length + command.reads.length > 0) {
      if (isPiped) {
        command.source = commands.at(-1);
        command.sets = command.source?.sets;
      }
      commands.push(command);
      isPiped = false;
    }
    const sign = readSign(reader);
    if (sign === reader.closer) {
      reader.depth -= 1;
      return commands;
    }
    if (!sign) throw new UnreadableLine();
    // The next command of a pipeline may stand on the next line.
    isPiped = sign === '|' || (isPiped && sign === '\n');
  }
}

/** What stands between two commands; empty at the end of the line. */
function readSign(reader: Reader): string {
  if (isAtEnd(reader)) return '';
  if (reader.text[reader.at] === reader.closer) return reader.text[reader.at++];
  const sign = take(reader, reader.syntax.sign)![0];
  if (sign === '\n') readDocuments(reader);
  return sign;
}

const isAtSign = (reader: Reader) =>
  isAtEnd(reader) || reader.text[reader.at] === reader.closer || isAt(reader, reader.syntax.sign);

const CALL = /(?:&(?![&>])|\.(?=\s))\s*/y;
const ASSIGNMENT =
  /(?:\[[\w.]{1,99}(?:\[\])?\]\s*)?\$(?:\{([^}\n]{1,200})\}|((?:\w+:)?[\p{L}\p{N}_]+))\s*([-+*/%?]{0,2})=(?!=)/uy;

function readCommand(reader: Reader): Command {
  const command: Command = { words: [], writes: [], reads: [] };
  take(reader, reader.syntax.gap);
  if (reader.shell === 'powershell') {
    const assignment = take(reader, ASSIGNMENT);
    if (assignment) {
      const [, inBraces, variable, operator] = assignment;
      command.sets = { variable: inBraces ?? variable, isAdded: operator !== '' };
      take(reader, reader.syntax.gap);
    }
    if (take(reader, CALL)) command.isCalled = true;
  }
  for (;;) {
    take(reader, reader.syntax.gap);
    if (readRedirection(reader, command)) continue;
    if (isAtSign(reader)) return command;
    command.words.push(readWord(reader));
  }
}

function readRedirection(reader: Reader, command: Command): boolean {
  const found = take(reader, reader.syntax.redirection);
  if (!found) return false;
  const [sign, joined] = found;
  take(reader, reader.syntax.gap);
  if (joined || isAtSign(reader)) return true;
  const word = readWord(reader);
  if (sign.includes('>')) command.writes.push(word);
  else if (sign === '<<' || sign === '<<-') reader.documents.push({ command, end: writtenAs(word) });
  else if (sign === '<<<') command.input = writtenAs(word);
  else command.reads.push(word);
  return true;
}

export const writtenAs = ({ parts }: Word) =>
  parts.map(part => (typeof part === 'string' ? part : part.written)).join('');

const LINE = /[^\n]*\n?/y;

function readDocuments(reader: Reader): void {
  for (const { command, end } of reader.documents.splice(0)) {
    const start = reader.at;
    while (!isAtEnd(reader) && take(reader, LINE)![0].trim() !== end);
    command.input = reader.text.slice(start, reader.at);
  }
}

function readWord(reader: Reader): Word {
  const word: Word = { parts: [], isQuoted: false };
  do {
    readPart(reader, word);
  } while (!isAtEnd(reader) && !endsWord(reader));
  return word;
}

const endsWord = (reader: Reader) =>
  reader.text[reader.at] === reader.closer ||
  isAt(reader, reader.syntax.ends) ||
  (reader.syntax.splits !== undefined && isAt(reader, reader.syntax.splits));

function readPart(reader: Reader, word: Word): void {
  const { syntax } = reader;
  const quote = syntax.quotes.find(({ opens }) => take(reader, opens));
  const plain = quote ? null : take(reader, syntax.plain);
  if (quote) readQuoted(reader, word, quote);
  else if (plain) put(word, plain[0]);
  else if (readEscape(reader, word, syntax.escape)) return;
  else if (readReplaced(reader, word, syntax.code)) readMember(reader, word);
  else put(word, reader.text[reader.at++]);
}

/** Neighbouring texts become one. */
function put({ parts }: Word, part: Part): void {
  const last = parts.length - 1;
  const before = parts[last];
  if (typeof part === 'string' && typeof before === 'string') parts[last] = before + part;
  else parts.push(part);
}

function readQuoted(reader: Reader, word: Word, quote: Quote): void {
  if (word.parts.length === 0) word.isQuoted = true;
  put(word, '');
  while (!take(reader, quote.ends)) {
    if (isAtEnd(reader)) throw new UnreadableLine();
    if (quote.expands) {
      if (readEscape(reader, word, reader.syntax.escapeInQuotes)) continue;
      if (readReplaced(reader, word, reader.syntax.codeInQuotes)) continue;
    }
    const [text, instead] = take(reader, quote.text)!;
    put(word, instead ?? text);
  }
}

function readEscape(reader: Reader, word: Word, pattern?: RegExp): boolean {
  const found = take(reader, pattern);
  if (!found) return false;
  const character = found[1];
  if (reader.shell === 'powershell') put(word, ESCAPED[character] ?? character);
  else put(word, character === '\n' ? '' : character);
  return true;
}

/** A variable, or commands whose output takes their place. */
function readReplaced(reader: Reader, word: Word, opensCode?: RegExp): boolean {
  const start = reader.at;
  const variable = take(reader, reader.syntax.variable);
  if (variable) {
    put(word, { written: variable[0], variable: variable[1] ?? variable[2] });
    return true;
  }
  const opening = take(reader, opensCode);
  if (!opening) return false;
  const { closer } = reader;
  reader.closer = CLOSERS[opening[0].at(-1)!];
  const code = readCommands(reader);
  reader.closer = closer;
  put(word, { written: reader.text.slice(start, reader.at), code });
  return true;
}

const MEMBER = /(?:(?:\.|::)\w+|\[[^\]\n]{0,200}\])+/y;

/** PowerShell takes a member of what it has just read: `$file.FullName`, `$list[0]`. */
function readMember(reader: Reader, word: Word): void {
  const member = reader.shell === 'powershell' && take(reader, MEMBER);
  if (member) put(word, { written: member[0] });
}
