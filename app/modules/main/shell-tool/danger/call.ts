// Reads commands with what is known in their place: what their words say, and what their output would.
import { win32 } from 'node:path';
import type { Command, Replaced, Word } from './command-line';
import { operandsOf } from './file-command';
import { placeOfProgram, splitProgram } from './program';
import { type Call, ifShort, type Scope, type Text, valueOfVariable } from './scope';
import { targetOf } from './target';

export function textOf({ parts, isQuoted }: Word, scope: Scope): Text {
  // Most words are plain.
  const [first] = parts;
  if (parts.length === 1 && typeof first === 'string') {
    return { text: first, isKnown: true, isOpaque: !first.trim(), isQuoted };
  }
  const texts: string[] = [];
  let isKnown = true;
  let isOpaque = parts.length > 0;
  for (const part of parts) {
    const value = typeof part === 'string' ? part : valueOfPart(part, texts, scope);
    isOpaque &&= typeof part === 'string' ? !part.trim() : value === undefined;
    isKnown &&= value !== undefined;
    texts.push(value ?? (part as Replaced).written);
  }
  return { text: texts.join(''), isKnown, isOpaque, isQuoted };
}

/** Members of a file: where it lies, and what it is called there. */
const PLACE = /^\.(?:FullName|Path|ProviderPath|PSPath)$/i;
const NAME = /^\.(?:BaseName|Extension|Name)$/i;

function valueOfPart(
  { written, variable, code, answer }: Replaced,
  before: string[],
  scope: Scope,
): string | undefined {
  if (code) return answer;
  if (variable) return valueOfVariable(variable, scope);
  if (PLACE.test(written)) return '';
  if (!NAME.test(written)) return undefined;
  before.pop();
  return '*';
}

/** In PowerShell a line that begins so computes something and starts no program. */
const isExpression = ({ isQuoted, parts: [first] }: Word) =>
  isQuoted || typeof first !== 'string' || /^\d+(?:\.\.\d*)?$/.test(first);

export function callOf({ words, isCalled, input }: Command, scope: Scope): Call {
  const { shell } = scope;
  const texts = words.map(word => textOf(word, scope));
  const computes = shell === 'powershell' && !isCalled && words[0] && isExpression(words[0]);
  const at = computes
    ? texts.length
    : placeOfProgram(
        texts.map(({ text }) => text),
        shell,
      );
  if (at >= texts.length) return { name: '', args: texts, input };
  const [name, attached] = splitProgram(texts[at].text, shell);
  const args = texts.slice(at + 1);
  return { name, args: attached ? [{ ...texts[at], text: attached }, ...args] : args, input };
}

const TELLS_FOLDER = /^(?:pwd|get-location|gl)$/;
/** Nobody leaves a folder through a date. */
const TELLS_TIME = /^(?:date|get-date)$/;
const FILES = /^(?:get-item|gi|resolve-path|rvpa|convert-path)$/;
const LISTS = /^(?:get-childitem|gci|ls|dir|find)$/;
/** What comes out of them has come in. */
const FILTERS = /^(?:where-object|where|\?|select-object|select|sort-object|sort)$/;

const known = (text: string): Text => ({ text, isKnown: true, isOpaque: false, isQuoted: false });
export const UNKNOWN: Text = { text: '', isKnown: false, isOpaque: true, isQuoted: false };

const isComputed = (args: Text[]) =>
  args.length > 1 && args.some(({ text, isQuoted }) => !isQuoted && /^(?:-\w+|[-+*/%])$/.test(text));

/** What a command hands over, as far as that is plain to see. A list answers the pattern of its places. */
export function outputOf(call: Call, scope: Scope): Text[] {
  const { name, args, piped } = call;
  const { shell, folder } = scope;
  if (!name) return shell !== 'powershell' || isComputed(args) ? [UNKNOWN] : args;
  if (TELLS_FOLDER.test(name)) return folder === undefined ? [UNKNOWN] : [known(folder)];
  if (TELLS_TIME.test(name)) return [known('*')];
  if (FILTERS.test(name)) return piped ?? [UNKNOWN];

  const operands = operandsOf(call, shell);
  if (name === 'join-path' && operands.every(({ isKnown }) => isKnown)) {
    return [known(win32.join(...operands.map(({ text }) => text)))];
  }
  const isList = LISTS.test(name);
  if (!isList && !FILES.test(name)) return [UNKNOWN];
  const places = operands.length > 0 ? operands : [known('.')];
  return places.map(place => {
    const target = targetOf(isList ? { ...place, text: `${place.text}/*` } : place, scope);
    return target?.isKnown ? known(target.path) : UNKNOWN;
  });
}

export const single = (texts: Text[] = []): string | undefined =>
  texts.length === 1 && texts[0].isKnown ? ifShort(texts[0].text) : undefined;
