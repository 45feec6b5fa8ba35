// What the words of a line may stand for.
import type { Block } from './syntax-tree';

export type Fields = Map<string, Value>;

export interface Value {
  /** All that it may be, or all that it holds: whoever gets it may do the same to each. */
  texts: readonly string[];
  /** Otherwise the texts only tell how it is written. */
  isKnown: boolean;
  /** Nothing of it stands in the line. */
  isOpaque?: true;
  isQuoted?: true;
  block?: Block;
  /** Of a table, by their names in lower case. */
  fields?: Fields;
  /** Of a list, in their order. */
  items?: readonly Value[];
}

export const known = (...texts: string[]): Value => ({ texts, isKnown: true });
export const unknown = (written: string): Value => ({ texts: [written], isKnown: false, isOpaque: true });

export const NOTHING = known();
export const UNKNOWN = unknown('');
/** Any number or name will do as part of a path: no separator is in it. */
export const NUMBER = known('0');
export const SOME_NAME = known('*');
/** The same where it is surely just one. */
export const ONE_NAME = known('…');

/** Enough for a whole script: without a limit, a few variables in each other would fill the memory. */
const LONGEST_VALUE = 32_000;
export const MOST_TEXTS = 64;

export const limited = (value: Value, written: string): Value =>
  value.texts.length > MOST_TEXTS || value.texts.reduce((sum, text) => sum + text.length, 0) > LONGEST_VALUE
    ? { ...unknown(written), block: value.block, fields: value.fields }
    : value;

/** The first of them, where one is enough. */
export const textOf = ({ texts }: Value) => texts[0] ?? '';

/** Either of them, or both. */
export function union(all: readonly Value[]): Value {
  const values = [...new Set(all)].filter(({ texts }) => texts.length > 0);
  if (values.length < 2) return values[0] ?? all[0] ?? known();
  return {
    texts: [...new Set(values.flatMap(({ texts }) => texts))],
    isKnown: values.every(({ isKnown }) => isKnown),
    ...(values.every(({ isOpaque }) => isOpaque) && { isOpaque: true }),
    block: eitherBlock(values.flatMap(({ block }) => block ?? [])),
    fields: fieldsOfAll(values),
    items: itemsOfAll(values),
  };
}

const partsOf = ({ items = [], fields }: Value) => [...items, ...(fields?.values() ?? [])];

/** Without what it holds. */
const flat = ({ items, fields, ...whole }: Value): Value => whole;

/** As it lies in a table that may lie in itself. */
const shallow = (value: Value): Value => ({
  ...flat(value),
  fields: value.fields && new Map([...value.fields].map(([name, part]) => [name, flat(part)])),
});

/** What stood there before may still count elsewhere. */
export function addField(fields: Fields, written: string, value: Value): void {
  const name = written.toLowerCase();
  fields.set(name, union([fields.get(name) ?? NOTHING, shallow(value)]));
}

const MOST_PARTS = 1000;

function countParts(values: readonly Value[], most: number): number {
  let count = values.length;
  for (const value of values) {
    if (count > most) break;
    count += countParts(partsOf(value), most - count);
  }
  return count;
}

/** Lists and tables in each other could grow without end. */
export const contained = (values: readonly Value[]): readonly Value[] =>
  countParts(values, MOST_PARTS) > MOST_PARTS ? values.map(flat) : values;

export function listOf(values: readonly Value[]): Value {
  const items = contained(values);
  return { ...union(items), items };
}

/** What a loop or a pipe takes from it, one after the other. */
export const eachOf = (value: Value): Value => (value.items ? union(value.items) : value);

/** Of several lists that are equally long: what may stand at each place. */
function itemsOfAll([first, ...others]: readonly Value[]): readonly Value[] | undefined {
  if (!others.every(({ items }) => items?.length === first?.items?.length)) return undefined;
  return first?.items?.map((item, at) => union([item, ...others.map(({ items }) => items![at]!)]));
}

/** One that runs any of them. */
function eitherBlock(blocks: readonly Block[]): Block | undefined {
  const [first, ...others] = new Set(blocks.flatMap(block => block.any ?? [block]));
  if (!first || others.length === 0) return first;
  const any = [first, ...others];
  const parameters = new Map(any.flatMap(block => block.parameters.map(each => [each.name, each])));
  const ways = any.map(({ statements }) => statements);
  return {
    any,
    parameters: [...parameters.values()],
    statements: [{ kind: 'ways', ways, isSure: true }],
    written: first.written,
  };
}

/** Of several tables: what a name stands for in any of them. */
function fieldsOfAll(values: readonly Value[]): Fields | undefined {
  const all = values.flatMap(({ fields }) => fields ?? []);
  if (all.length < values.length) return undefined;
  const names = new Set(all.flatMap(fields => [...fields.keys()]));
  return new Map([...names].map(name => [name, union(all.flatMap(fields => fields.get(name) ?? []))]));
}
