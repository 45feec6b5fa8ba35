// Narrows the files that refer to a changed one down to those that can mean a certain function or class of it.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

const READ_AT_ONCE = 16;

/** All of them when the symbol can bear another name there: a wrong file costs a look, a missing one breaks something. */
export async function symbolUsers(
  root: string,
  changed: string,
  referring: readonly string[],
  symbol: string,
) {
  // `Queue.push` and `push()` are looked for under their last name.
  const name = symbol.match(/[\p{L}\p{N}_$]+/gu)?.at(-1);
  if (!name) return new Set(referring);
  const named = new RegExp(
    String.raw`(?<![\p{L}\p{N}_$])${name.replaceAll('$', '\\$')}(?![\p{L}\p{N}_$])`,
    'u',
  );
  const asDefault = new RegExp(
    String.raw`\bexport\s+default\b.*${named.source}|\bmodule\.exports\s*=\s*${named.source}`,
    'u',
  );
  const textOf = (file: string) => readFile(join(root, file), 'utf8').catch(() => '');

  const source = await textOf(changed);
  if (!named.test(source) || asDefault.test(source)) return new Set(referring);
  const users = new Set<string>();
  for (let start = 0; start < referring.length; start += READ_AT_ONCE) {
    const files = referring.slice(start, start + READ_AT_ONCE);
    const texts = await Promise.all(files.map(textOf));
    texts.forEach((text, index) => {
      if (named.test(text) || /\bexport\s*\*/.test(text)) users.add(files[index]!);
    });
  }
  return users;
}
