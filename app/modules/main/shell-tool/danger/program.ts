// Finds the program among the words of a command.
import type { Shell } from './shell-syntax';

/** In lower case, without folder and ending. */
export const nameOf = (program: string) =>
  program
    .toLowerCase()
    .replace(/^.*[\\/]/s, '')
    .replace(/\.(?:exe|com|cmd|bat)$/, '');

/** Words in front of a program's name. */
const LEADING: Record<Shell, RegExp> = {
  powershell: /^return$/i,
  cmd: /^(?:@+|call|do|else)$/i,
  sh: /^(?:!|\{|if|then|elif|else|while|until|do|time|export|local|readonly|\w+=[\s\S]*)$/,
};

/** Where the condition of cmd's `if` ends, which stands at `start`. */
function endOfCondition(words: string[], start: number): number {
  let at = start + 1;
  while (/^(?:\/i|not)$/i.test(words[at])) at += 1;
  if (/^(?:exist|defined|errorlevel)$/i.test(words[at])) return at + 2;
  return at + (words[at]?.includes('==') ? 1 : 3);
}

function endOfLoop(words: string[], start: number): number {
  let at = start + 1;
  while (at < words.length && !/^do$/i.test(words[at])) at += 1;
  return at;
}

/** The place of the word that names the program; behind the last one where there is none. */
export function placeOfProgram(words: string[], shell: Shell): number {
  let at = 0;
  while (at < words.length) {
    const word = words[at];
    if (LEADING[shell].test(word)) at += 1;
    else if (shell === 'cmd' && /^@?if$/i.test(word)) at = endOfCondition(words, at);
    else if (shell === 'cmd' && /^@?for$/i.test(word)) at = endOfLoop(words, at);
    else return at;
  }
  return words.length;
}

/** cmd reads `rd/s` as `rd /s`, and both shells of Windows know `cd..`. */
const ATTACHED = /^(cd|chdir|copy|del|erase|md|mkdir|move|rd|ren|rename|rmdir)((?:[\\/]|\.\.).*)$/is;

/** The program's name, and an argument where one is attached to it. */
export function splitProgram(word: string, shell: Shell): [name: string, argument?: string] {
  const program = shell === 'cmd' ? word.replace(/^@/, '') : word;
  const [, name, argument] = (shell !== 'sh' && ATTACHED.exec(program)) || [];
  return name ? [name.toLowerCase(), argument] : [nameOf(program)];
}

/** A table whose rows stand for several programs each. */
export const byProgram = <Value>(rows: Record<string, Value>) =>
  new Map(Object.entries(rows).flatMap(([names, value]) => names.split(' ').map(name => [name, value])));
