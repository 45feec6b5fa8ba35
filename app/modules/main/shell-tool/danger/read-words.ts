// Reads command lines of cmd and of the POSIX shells, which know nothing but words.
import {
  addText,
  type Command,
  type Expression,
  isAt,
  joined,
  LONGEST_LINE,
  type Reader as PlainReader,
  readInner,
  type Shell,
  type Statement,
  take,
  UnreadableLine,
} from './syntax-tree';

interface Quote {
  opens: RegExp;
  ends: RegExp;
  text: RegExp;
  /** Variables, inner commands and escapes count in between. */
  expands?: true;
}

interface Syntax {
  /** Between words: blanks, comments, continued lines. */
  gap: RegExp;
  /** Ends a word without being part of it. */
  ends: RegExp;
  /**
   * Has to stop at whatever opens a quote, an escape or a variable, since readPart takes the whole
   * match as text. In sh, `a$b` gives `a` here and leaves `$b` to be read as a variable.
   */
  plain: RegExp;
  escape: RegExp;
  escapeInQuotes?: RegExp;
  quotes: Quote[];
  /** Its groups hold the variable's name; without one the value can't be known. */
  variable: RegExp;
  /** Opens inner commands. */
  code?: RegExp;
  codeInQuotes?: RegExp;
  /** A group stands where one stream is only joined to another. */
  redirection: RegExp;
  /** Between commands. */
  sign: RegExp;
}

/**
 * The patterns are sticky because `take` moves the reader by the length of the match. A match
 * found further on would put it in the wrong place.
 */
const SYNTAX: Record<Exclude<Shell, 'powershell'>, Syntax> = {
  cmd: {
    gap: /(?:[^\S\n]|[,;]|\^\n)+/y,
    ends: /[\s,;|&<>]/y,
    plain: /[^\s"%!^()|&<>,;]+/y,
    escape: /\^([\s\S])/y,
    // A quote that is not closed ends with its line.
    quotes: [{ opens: /"/y, ends: /"|(?=\n)|$/y, text: /[^"%!\n]+|[%!]/y, expands: true }],
    variable:
      /%([^%\s:"]{1,200})%|%[^%\s:"]{1,200}:[^%\n]{1,200}%|%%?(?:~[a-z]*)?(?:\d|[a-z](?!\w))|!\w{1,200}!/iy,
    redirection: /\d?(?:>>?|<)(&\d)?/y,
    sign: /&&|\|\||[|&\n]/y,
  },
  sh: {
    gap: /(?:[^\S\n]|\\\n|#[^\n]*)+/y,
    ends: /[\s;|&<>)]/y,
    plain: /[^\s'"`\\$(){;|&<>]+/y,
    escape: /\\([\s\S])/y,
    escapeInQuotes: /\\([$`"\\\n])/y,
    quotes: [
      { opens: /'/y, ends: /'/y, text: /[^']+/y },
      { opens: /"/y, ends: /"/y, text: /[^"$`\\]+|[$\\]/y, expands: true },
    ],
    // A list in braces stands for several words.
    variable: /\$(?:\{(\w+)\}|(\w+)|\{[^}\n]{1,200}\}|[?$!#@*-])|\{[^\s{}]{0,200},[^\s{}]{0,200}\}/y,
    code: /\$?\(|`/y,
    codeInQuotes: /\$\(|`/y,
    redirection: /(?:\d|&)?(?:>[>|]?|<<<|<<-?|<>?)(&(?:\d|-))?&?/y,
    sign: /&&|\|\||;;?|[|&\n)]/y,
  },
};

/**
 * One object is changed by all the functions below. A `take` that matches has already moved `at`,
 * so the order of the attempts matters.
 */
interface Reader extends PlainReader {
  shell: keyof typeof SYNTAX;
  syntax: Syntax;
  /** Ends the inner commands that are being read. */
  closer: string;
  /** Here-documents that begin on the next line. */
  documents: { command: Command; end: string }[];
}

export function readWords(line: string, shell: keyof typeof SYNTAX): Statement[] {
  if (line.length > LONGEST_LINE) throw new UnreadableLine();
  const text = line.replaceAll('\r\n', '\n');
  return readStatements({ text, at: 0, depth: 0, shell, syntax: SYNTAX[shell], closer: '', documents: [] });
}

const isAtEnd = ({ text, at }: Reader) => at >= text.length;

/**
 * Ends at the closer, which readSign has then consumed. At the top level the closer is empty, as
 * is the sign at the end of the text, so the same comparison ends both.
 */
function readStatements(reader: Reader): Statement[] {
  return readInner(reader, () => {
    const statements: Statement[] = [];
    let isPiped = false;
    for (;;) {
      for (const statement of readStatement(reader)) {
        const last = statements.at(-1);
        if (isPiped && statement.kind === 'pipeline' && last?.kind === 'pipeline') {
          last.commands.push(...statement.commands);
        } else statements.push(statement);
        // Reset only once a statement was read. In `a |` followed by a line break and `b`, the
        // empty statement between them leaves the pipe open.
        isPiped = false;
      }
      const sign = readSign(reader);
      if (sign === reader.closer) return statements;
      // The text ran out inside a group whose closer never came.
      if (!sign) throw new UnreadableLine();
      // `||` leaves no such mark, so what follows it is listed like any other statement.
      if (sign === '&&') statements.push({ kind: 'success' });
      // The next command of a pipeline may stand on the next line.
      isPiped = sign === '|' || (isPiped && sign === '\n');
    }
  });
}

/** What stands between two commands; empty at the end of the line. */
function readSign(reader: Reader): string {
  if (isAtEnd(reader)) return '';
  // Must come before the sign pattern, which knows neither the backtick in sh nor `)` in cmd.
  if (reader.text[reader.at] === reader.closer) return reader.text[reader.at++]!;
  const sign = take(reader, reader.syntax.sign)?.[0];
  if (!sign) throw new UnreadableLine();
  // The bodies start right behind this line break and must be skipped before the next statement is
  // read, or their lines would pass for commands.
  if (sign === '\n') readDocuments(reader);
  return sign;
}

const isAtSign = (reader: Reader) =>
  isAtEnd(reader) || reader.text[reader.at] === reader.closer || isAt(reader, reader.syntax.sign);

const IF = /@?if\s+(?:(?:\/i|not)\s+)*(?:(?:exist|defined|errorlevel)\s+)?/iy;
const COMPARISON = /\s*(?:==|equ|neq|lss|leq|gtr|geq)\s*/iy;
const FUNCTION = /(?:function\s+)?[\w-]+\s*\(\)\s*/y;
/**
 * The values in the brackets are skipped, not kept, and the lookahead leaves the body untouched
 * for readStatement.
 */
const FOR = /@?for\s[^()\n]{0,999}\([^)\n]{0,9999}\)\s*do(?=\s|\()/iy;

function readStatement(reader: Reader): Statement[] {
  take(reader, reader.syntax.gap);
  if (reader.shell === 'sh') {
    // What a function does counts where it stands.
    take(reader, FUNCTION);
    // A subshell such as `(rm x)` needs no case of its own: readWord makes it a `commands`
    // expression, which becomes the program.
    return readSimple(reader);
  }
  take(reader, /(?:@|call\s+|\s)+/iy);
  if (take(reader, IF)) return readIf(reader);
  if (take(reader, FOR))
    return [{ kind: 'loop', each: [], body: readInner(reader, () => readStatement(reader)) }];
  return take(reader, /\(/y) ? readGroup(reader, ')') : readSimple(reader);
}

/**
 * Expects the opening sign to be taken already. The outer closer is put back so that groups can
 * nest; after a throw it isn't, but then the whole reading is given up.
 */
function readGroup(reader: Reader, closer: string): Statement[] {
  const outer = reader.closer;
  reader.closer = closer;
  const statements = readStatements(reader);
  reader.closer = outer;
  return statements;
}

function readIf(reader: Reader): Statement[] {
  // The stop matters for `"a"== "b"`: the word ends before `==`, and the second readWord takes
  // `"b"`. Otherwise `"b"` would be read as the program of the body.
  readWord(reader, COMPARISON);
  if (take(reader, COMPARISON)) readWord(reader);
  const body = () => readInner(reader, () => readStatement(reader));
  const ways = [body()];
  // Without brackets the rest of the line belongs to the first command.
  const isSure = reader.text[reader.at - 1] === ')' && take(reader, /\s*else(?=\s|\()/iy) !== null;
  if (isSure) ways.push(body());
  return [{ kind: 'ways', ways, isSure }];
}

function readSimple(reader: Reader): Statement[] {
  const command: Command = { args: [], writes: [], reads: [] };
  for (;;) {
    take(reader, reader.syntax.gap);
    // Tried before a word, because the digit in `2>x` would otherwise become an argument. It may
    // also stand in front of the program.
    if (readRedirection(reader, command)) continue;
    if (isAtSign(reader)) break;
    const value = readWord(reader);
    if (command.program) command.args.push({ written: value.written, value });
    else if (reader.shell !== 'sh' || !LEADING.test(value.written)) command.program = value;
  }
  const { program, writes, reads } = command;
  // A redirection without a program still counts, since `> x` alone writes a file.
  return program || writes.length > 0 || reads.length > 0 ? [{ kind: 'pipeline', commands: [command] }] : [];
}

/** Words in front of a program's name. */
const LEADING = /^(?:!|\{|if|then|elif|else|while|until|do|time)$/;

function readRedirection(reader: Reader, command: Command): boolean {
  const found = take(reader, reader.syntax.redirection);
  if (!found) return false;
  // For `2>&1` the group holds `&1` and no file name follows. The name hides the imported `joined`
  // within this function.
  const [sign, joined] = found;
  take(reader, reader.syntax.gap);
  if (joined || isAtSign(reader)) return true;
  const word = readWord(reader);
  // This also catches `<>`, which opens a file for both.
  if (sign.includes('>')) command.writes.push(word);
  else if (sign === '<<' || sign === '<<-') reader.documents.push({ command, end: plainText(word) });
  else if (sign === '<<<') command.input = plainText(word);
  else command.reads.push(word);
  return true;
}

const plainText = (word: Expression) => (word.kind === 'text' ? word.text : word.written);

const LINE = /[^\n]*\n?/y;

function readDocuments(reader: Reader): void {
  // `splice(0)` empties the list while handing it over, so no later line break reads a document
  // twice.
  for (const { command, end } of reader.documents.splice(0)) {
    const start = reader.at;
    // The end check is needed because LINE also matches nothing at all. The closing word stays in
    // the input: `cat <<E` with the lines `x` and `E` gets both.
    while (!isAtEnd(reader) && take(reader, LINE)?.[0].trim() !== end);
    command.input = reader.text.slice(start, reader.at);
  }
}

function readWord(reader: Reader, stop?: RegExp): Expression {
  const start = reader.at;
  const parts: Expression[] = [];
  const isQuoted = isAt(reader, /['"]/y);
  // Takes at least one part even where the word could end at once, so that callers in a loop move
  // on.
  do readPart(reader, parts);
  while (!isAtEnd(reader) && !endsWord(reader) && !(stop && isAt(reader, stop)));
  const written = reader.text.slice(start, reader.at);
  // `"a b"c` becomes the text `a bc`, while `written` keeps the quotes. Only the first character
  // decides `isQuoted`.
  return { ...joined(parts), ...(isQuoted && { isQuoted }), written };
}

const endsWord = (reader: Reader) =>
  reader.text[reader.at] === reader.closer || isAt(reader, reader.syntax.ends);

function readPart(reader: Reader, parts: Expression[]): void {
  const { syntax } = reader;
  // The search itself moves the reader behind the opening quote.
  const quote = syntax.quotes.find(({ opens }) => take(reader, opens));
  if (quote) {
    readQuoted(reader, parts, quote);
    return;
  }
  const plain = take(reader, syntax.plain);
  if (plain) addText(parts, plain[0]);
  else if (!readEscape(reader, parts, syntax.escape) && !readReplaced(reader, parts, syntax.code)) {
    // Last resort for a character that opens nothing here, such as a lone `%` in cmd. It keeps the
    // reader moving.
    addText(parts, reader.text[reader.at++]!);
  }
}

function readQuoted(reader: Reader, parts: Expression[], quote: Quote): void {
  addText(parts, '');
  // In cmd the end may match without taking anything, at a line break or the end of the text. An
  // open quote in sh gets as far as the throw.
  while (!take(reader, quote.ends)) {
    if (isAtEnd(reader)) throw new UnreadableLine();
    if (quote.expands) {
      // Must come before the text pattern, which would take the backslash of `"\$x"` alone and
      // leave `$x` to be read as a variable.
      if (readEscape(reader, parts, reader.syntax.escapeInQuotes)) continue;
      if (readReplaced(reader, parts, reader.syntax.codeInQuotes)) continue;
    }
    const text = take(reader, quote.text);
    if (!text) throw new UnreadableLine();
    addText(parts, text[0]);
  }
}

function readEscape(reader: Reader, parts: Expression[], pattern?: RegExp): boolean {
  const found = pattern && take(reader, pattern);
  if (!found) return false;
  // An escaped line break vanishes, as it only continues the line; any other character loses its
  // special meaning, so `a\ b` stays one word.
  addText(parts, found[1] === '\n' ? '' : found[1]!);
  return true;
}

/** A variable, or commands whose output takes their place. */
function readReplaced(reader: Reader, parts: Expression[], opensCode?: RegExp): boolean {
  const start = reader.at;
  const variable = take(reader, reader.syntax.variable);
  if (variable) {
    // Forms without a group, such as `$?` or `%x:a=b%`, get no name.
    parts.push({ kind: 'variable', name: variable[1] ?? variable[2], written: variable[0] });
    return true;
  }
  const opening = opensCode && take(reader, opensCode);
  if (!opening) return false;
  const statements = readGroup(reader, opening[0] === '`' ? '`' : ')');
  parts.push({ kind: 'commands', statements, written: reader.text.slice(start, reader.at) });
  return true;
}
