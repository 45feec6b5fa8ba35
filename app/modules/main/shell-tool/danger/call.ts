// A command with what it is given.
import type { Block } from './syntax-tree';
import type { Value } from './value';

export interface Given {
  parameter?: string;
  value?: Value;
}

export interface Word {
  text: string;
  isKnown: boolean;
  /** Nothing of it stands in the line. */
  isOpaque?: true;
  isQuoted?: true;
}

export interface Call {
  /** In lower case, without folder and ending; empty for a mere value. */
  name: string;
  /** Named with its ending or its folder, so that no command of the shell is meant. */
  isFile?: boolean;
  /** A block that is called in place of a program. */
  block?: Block;
  isDotted?: true;
  /** As a program gets them. */
  words: Word[];
  /** As a command of PowerShell gets them. */
  given: Given[];
  /** A here-document. */
  input?: string;
  /** The command before the pipe that leads here, and what it hands over. */
  source?: Call;
  piped?: Value;
}

/** In lower case, without folder and ending. */
export const nameOf = (program: string) =>
  program
    .toLowerCase()
    .replace(/^.*[\\/]/s, '')
    .replace(/\.(?:exe|com|cmd|bat)$/, '');

/** `-Name`, `-Name:value` or what the value holds. */
export function wordsOfGiven({ parameter, value }: Given): Word[] {
  if (parameter === undefined) return wordsOf(value);
  const attached = value ? `:${value.texts[0] ?? ''}` : '';
  return [{ text: `-${parameter}${attached}`, isKnown: value?.isKnown ?? true }];
}

export const wordsOf = (value?: Value): Word[] =>
  value
    ? value.texts.map(text => ({
        text,
        isKnown: value.isKnown,
        isOpaque: value.isOpaque,
        isQuoted: value.isQuoted,
      }))
    : [{ text: '', isKnown: false, isOpaque: true }];

export const valueOfWord = ({ text, isKnown }: Word): Value => ({ texts: [text], isKnown });
