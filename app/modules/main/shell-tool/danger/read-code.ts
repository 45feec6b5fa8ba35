// Finds the places that code of other languages changes, and the texts in it that may be commands.

/** A text in quotes, perhaps with a letter in front, as Python has it. */
const TEXT = String.raw`[bfr]{0,2}(["'${'`'}])([^"'${'`'}\n]+)\1`;

/** `fs.rmSync('D:/x')`, `shutil.rmtree(r'D:\x')`, `path.unlink()` */
const DELETES = new RegExp(
  String.raw`\b(?:(?:rm|rmdir|unlink)(?:Sync)?|rmtree|os\.remove)\((?:\s*${TEXT})?`,
  'g',
);

/** `fs.writeFileSync('D:/x', …)`, `open(r'D:\x', 'w')`, `book.save('D:/x')`, `shutil.copy(a, 'D:/x')` */
const WRITES = new RegExp(
  String.raw`\b(?:(?:(?:appendFile|mkdir|rename|writeFile)(?:Sync)?|makedirs|save|shutil\.move|to_(?:csv|excel|json)|open(?=\([^,()]+,\s*["'][awx]))\(|copy\w*\([^,()]+,)\s*${TEXT}`,
  'g',
);

const ASSIGNED = new RegExp(String.raw`\b(\w+)\s*=\s*${TEXT.replace('\\1', '\\2')}`, 'g');
/** Longer ones are neither a path nor a command. */
const QUOTED = /(["'`])((?:\\.|(?!\1)[^\\]){0,1000})\1/gs;
const ABSOLUTE = /^(?:[a-z]:[\\/]|~(?![^\\/]))/i;
const HOME = /\b(?:Path\.home|homedir)\(\)/;

const plain = (text: string) => text.replaceAll('\\\\', '\\');

/** The code with its paths in place of the names that it gives them. */
function withPaths(code: string): string {
  const paths = new Map([...code.matchAll(ASSIGNED)].map(([, name, , path]) => [name!, path!]));
  return code.replace(/([(,]\s*)(\w+)(?=\s*[,)])/g, (given, before, name) =>
    paths.has(name) ? `${before}"${paths.get(name)}"` : given,
  );
}

export function readCode(code: string): { deleted: string[]; written: string[]; texts: string[] } {
  const texts = [...code.matchAll(QUOTED)].map(([, , text]) => plain(text!));
  const places = texts.filter(text => ABSOLUTE.test(text));
  if (HOME.test(code)) places.push('~');
  const named = withPaths(code);
  const deletions = [...named.matchAll(DELETES)].map(([, , path]) => path);
  const deleted = deletions.flatMap(path => (path ? [plain(path)] : []));
  // What it deletes by another name is most likely one of the places that it knows.
  if (deletions.includes(undefined)) deleted.push(...places);
  const written = [...named.matchAll(WRITES)].map(([, , path]) => plain(path!));
  // For a server such a path is its own.
  return { deleted, written: written.filter(path => !path.startsWith('/')), texts };
}
