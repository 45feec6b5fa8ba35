// What the words of a command say, with everything put in its place that is known.
import { win32 } from 'node:path';
import { innerScope, type Scope, setVariable, valueOfVariable } from './scope';
import type { Expression } from './syntax-tree';
import {
  addField,
  contained,
  type Fields,
  known,
  listOf,
  NOTHING,
  NUMBER,
  ONE_NAME,
  SOME_NAME,
  textOf,
  union,
  unknown,
  type Value,
} from './value';

export function evaluate(expression: Expression, scope: Scope): Value {
  const { written } = expression;
  switch (expression.kind) {
    case 'text':
      return { texts: [expression.text], isKnown: true, isQuoted: expression.isQuoted };
    case 'joined': {
      const { parts, isQuoted } = expression;
      const value = inTurn(parts, scope, pieces => together(pieces, written));
      return { ...value, ...(isQuoted && { isQuoted }) };
    }
    case 'variable':
      return expression.name ? valueOfVariable(expression.name, written, scope) : unknown(written);
    case 'list':
      return listOf(expression.items.map(item => evaluate(item, scope)));
    case 'commands': {
      // A POSIX shell runs them in a process of its own.
      const value = scope.line.follow(
        expression.statements,
        scope.shell === 'sh' ? innerScope(scope) : scope,
      );
      return value.isKnown ? value : { ...value, texts: [written] };
    }
    case 'block':
      return { ...unknown(written), block: expression.block };
    case 'table': {
      const names = expression.entries.map(([key]) => textOf(evaluate(key, scope)).toLowerCase());
      const values = contained(expression.entries.map(([, value]) => scope.line.follow(value, scope)));
      return { ...unknown(written), fields: new Map(values.map((value, at) => [names[at]!, value])) };
    }
    case 'index': {
      const at = scope.line.follow(expression.at, scope);
      const of = evaluate(expression.of, scope);
      if (of.fields) return entriesOf(of.fields, at);
      return itemOf(of, written) ?? (of.isKnown ? of : unknown(written));
    }
    case 'member':
      return memberOf(expression, scope);
    case 'operation':
      return computed(expression, scope);
  }
}

/** By a number that stands in the line: any other may differ from round to round. */
function itemOf({ items }: Value, written: string): Value | undefined {
  const [, index] = /\[(-?\d+)\]$/.exec(written) ?? [];
  return index ? items?.at(Number(index)) : undefined;
}

const keysOf = (fields: Fields) => known(...fields.keys());
const valuesOf = (fields: Fields) => union([...fields.values()]);

function entriesOf(fields: Fields, { texts, isKnown }: Value): Value {
  const found = texts.map(name => fields.get(name.toLowerCase()));
  // A number or a star may stand for any.
  const isSure = isKnown && !texts.some(name => /^\d+$|[*…]/.test(name));
  if (isSure && found.every(value => value !== undefined)) return union(found);
  // One of several tables, or something in this one.
  return { ...valuesOf(fields), fields };
}

const inTurn = (parts: readonly Expression[], scope: Scope, join: (values: Value[]) => Value) =>
  join(parts.map(part => evaluate(part, scope)));

const MOST_TOGETHER = 32;

/** Texts one behind the other: each that may stand there with each that may follow. */
function together(pieces: readonly Value[], written: string): Value {
  if (pieces.every(({ isKnown }) => isKnown)) {
    let texts: string[] = [''];
    for (const piece of pieces) {
      const next = piece.texts.length > 0 ? piece.texts : [''];
      texts = texts.flatMap(text => next.map(each => text + each));
      if (texts.length > MOST_TOGETHER || texts[0]!.length > 100_000) return unknown(written);
    }
    return known(...texts);
  }
  const isOpaque = pieces.every(piece => piece.isOpaque || piece.texts.every(text => !text.trim()));
  const text = pieces.map(({ texts }) => texts[0]).join('');
  return { texts: [text], isKnown: false, ...(isOpaque && { isOpaque }) };
}

/** Members of a file: where it lies, and what it is called there. */
const PLACE = /^(?:FullName|Path|ProviderPath|PSPath|Value|Source|Group)$/i;
const NAMES = new Map<string, 'base' | 'name' | 'ext'>([
  ['name', 'base'],
  ['pschildname', 'base'],
  ['basename', 'name'],
  ['extension', 'ext'],
]);
const TIME = /^\w*Time(?:Utc)?$/i;
const COUNT = /^(?:Count|Length|Id|Year|Month|Day|Hour|Minute|Second|Ticks)$/i;
const FOLDER = /^(?:Directory|DirectoryName|Parent|PSParentPath)$/i;
/** Methods that leave a path where it is. */
const KEEPS = /^(?:ToString|Trim|TrimEnd|TrimStart|ToLower|ToUpper|ToUnixTime\w*|Normalize)$/i;
/** Methods that put more into a list. */
const ADDS = /^(?:Add|AddRange|Enqueue|Insert|Push)$/i;
/** Methods that make another name of a name. */
const RENAMES = /^(?:Substring|Insert|Remove|PadLeft|PadRight)$/i;
/** What names no other place: neither a separator nor a way up. */
const isHarmless = ({ texts, isKnown }: Value) =>
  isKnown && texts.every(text => !/\/|:|\.\.|\\\\|\\[A-Z]/.test(text));

/** `$file.Replace($from, $to)`: what stands for any name must not become another place. */
function replaced(owner: Value, from: Value, to: Value, written: string): Value {
  const [search, ...others] = from.texts;
  const [put = '', ...more] = to.texts;
  const isPlain = [owner, from, to].every(({ isKnown }) => isKnown) && others.length + more.length === 0;
  const isSafe = /^[\\/]?$/.test(put) || !owner.texts.some(text => /^[*…]/.test(text));
  if (!isPlain || !search || !isSafe || put.includes('..')) return unknown(written);
  // Each letter may become a long text, and so on.
  if (owner.texts.some(text => text.length * put.length > 100_000)) return unknown(written);
  return known(...owner.texts.map(text => text.replaceAll(search, () => put)));
}

/** A pattern that means just one text. */
const PLAIN_PATTERN = /^\^?((?:[^\\^$.|?*+()[\]{}]|\\\W)+)$/;

/** `-replace '[^\w-]', ''` and `-replace '[\\/:*?]', '_'` leave no separator in a text, whatever it was. */
function leavesName(given: Value): boolean {
  const [pattern = given, to = known('')] = given.items ?? [];
  const cleans = /^\[(?:\^(?:\\[wds]|[^\]\\/:])+|(?=[^\]]*\\\\)(?=[^\]]*\/)[^\]]+)\]\+?$/;
  return pattern.isKnown && cleans.test(textOf(pattern)) && isHarmless(to);
}

/** `$file -replace [regex]::Escape($from), $to` */
function replacedByPattern(first: Value, right: Expression, scope: Scope, written: string): Value {
  const [pattern, to = known('')] = (right.kind === 'list' ? right.items : [right]).map(item =>
    evaluate(item, scope),
  );
  const [, search] = PLAIN_PATTERN.exec(pattern?.isKnown ? textOf(pattern) : '') ?? [];
  return search ? replaced(first, known(search.replace(/\\(\W)/g, '$1')), to, written) : unknown(written);
}

function memberOf(
  { of, name, given, written }: Extract<Expression, { kind: 'member' }>,
  scope: Scope,
): Value {
  const owner = evaluate(of, scope);
  const member = textOf(evaluate(name, scope));
  const values = given?.map(value => evaluate(value, scope));
  if (of.kind === 'text' && !of.isQuoted && of.written.startsWith('[')) {
    return scope.line.followMethod(`${of.text.slice(1, -1)}::${member}`, values ?? [], scope);
  }
  // Of a class that the line defines.
  const method = `.${member.toLowerCase()}`;
  if (values && scope.functions[method]) return scope.line.followMethod(method, values, scope, owner);
  if (values && ADDS.test(member) && of.kind === 'variable' && !owner.fields) {
    setVariable(scope, of.name ?? '', union([owner, ...values]));
    return NOTHING;
  }
  const [key, added] = values ?? [];
  if (key && added && owner.fields && /^Add$/i.test(member)) {
    addField(owner.fields, textOf(key), added);
    return NOTHING;
  }
  const field = owner.fields?.get(member.toLowerCase());
  if (field && !values) return field;
  if (owner.fields && /^Keys$/i.test(member)) return keysOf(owner.fields);
  if (owner.fields && /^Values$/i.test(member)) return valuesOf(owner.fields);
  if (owner.fields && /^GetEnumerator$/i.test(member)) {
    const keys = keysOf(owner.fields);
    return {
      ...unknown(written),
      fields: new Map([
        ['key', keys],
        ['name', keys],
        ['value', valuesOf(owner.fields)],
      ]),
    };
  }
  if (!values) {
    if (PLACE.test(member) || (of.kind === 'variable' && /^matches$/i.test(of.name ?? ''))) return owner;
    const part = NAMES.get(member.toLowerCase());
    if (part) return nameIn(owner, part);
    if (TIME.test(member)) return ONE_NAME;
    if (FOLDER.test(member)) return pathOf([owner, known('..')], written);
    return COUNT.test(member) ? NUMBER : unknown(written);
  }
  if (/^Split$/i.test(member)) return piecesOf(owner, values[0], written);
  const isKept = KEEPS.test(member) || (/^Replace$/i.test(member) && values.every(isHarmless));
  if (isKept) return owner.isKnown ? owner : unknown(written);
  if (/^Replace$/i.test(member) && values.length === 2)
    return replaced(owner, values[0]!, values[1]!, written);
  if (RENAMES.test(member) && [owner, ...values].every(isHarmless)) return SOME_NAME;
  // The end of a path: `$file.FullName.Substring($root.Length)`
  const isEnd = /^Substring$/i.test(member) && values.length === 1 && given?.[0]?.kind !== 'text';
  if (isEnd && owner.isKnown && !textOf(owner).includes('..')) return SOME_NAME;
  const answer = scope.line.followMethod(method, values, scope, owner);
  return answer.isKnown || answer.texts[0] ? answer : { ...answer, texts: [written] };
}

const isNumber = ({ texts, isKnown }: Value) => isKnown && texts.every(text => /^-?[\d.]+$/.test(text));

function computed(
  { left, operator, right, written }: Extract<Expression, { kind: 'operation' }>,
  scope: Scope,
): Value {
  if (operator === '++' || operator === '--') {
    const counter = (left ?? right)!;
    evaluate(counter, scope);
    // Nothing else can be counted.
    if (counter.kind === 'variable') setVariable(scope, counter.name ?? '', NUMBER);
    return NUMBER;
  }
  const second = right ? evaluate(right, scope) : known('');
  if (!left && operator === '-split') return piecesOf(second, undefined, written);
  if (!left && operator === ',') return listOf([second]);
  if (!left) return operator === '-' && isNumber(second) ? second : unknown(written);
  const first = evaluate(left, scope);
  const isList = left.kind === 'list' || left.written.startsWith('@(') || first.texts.length > 1;
  return combined(first, operator, second, right!, scope, written, isList);
}

/** What an operator makes of two values, as far as it may name a place. */
function combined(
  first: Value,
  operator: string,
  second: Value,
  right: Expression,
  scope: Scope,
  written: string,
  isList: boolean,
): Value {
  switch (operator) {
    case '+': {
      if (isNumber(first) && isNumber(second)) return NUMBER;
      const whole = together([first, second], written);
      // To a list it adds one more.
      return isList ? union([first, second, whole]) : whole;
    }
    case '..':
      return isNumber(first) && isNumber(second) ? union([first, second]) : NUMBER;
    case '-':
    case '/':
    case '%':
      return NUMBER;
    case '*':
      if (isNumber(first)) return NUMBER;
      return isHarmless(first) ? SOME_NAME : unknown(written);
    case '-f': {
      const given = right.kind === 'list' ? right.items.map(item => evaluate(item, scope)) : [second];
      return formatted(first, given, written);
    }
    case '-replace':
    case '-ireplace':
    case '-creplace':
      if (leavesName(second)) return ONE_NAME;
      return isHarmless(second) ? first : replacedByPattern(first, right, scope, written);
    case '-split':
      return piecesOf(first, second, written);
    case '-match':
    case '-imatch':
    case '-cmatch':
    case '-notmatch':
      setVariable(scope, 'Matches', isHarmless(first) ? SOME_NAME : unknown('$Matches'));
      return NUMBER;
    case '-as':
      return first;
    case '?':
      return second;
    case ':':
    case '??':
      return union([first, second]);
    case '-join':
      return first.isKnown && second.isKnown ? known(first.texts.join(second.texts[0])) : unknown(written);
    default:
      return unknown(written);
  }
}

/** Only a plain separator is surely the same in every way of cutting. */
function piecesOf(value: Value, separator: Value | undefined, written: string): Value {
  const sign = separator?.texts[0] ?? ' ';
  if (!value.isKnown || !/^(?:[^\\^$.|?*+()[\]{}]|\r?\n)$/.test(sign)) return unknown(written);
  return known(...value.texts.flatMap(text => text.split(sign)));
}

/** `'img{0:D3}.png' -f $i` */
function formatted(
  { texts: [pattern = ''], isKnown }: Value,
  given: readonly Value[],
  written: string,
): Value {
  if (!isKnown) return unknown(written);
  const texts = pattern.split(/(\{\d+[^{}]*\})/);
  const pieces = texts.map((text, at) => {
    if (at % 2 === 0) return known(text);
    const [, index, format = ''] = /(\d+)(.*)/.exec(text)!;
    // Only numbers and dates have a format.
    return format.includes(':') ? NUMBER : (given[Number(index)] ?? unknown(written));
  });
  return together(pieces, written);
}

/** What a file is called in its folder, or a part of that. */
export const nameIn = ({ texts, isKnown }: Value, part: 'base' | 'name' | 'ext' = 'base'): Value =>
  isKnown ? known(...texts.map(text => win32.parse(text)[part])) : SOME_NAME;

/** Paths that are put together by a command or a method. */
export function pathOf(pieces: readonly Value[], written: string): Value {
  if (!pieces.every(({ isKnown }) => isKnown)) return unknown(written);
  let texts = [''];
  for (const piece of pieces) {
    texts = texts.flatMap(text => piece.texts.map(next => (text ? win32.join(text, next) : next)));
    if (texts.length > MOST_TOGETHER) return unknown(written);
  }
  return known(...texts);
}
