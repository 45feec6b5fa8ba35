// Reads a command line as PowerShell does.
import {
  type Argument,
  addText,
  type Block,
  type Command,
  type Expression,
  isAt,
  joined,
  LONGEST_LINE,
  type Parameter,
  type Reader,
  readInner,
  type Statement,
  take,
  UnreadableLine,
} from './syntax-tree';

/** To its very end: a line of number signs must not be read in every way in which it makes several comments. */
const COMMENT = String.raw`#[^\n]*(?![^\n])|<#(?:(?!#>)[\s\S])*(?:#>|$)`;
/** Between words. */
const BLANK = String.raw`(?:[^\S\n]|${'`'}\n|${COMMENT})`;
/** Where a line break doesn't end anything. */
const ANY_BLANK = String.raw`(?:\s|${'`'}\n|${COMMENT})`;
const at = (source: string, flags = 'iy') => new RegExp(source, flags);

/**
 * Stays within the line: a line break counts here only behind a backtick or inside a block
 * comment.
 */
const GAP = at(`${BLANK}+`);
const WIDE_GAP = at(`${ANY_BLANK}+`);
/**
 * Swallows `||` too, so the two sides of `a || b` become plain neighbours. `&&` is left out
 * because readStatements turns it into a statement of its own.
 */
const BETWEEN_STATEMENTS = at(`(?:${ANY_BLANK}|;|\\|\\|)+`);
/** Ends a word of a command. */
const WORD_END = /[\s{}();,|&]|$/y;
/**
 * A single `|` ends a command but is missing from STATEMENT_END, since the pipeline goes on behind
 * it. There only `||` counts, along with the `]` that closes an index.
 */
const COMMAND_END = /[\n;|&)}]|$/y;
const STATEMENT_END = /[\n;&)}\]]|\|\||$/y;

/**
 * Throws UnreadableLine for a line that is too long or that the grammar here doesn't cover. Line
 * breaks are made uniform first, because the patterns know `\n` alone; positions and `written`
 * texts therefore refer to the changed text.
 */
export function readPowerShell(line: string): Block {
  if (line.length > LONGEST_LINE) throw new UnreadableLine();
  const reader: Reader = { text: line.replaceAll('\r\n', '\n'), at: 0, depth: 0 };
  return readBlock(reader, '');
}

/** What is read from `start` on, with how it stands in the line. */
const since = <Part extends object>({ text, at: end }: Reader, start: number, part: Part) =>
  Object.assign(part, { written: text.slice(start, end) });

/**
 * For what the grammar demands at this point; optional parts go through `take` directly, whose
 * result may be ignored.
 */
function expect(reader: Reader, pattern: RegExp): RegExpExecArray {
  const found = take(reader, pattern);
  if (!found) throw new UnreadableLine();
  return found;
}

/**
 * Steps over the closer when it finds it, so callers go on behind the bracket. An empty closer
 * stands for the end of the whole text; with any other one, reaching that end means an unclosed
 * bracket and throws.
 */
function ends(reader: Reader, closer: string): boolean {
  if (reader.at >= reader.text.length) {
    if (closer) throw new UnreadableLine();
    return true;
  }
  if (!closer || reader.text[reader.at] !== closer) return false;
  reader.at += 1;
  return true;
}

/**
 * Reads up to and including `closer`. Separators are taken before the closer is looked for, so
 * that `a; )` ends properly instead of asking for another statement.
 */
function readStatements(reader: Reader, closer: string): Statement[] {
  return readInner(reader, () => {
    const statements: Statement[] = [];
    for (;;) {
      take(reader, BETWEEN_STATEMENTS);
      if (ends(reader, closer)) return statements;
      // `a && b` becomes three statements: a, `success`, b.
      if (take(reader, /&&/y)) statements.push({ kind: 'success' });
      else for (const statement of readStatement(reader)) statements.push(statement);
    }
  });
}

/**
 * The bracket is only looked at, because readParameters expects to take it itself.
 */
const PARAMETERS = /param\s*(?=\()/iy;
/** Parts of a block that run one after the other. */
const PHASE = /(?:begin|process|end|clean|dynamicparam)\s*(?=\{)/iy;

/** Behind its opening bracket. */
function readBlock(reader: Reader, closer: string): Block {
  // The block's `written` begins behind the opening bracket but includes the closing one, as
  // readStatements has already moved past it.
  const start = reader.at;
  take(reader, BETWEEN_STATEMENTS);
  // Attributes in front of `param` have to be stepped over, or PARAMETERS would not match and the
  // parameters would be read as a command.
  while (isAt(reader, /\[\s*CmdletBinding/iy)) {
    readType(reader);
    take(reader, BETWEEN_STATEMENTS);
  }
  const parameters = take(reader, PARAMETERS) ? readParameters(reader) : [];
  const statements = readStatements(reader, closer);
  return since(reader, start, { parameters, statements });
}

/**
 * The brace may stand on a later line than the word it belongs to.
 */
const OPENS_BLOCK = at(`${ANY_BLANK}*\\{`);

function readOwnBlock(reader: Reader): Block {
  expect(reader, OPENS_BLOCK);
  return readBlock(reader, '}');
}

const OPENS_BRACKET = at(`${ANY_BLANK}*\\(`);

function readInBrackets(reader: Reader): Statement[] {
  expect(reader, OPENS_BRACKET);
  return readStatements(reader, ')');
}

/**
 * Keeps the statements of a test apart from those of a body, though both run: a command within the
 * brackets of `if (…)` is still read as a command.
 */
const condition = (statements: Statement[]): Statement => ({ kind: 'condition', statements });
const readCondition = (reader: Reader) => condition(readInBrackets(reader));

/** `($a, [int]$b = 1)` */
function readParameters(reader: Reader): Parameter[] {
  expect(reader, OPENS_BRACKET);
  const parameters: Parameter[] = [];
  for (;;) {
    take(reader, WIDE_GAP);
    if (take(reader, /\)/y)) return parameters;
    // Several types and attributes may stand before one name; they are read to find their ends and
    // then dropped.
    while (isAt(reader, /\[/y)) {
      readType(reader);
      take(reader, WIDE_GAP);
    }
    const [, inBraces, name] = expect(reader, VARIABLE);
    take(reader, WIDE_GAP);
    // Without lists, as a comma ends the default value here: `($a = 1, $b)` has two parameters,
    // not one whose default is a list.
    const value = take(reader, /=/y) ? readExpression(reader, false) : undefined;
    parameters.push({ name: inBraces ?? name ?? '', value });
    take(reader, WIDE_GAP);
    take(reader, /,/y);
  }
}

/** A type or an attribute, in its brackets. */
function readType(reader: Reader): string {
  const start = reader.at;
  expect(reader, /\[/y);
  // Counts brackets until the first one is closed: `[int[]]` goes 1, 2, 1, 0. Quoted texts are
  // read as a whole, so a bracket within them, as in `[ValidateSet('a]')]`, doesn't count.
  for (let open = 1; open > 0; ) {
    take(reader, /[^[\]'"]+/y);
    const quote = isAt(reader, /['"]/y);
    if (quote) readString(reader);
    else open += expect(reader, /[[\]]/y)[0] === '[' ? 1 : -1;
  }
  return reader.text.slice(start, reader.at);
}

/**
 * Such a word may follow on a later line. What must come behind it keeps `elseif` from being taken
 * for `else`, and a command such as `elsewhere` from being taken for either.
 */
const otherwise = (word: string) => at(`${ANY_BLANK}*${word}(?=[\\s({[]|$)`);
const ELSE_IF = otherwise('elseif');
const ELSE = otherwise('else');
const CATCH = otherwise('catch');
const FINALLY = otherwise('finally');
const CASE_END = at(`${ANY_BLANK}*\\}`);

/** Statements that begin with a word of their own. */
const KEYWORDS: Record<string, (reader: Reader) => Statement[]> = {
  // The first test is certain to run and so stands before the ways; a later one runs only if those
  // before it failed, so it opens its own way. `if (a) {b} elseif (c) {d}` gives condition a, then
  // the ways [b] and [condition c, d]. With an `else` one of the ways must be taken, which
  // `isSure` says.
  if(reader) {
    const first = readCondition(reader);
    const ways = [readOwnBlock(reader).statements];
    while (take(reader, ELSE_IF)) ways.push([readCondition(reader), ...readOwnBlock(reader).statements]);
    const isSure = take(reader, ELSE) !== null;
    if (isSure) ways.push(readOwnBlock(reader).statements);
    return [first, { kind: 'ways', ways, isSure }];
  },
  // The test belongs to the body because it runs again in each round.
  while(reader) {
    return [{ kind: 'loop', each: [], body: [readCondition(reader), ...readOwnBlock(reader).statements] }];
  },
  // As with `while`, but the test comes last, since the body runs once before it.
  do(reader) {
    const { statements } = readOwnBlock(reader);
    expect(reader, at(`${ANY_BLANK}*(?:while|until)`));
    return [{ kind: 'loop', each: [], body: [...statements, readCondition(reader)] }];
  },
  // Splits the brackets at their semicolons; parts that are missing, as in `for (;;)`, become
  // empty. The first part runs once before the loop, while the test opens the body and the third
  // part closes it, in the order in which they run.
  for(reader) {
    expect(reader, OPENS_BRACKET);
    const parts: Statement[][] = [[]];
    while (!take(reader, at(`${ANY_BLANK}*\\)`))) {
      take(reader, WIDE_GAP);
      if (take(reader, /;/y)) parts.push([]);
      else parts.at(-1)!.push(...readStatement(reader));
    }
    const [first = [], test = [], after = []] = parts;
    const body = [condition(test), ...readOwnBlock(reader).statements, condition(after)];
    return [condition(first), { kind: 'loop', each: [], body }];
  },
  // The bracket is taken by hand because the variable and `in` come before the statements that
  // give the values; readStatements then takes the closing one.
  foreach(reader) {
    expect(reader, OPENS_BRACKET);
    take(reader, WIDE_GAP);
    const [, inBraces, name] = expect(reader, VARIABLE);
    expect(reader, at(`${ANY_BLANK}*in(?=[\\s($@'"])`));
    const each = readStatements(reader, ')');
    return [{ kind: 'loop', variable: inBraces ?? name, each, body: readOwnBlock(reader).statements }];
  },
  // Counts as a loop, since a list of values is gone through one by one, each under the name `_`.
  // The labels of the cases are read and dropped: `switch ($x) { 1 { a } default { b } }` gives
  // the ways [a] and [b], none of them certain.
  switch(reader) {
    while (take(reader, at(`${ANY_BLANK}*-(?:regex|wildcard|exact|casesensitive|parallel)`)));
    const isFile = take(reader, at(`${ANY_BLANK}*-file`));
    take(reader, WIDE_GAP);
    // Behind `-file` stands a bare word or value without brackets; otherwise the values are
    // statements in brackets.
    const each = isFile ? [valueAlone(readValue(reader))] : readInBrackets(reader);
    expect(reader, OPENS_BLOCK);
    const ways: Statement[][] = [];
    while (!take(reader, CASE_END)) {
      take(reader, BETWEEN_STATEMENTS);
      readValue(reader);
      ways.push(readOwnBlock(reader).statements);
      take(reader, BETWEEN_STATEMENTS);
    }
    return [{ kind: 'loop', variable: '_', each, body: [{ kind: 'ways', ways, isSure: false }] }];
  },
  // The body is taken as running in full, each `catch` is a way that may or may not be taken, and
  // `finally` follows as plain statements because it runs in either case.
  try(reader) {
    const { statements } = readOwnBlock(reader);
    while (take(reader, CATCH)) {
      take(reader, WIDE_GAP);
      while (isAt(reader, /\[/y)) {
        readType(reader);
        // One `catch` may name several types with commas between them.
        take(reader, at(`(?:${ANY_BLANK}|,)+`));
      }
      statements.push({ kind: 'ways', ways: [readOwnBlock(reader).statements], isSure: false });
    }
    if (take(reader, FINALLY)) statements.push(...readOwnBlock(reader).statements);
    return statements;
  },
  // Runs only if something fails, hence a way that isn't sure. The type in front of its block is
  // optional.
  trap(reader) {
    take(reader, WIDE_GAP);
    if (isAt(reader, /\[/y)) readType(reader);
    return [{ kind: 'ways', ways: [readOwnBlock(reader).statements], isSure: false }];
  },
  function: readFunction,
  filter: readFunction,
  return: readResult,
  exit: readResult,
  throw: readResult,
  break: readResult,
  continue: readResult,
};

/**
 * Parameters may stand in brackets behind the name or in a `param` within the block; both are put
 * together, those in brackets first. A scope is cut off the name, so `global:rm` is known as `rm`.
 */
function readFunction(reader: Reader): Statement[] {
  take(reader, WIDE_GAP);
  const [name] = expect(reader, /[^\s{}();,|&'"$]+/y);
  const parameters = isAt(reader, OPENS_BRACKET) ? readParameters(reader) : [];
  const block = readOwnBlock(reader);
  const own = { ...block, parameters: [...parameters, ...block.parameters] };
  return [{ kind: 'function', name: name.replace(/^(?:global|script|local|private):/i, ''), block: own }];
}

const THIS: Expression = { kind: 'variable', name: 'this', written: '$this' };
const MODIFIERS = /(?:(?:hidden|static)\s+)+/iy;
/**
 * Takes the opening bracket as well, since readGiven starts behind it.
 */
const OF_BASE = at(`${ANY_BLANK}*:\\s*base\\s*\\(`);

/** An object counts as a table that its constructor hands over; methods are functions named `.method` or `class::method`. */
function readClass(reader: Reader, name: string): Statement[] {
  // One array shared by the tables of all constructors. It is filled as fields turn up further
  // down, so even a constructor made before them knows every field in the end; copying it would
  // lose those.
  const entries: [Expression, Statement[]][] = [];
  const object: Parameter = { name: 'this', value: { kind: 'table', entries, written: '' } };
  // The object arrives as a last parameter with the table as its default value, and the added last
  // statement hands it back, so that `Name::new` yields the object.
  const asConstructor = (block: Block): Statement => ({
    kind: 'function',
    name: `${name}::new`,
    block: {
      ...block,
      parameters: [...block.parameters, object],
      statements: [...block.statements, valueAlone(THIS)],
    },
  });
  // One without parameters is there from the start; those that the class declares are added beside
  // it.
  const methods = [asConstructor({ parameters: [], statements: [], written: '' })];
  for (;;) {
    take(reader, BETWEEN_STATEMENTS);
    if (ends(reader, '}')) return methods;
    const isStatic = /static/i.test(take(reader, MODIFIERS)?.[0] ?? '');
    while (isAt(reader, /\[/y)) {
      readType(reader);
      take(reader, WIDE_GAP);
    }
    const field = take(reader, VARIABLE);
    // A field without a value leaves no entry. In `[int]$n = 1` the key is the text `n`, without
    // its dollar sign.
    if (field) {
      const key: Expression = { kind: 'text', text: field[2] ?? '', written: field[0] };
      if (take(reader, ASSIGNS)) entries.push([key, readStatement(reader)]);
      continue;
    }
    const [method] = expect(reader, MEMBER_NAME);
    const parameters = readParameters(reader);
    // What the base constructor is given is read to get past it and then dropped.
    if (take(reader, OF_BASE)) readGiven(reader);
    const block = { ...readOwnBlock(reader), parameters };
    // Names are compared without regard to case, as PowerShell does; a method called like its
    // class is a constructor.
    if (method.toLowerCase() === name.toLowerCase()) methods.push(asConstructor(block));
    else methods.push({ kind: 'function', name: `${isStatic ? `${name}::` : '.'}${method}`, block });
  }
}

/** What follows such a word is a command of its own. */
function readResult(reader: Reader): Statement[] {
  // Not past a line break: what stands on the line after a bare `return` is a statement of its
  // own.
  take(reader, GAP);
  return isAt(reader, STATEMENT_END) ? [] : readPipeline(reader);
}

/**
 * The part behind the word makes the order of the names irrelevant: `for` fails on `foreach`, and
 * the longer name is tried next. It is tested only where a statement begins, so in `ls | foreach {
 * … }` the word is the name of a command.
 */
const KEYWORD = at(`(${Object.keys(KEYWORDS).join('|')})(?=[\\s({;|&)}]|$)`);
/**
 * Takes the opening brace too, so readClass begins inside the body.
 */
const CLASS = /class\s+([\p{L}\p{N}_]+)\s*(?::[^{}]*)?\{/iuy;
const ENUM = /enum\s+[\p{L}\p{N}_]+\s*(?::[^{}]*)?\{[^{}]*\}/iuy;
const NAMESPACE = /using\s+(?:namespace|module|assembly)\s[^\n;]*/iy;

/**
 * A pair of these signs must stay for readStatements to find.
 */
const IN_BACKGROUND = /&(?!&)/y;

/**
 * Tries the forms that begin with a word before it falls back to a pipeline. Labels such as
 * `:outer` are skipped, and an enum or a `using` gives no statements. Whatever is left before the
 * statement's end makes the line unreadable: `1 2` throws at the 2.
 */
function readStatement(reader: Reader): Statement[] {
  take(reader, /:\w+\s+(?=(?:for|foreach|while|do|switch)\b)/iy);
  const ofClass = take(reader, CLASS);
  if (ofClass) return readClass(reader, ofClass[1]!);
  if (take(reader, ENUM) || take(reader, NAMESPACE)) return [];
  if (take(reader, PHASE)) return readOwnBlock(reader).statements;
  const keyword = take(reader, KEYWORD);
  const statements = keyword ? KEYWORDS[keyword[1]!.toLowerCase()]!(reader) : readPipeline(reader);
  // Behind a closing brace the next statement may follow without a separator, as in `if ($a) { b }
  // c`. A `do` ends with the bracket of its test and so is named separately.
  const isClosed = keyword && (reader.text[reader.at - 1] === '}' || /do/i.test(keyword[1]!));
  take(reader, GAP);
  if (!isClosed && !isAt(reader, STATEMENT_END)) throw new UnreadableLine();
  take(reader, IN_BACKGROUND);
  return statements;
}

/**
 * A command without a program: the value is its sole argument. readPipeline builds the same shape
 * for a value that opens a pipeline.
 */
const valueAlone = (value: Expression): Statement => ({
  kind: 'pipeline',
  commands: [{ args: [{ written: value.written, value }], writes: [], reads: [] }],
});

/** A number that isn't the beginning of a program's name, such as 7z. */
const NUMBER =
  /[-+]?(?:0x[\da-f]+|\d+(?:\.\d+)?(?:e[-+]?\d+)?|\.\d+)(?:[kmgtp]b|[dlu])?(?=[\s;|&(){},*/%=<>\]?:]|[-+](?=[\d\s$(+-])|\.\.|$)/iy;
/** What computes something and starts no program. */
const EXPRESSION = at(
  `[$('"{\\u2018-\\u201e]|@[({'"\\u2018-\\u201e]|\\[[a-z\\u0080-\\uffff]|!\\s*[!($[\\-'"]|,|[-+]{1,2}[($]|-(?:b?not|[ci]?split|join)(?![\\w-])|${NUMBER.source}`,
);
/**
 * The group holds what stands before the equals sign: `+` for `+=`, nothing for a plain `=`. A
 * line break is allowed behind the sign but not in front.
 */
const ASSIGNS = at(`${BLANK}*([-+*/%]|\\?\\?)?=(?!=)${ANY_BLANK}*`);
/**
 * A pipe may open the next line, so a line break before it doesn't end the pipeline.
 */
const PIPE = at(`${ANY_BLANK}*\\|(?!\\|)${ANY_BLANK}*`);

/**
 * The beginning decides between a value and a command; behind a pipe a command is read in either
 * case.
 */
function readPipeline(reader: Reader): Statement[] {
  const commands: Command[] = [];
  if (isAt(reader, EXPRESSION)) {
    const value = readExpression(reader);
    const assigns = take(reader, ASSIGNS);
    if (assigns) {
      // A whole statement stands on the right, so `$a = ls | sort` assigns the result of both
      // commands, and `$a = if …` works too.
      const from = readInner(reader, () => readStatement(reader));
      return [{ kind: 'assignment', to: value, operator: assigns[1] ?? '', from }];
    }
    const command: Command = { args: [{ written: value.written, value }], writes: [], reads: [] };
    // A value can be sent to a file without a program: `'x' > a.txt` writes to a.txt.
    while (readRedirection(reader, command));
    commands.push(command);
  } else commands.push(readCommand(reader));
  while (take(reader, PIPE)) commands.push(readCommand(reader));
  return [{ kind: 'pipeline', commands }];
}

/**
 * The dot counts as a call only before a blank, a bracket, a variable, a quote or `&`; in
 * `.\run.ps1` it is part of the name.
 */
const CALL = /(?:&(?!&)|\.(?=[\s({$'"&]))\s*/y;

function readCommand(reader: Reader): Command {
  const call = take(reader, CALL);
  // Catches a missing command, as behind the pipe in `a |`.
  if (isAt(reader, COMMAND_END)) throw new UnreadableLine();
  const command: Command = { program: readItem(reader), args: [], writes: [], reads: [] };
  if (call?.[0].startsWith('.')) command.isDotted = true;
  for (;;) {
    take(reader, GAP);
    // Has to come before the arguments, because readWord would take the `2>` of `2>&1` for plain
    // text.
    if (readRedirection(reader, command)) continue;
    if (isAt(reader, COMMAND_END)) return command;
    command.args.push(readArgument(reader));
  }
}

const REDIRECTION = at(`${BLANK}*(?:[\\d*]?>>?(?:&\\d|${BLANK}*)|<)`);

function readRedirection(reader: Reader, { writes }: Command): boolean {
  const found = take(reader, REDIRECTION);
  if (!found) return false;
  // Reading from a file with `<` isn't supported, so the line counts as unreadable. `2>&1` joins
  // two streams and writes no file; `2> log` adds `log` to the writes.
  if (found[0].endsWith('<')) throw new UnreadableLine();
  if (!found[0].includes('&')) writes.push(readItem(reader));
  return true;
}

/** From here on the line stands as it is, up to a pipe. */
const VERBATIM = /--%([^\n|]*)/y;
/** Typographic dashes count as plain ones. */
const NAMED = /[-\u2013-\u2015]([\p{L}_?][^\s{}();,|&.[:'"\u2018-\u201e]*)(?!['"\u2018-\u201e])(:\s*)?/uy;

function readArgument(reader: Reader): Argument {
  const start = reader.at;
  const verbatim = take(reader, VERBATIM);
  if (verbatim) {
    const [written, text = ''] = verbatim;
    return { written, value: { kind: 'text', text: text.trim(), written } };
  }
  // A value belongs to a parameter only behind a colon: `-Path:x` is one argument, while `-Path x`
  // is two, the first without a value. A number such as `-1` isn't a name and is read as a value.
  const named = take(reader, NAMED);
  if (!named) {
    const value = readValue(reader);
    return { written: value.written, value };
  }
  const [, parameter, hasValue] = named;
  return since(reader, start, { parameter, value: hasValue ? readValue(reader) : undefined });
}

/**
 * The line may break behind a comma but not before it.
 */
const COMMA = at(`${BLANK}*,${ANY_BLANK}*`);

/** One word of a command, or several with commas between them. */
function readValue(reader: Reader): Expression {
  const start = reader.at;
  const items = [readItem(reader)];
  while (take(reader, COMMA)) items.push(readItem(reader));
  return items.length === 1 ? items[0]! : since(reader, start, { kind: 'list', items });
}

const QUOTE = /@?['"\u2018-\u201e]/y;
const BRACKET = /[$@]?\(|@?\{/y;
const SPLATTED = /@([\p{L}\p{N}_]+)/uy;
/**
 * A dot counts only if a name, a variable, a quote or a bracket follows, so a dot at the end of a
 * word isn't the beginning of a member.
 */
const MEMBER = /\??(?:\.(?=[\p{L}_'"$(])|::(?=[\p{L}_'"$(]))|\??\[/uy;

function readItem(reader: Reader): Expression {
  const start = reader.at;
  // Round and curly brackets end a word but may also open a value, so they are let through to the
  // next step.
  if (isAt(reader, WORD_END) && !isAt(reader, /[({]/y)) throw new UnreadableLine();
  if (isAt(reader, QUOTE) || isAt(reader, BRACKET)) return readMembers(reader, readOperand(reader), start);
  const splatted = take(reader, SPLATTED);
  if (splatted) return { kind: 'variable', name: splatted[1], isSplatted: true, written: splatted[0] };
  const variable = take(reader, VARIABLE);
  if (variable) {
    // `$a` and `$a.Name` stand on their own, but in `$dir\x` the variable is only the beginning of
    // a word. Then the reader goes back to the start and readWord takes the variable in as one
    // part.
    const isWhole = isAt(reader, WORD_END) || isAt(reader, MEMBER);
    if (isWhole) return readMembers(reader, variableOf(variable), start);
    reader.at = start;
  }
  return readWord(reader);
}

const PLAIN = /[^\s'"\u2018-\u201e`$(){};,|&]+/y;

function readWord(reader: Reader): Expression {
  const start = reader.at;
  const parts: Expression[] = [];
  // Goes on until the word ends, so pieces that touch make one word: `C:\"My Dir"\$name` has text,
  // quoted text and a variable in it.
  do {
    const plain = take(reader, PLAIN);
    if (plain) addText(parts, plain[0]);
    else if (isAt(reader, /['"\u2018-\u201e]/y)) {
      const inner = readString(reader);
      // A quoted piece with variables in it hands over its parts, which keeps the word's list
      // flat.
      if (inner.kind === 'joined') parts.push(...inner.parts);
      else addText(parts, inner.text);
    } else readReplaced(reader, parts);
  } while (!isAt(reader, WORD_END));
  return since(reader, start, joined(parts));
}

/**
 * The first group is a name in braces, the second a plain one with its scope or drive, such as
 * `env:TEMP`. In `$a::b` the name is `a`, since a letter must follow the single colon.
 */
const VARIABLE = /\$(?:\{([^}\n]{1,200})\}|((?:\w+:)?[\p{L}\p{N}_]+|[?^$]))/uy;
/** What a letter behind the escape character stands for. */
const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t', '\n': '' };

const variableOf = ([written, inBraces, name]: RegExpExecArray): Expression => ({
  kind: 'variable',
  name: inBraces ?? name,
  written,
});

/** What means something within a text: an escape, a variable, commands. */
function readReplaced(reader: Reader, parts: Expression[]): void {
  const start = reader.at;
  const escaped = take(reader, /`([\s\S])/y);
  if (escaped) {
    // An unknown letter stands for itself. An escaped line break stands for an empty text, which
    // `??` keeps and `||` would not.
    addText(parts, ESCAPED[escaped[1]!] ?? escaped[1]!);
    return;
  }
  const variable = take(reader, VARIABLE);
  if (variable) parts.push(variableOf(variable));
  else if (take(reader, /\$\(/y)) {
    const statements = readStatements(reader, ')');
    parts.push(since(reader, start, { kind: 'commands', statements }));
  } else addText(parts, expect(reader, /[\s\S]/y)[0]);
}

/**
 * `ends` is tried before `text`, and what neither matches goes to readReplaced. So a variable is
 * recognised in a text exactly when the `text` pattern leaves out the dollar sign and the
 * backtick.
 */
interface Quote {
  opens: RegExp;
  ends: RegExp;
  /** What stands for itself in between; a first group takes the place of the whole. */
  text: RegExp;
  expands?: true;
}

/** Typographic quotes count as plain ones. */
const SINGLE = String.raw`['\u2018-\u201b]`;
const DOUBLE = String.raw`["\u201c-\u201e]`;
/**
 * Before a closing quote at a line's start, the last line break belongs to the end and not to the
 * text; the look behind also lets an empty text end right after its opening line. In the short
 * forms a doubled quote doesn't end the text but gives one quote: `'it''s'` reads as it's.
 */
const QUOTES: Quote[] = [
  { opens: at(`@${SINGLE}[^\\S\\n]*\\n`), ends: at(`\\n?(?<=\\n)${SINGLE}@`), text: /\n?[^\n]+|\n/y },
  {
    opens: at(`@${DOUBLE}[^\\S\\n]*\\n`),
    ends: at(`\\n?(?<=\\n)${DOUBLE}@`),
    text: /[^\n$`]+|\n/y,
    expands: true,
  },
  {
    opens: at(SINGLE),
    ends: at(`${SINGLE}(?!${SINGLE})`),
    text: at(`[^'\\u2018-\\u201b]+|(${SINGLE})${SINGLE}`),
  },
  {
    opens: at(DOUBLE),
    ends: at(`${DOUBLE}(?!${DOUBLE})`),
    text: at(`[^"\\u201c-\\u201e$\`]+|(${DOUBLE})${DOUBLE}`),
    expands: true,
  },
];

function readString(reader: Reader): ReturnType<typeof joined> & { written: string; isQuoted: true } {
  const start = reader.at;
  const quote = QUOTES.find(({ opens }) => take(reader, opens));
  if (!quote) throw new UnreadableLine();
  const parts: Expression[] = [];
  while (!take(reader, quote.ends)) {
    // Without this an unclosed quote would have no clear end; it makes the line unreadable.
    if (reader.at >= reader.text.length) throw new UnreadableLine();
    const found = take(reader, quote.text);
    if (found) addText(parts, found[1] ?? found[0]);
    else readReplaced(reader, parts);
  }
  return since(reader, start, { ...joined(parts), isQuoted: true as const });
}

/**
 * What follows an operator decides: `+=` and `??=` are left for ASSIGNS, and `?` and `:` need a
 * blank behind them, which keeps `::` and `?.` for members.
 */
const OPERATOR = at(
  `${BLANK}*(-(?:[ci]?(?:eq|ne|g[te]|l[te]|(?:not)?(?:like|match|contains|in)|replace|split)|and|or|xor|b(?:and|or|xor)|sh[lr]|is(?:not)?|as|join|f)(?![\\w-])|\\.\\.|\\?\\?(?!=)|[?:](?=\\s)|[-+*/%](?!=))${ANY_BLANK}*`,
);

/** Operators are taken in their order: what that mixes up changes no place on the disk. */
function readExpression(reader: Reader, hasLists = true): Expression {
  return readInner(reader, () => {
    take(reader, WIDE_GAP);
    const start = reader.at;
    let left = readList(reader, hasLists);
    for (;;) {
      const operator = take(reader, OPERATOR)?.[1]?.toLowerCase();
      if (!operator) return left;
      const right = readList(reader, hasLists);
      // The result so far becomes the left side: `1 + 2 * 3` is read as (1 + 2) * 3, and each
      // `written` begins at the same start.
      left = since(reader, start, { kind: 'operation', left, operator, right });
    }
  });
}

/**
 * Commas bind tighter than operators here: `1, 2 + 3` is the list of 1 and 2, plus 3. Without
 * `hasLists` the comma is left for the caller.
 */
function readList(reader: Reader, hasLists: boolean): Expression {
  const start = reader.at;
  const items = [readSigned(reader)];
  while (hasLists && take(reader, COMMA)) items.push(readSigned(reader));
  return items.length === 1 ? items[0]! : since(reader, start, { kind: 'list', items });
}

/**
 * A plus or minus right before a digit or a dot is left to NUMBER, so `-1` is a number and not an
 * operation.
 */
const SIGN = at(`(!|,|-(?:b?not|[ci]?split|join)(?![\\w-])|\\+\\+|--|[-+](?![.\\d]))${ANY_BLANK}*`);

function readSigned(reader: Reader): Expression {
  const start = reader.at;
  const sign = take(reader, SIGN);
  if (!sign) return readMembers(reader, readOperand(reader), start);
  const right = readInner(reader, () => readSigned(reader));
  return since(reader, start, { kind: 'operation', operator: sign[1]!.toLowerCase(), right });
}

const OPERAND = at(`${ANY_BLANK}*(?=[$('"{[\\u2018-\\u201e@]|${NUMBER.source})`);

function readOperand(reader: Reader): Expression {
  const start = reader.at;
  if (isAt(reader, QUOTE)) return readString(reader);
  const bracket = take(reader, BRACKET);
  if (bracket) return since(reader, start, readBracket(reader, bracket[0]));
  const variable = take(reader, VARIABLE);
  if (variable) return variableOf(variable);
  if (isAt(reader, /\[/y)) {
    const type = readType(reader);
    // A type in front of a value only turns it into that type.
    if (!isAt(reader, /::/y) && take(reader, OPERAND)) return readInner(reader, () => readSigned(reader));
    return { kind: 'text', text: type, written: type };
  }
  const [number] = expect(reader, NUMBER);
  return { kind: 'text', text: number, written: number };
}

function readBracket(reader: Reader, opening: string) {
  if (opening === '{') return { kind: 'block' as const, block: readBlock(reader, '}') };
  if (opening === '@{') return { kind: 'table' as const, entries: readEntries(reader) };
  // `(…)`, `$(…)` and `@(…)` are treated alike.
  return { kind: 'commands' as const, statements: readStatements(reader, ')') };
}

function readEntries(reader: Reader): [Expression, Statement[]][] {
  const entries: [Expression, Statement[]][] = [];
  for (;;) {
    take(reader, BETWEEN_STATEMENTS);
    if (ends(reader, '}')) return entries;
    // A bare word is a key by itself; quoted texts, variables and the like are read as
    // expressions. The value is a statement, so a command in a table, as in `@{ a = ls }`, is
    // found as well.
    const word = take(reader, /[\p{L}\p{N}_-]+/uy)?.[0];
    const key: Expression = word ? { kind: 'text', text: word, written: word } : readExpression(reader);
    expect(reader, ASSIGNS);
    entries.push([key, readInner(reader, () => readStatement(reader))]);
  }
}

const MEMBER_NAME = /[\p{L}\p{N}_]+/uy;

/** `.Name`, `::Name(…)`, `[0]` and `++` right behind a value. */
function readMembers(reader: Reader, first: Expression, start: number): Expression {
  // Wraps what it has so far at each step: `$a.b[0]` becomes the index 0 of the member b of `$a`.
  // A `++` or `--` ends the chain.
  let of = first;
  for (;;) {
    const counts = take(reader, /\+\+|--/y);
    if (counts) return since(reader, start, { kind: 'operation', left: of, operator: counts[0] });
    const member = take(reader, MEMBER);
    if (!member) return of;
    if (member[0].endsWith('[')) {
      of = since(reader, start, { kind: 'index', of, at: readStatements(reader, ']') });
      continue;
    }
    const word = take(reader, MEMBER_NAME)?.[0];
    const name: Expression = word ? { kind: 'text', text: word, written: word } : readOperand(reader);
    const isBlock = isAt(reader, /\{/y);
    // A block may follow without brackets, as in `.ForEach{ … }`, and is then the one argument.
    // `given` stays undefined for a mere property, while a call without arguments has an empty
    // list.
    const given = isBlock ? [readOperand(reader)] : take(reader, /\(/y) ? readGiven(reader) : undefined;
    of = since(reader, start, { kind: 'member', of, name, given });
  }
}

function readGiven(reader: Reader): Expression[] {
  const given: Expression[] = [];
  for (;;) {
    // Commas are skipped together with the blanks, which is why the arguments themselves are read
    // without lists.
    take(reader, at(`(?:${ANY_BLANK}|,)+`));
    if (ends(reader, ')')) return given;
    given.push(readExpression(reader, false));
  }
}
