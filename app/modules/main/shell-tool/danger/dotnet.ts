// Methods of .NET that a line calls.
import { tmpdir } from 'node:os';
import { wordsOf } from './call';
import { note, noteDeletion, noteWriting } from './changes';
import { nameIn, pathOf } from './evaluate';
import { followBlock, followForEach, followInner, followStart } from './follow-inner';
import { joinedLine } from './programs';
import { readPowerShell } from './read-powershell';
import { innerScope, type Scope, setVariable } from './scope';
import { known, NOTHING, NUMBER, ONE_NAME, SOME_NAME, textOf, UNKNOWN, union, type Value } from './value';

/** Methods of .NET that change files: which of what they are given. */
const METHODS: [RegExp, 'deletes' | 'writes', from: number, to: number][] = [
  [/^io\.(?:file|directory)::delete$/, 'deletes', 0, 1],
  [/^io\.(?:file|directory)::(?:move|replace)$/, 'writes', 0, 2],
  [/^io\.file::copy$/, 'writes', 1, 2],
  [/^io\.file::(?:write|append|create|openwrite)\w*$/, 'writes', 0, 1],
  [/^io\.directory::create\w*$/, 'writes', 0, 1],
  [/^io\.compression\.zipfile::\w*directory$/, 'writes', 1, 2],
  [/^microsoft\.visualbasic\.fileio\.filesystem::delete\w*$/, 'deletes', 0, 1],
  [/^\.downloadfile\w*$/, 'writes', 1, 2],
  // Of the file system object that older scripts use.
  [/^\.delete(?:file|folder)$/, 'deletes', 0, 1],
];

/** These may also be given a stream: only a place that is known counts. */
const SAVES = /^io\.streamwriter::new$|^\.save(?:as\d?|tofile)?$/;

/**
 * Tested against the name as `followMethod` has shortened it:
 * `[System.Collections.Generic.List[string]]::new` arrives here as
 * `collections.generic.list[string]::new`.
 */
const NEW_LIST = /^collections\.(?:arraylist|generic\.(?:hashset|list|queue|stack)\[.*\])::new$/;

/** What others answer. */
const PLAIN: Record<string, Value | undefined> = {
  'io.path::getrandomfilename': ONE_NAME,
  // A new file that nobody else knows is no place to ask about.
  'io.path::gettempfilename': NOTHING,
  'io.path::gettemppath': known(tmpdir()),
  'guid::newguid': ONE_NAME,
  'datetime::now': ONE_NAME,
  'datetime::utcnow': ONE_NAME,
  'datetimeoffset::now': ONE_NAME,
  'datetimeoffset::utcnow': ONE_NAME,
};

/** What methods answer that deal with paths. */
const PATHS: Record<string, (given: readonly Value[]) => Value> = {
  'io.path::combine': given => pathOf(given, ''),
  'io.path::join': given => pathOf(given, ''),
  '.createshortcut': ([path = UNKNOWN]) => path,
  'io.fileinfo::new': ([path = UNKNOWN]) => path,
  'io.directoryinfo::new': ([path = UNKNOWN]) => path,
  'io.path::getfullpath': ([path = UNKNOWN]) => path,
  'io.path::changeextension': ([path = UNKNOWN]) => path,
  'io.path::getdirectoryname': ([path = UNKNOWN]) => pathOf([path, known('..')], ''),
  'io.path::getrelativepath': ([from = UNKNOWN, to = UNKNOWN]) =>
    to.isKnown && to.texts.every(path => path.toLowerCase().startsWith(`${textOf(from).toLowerCase()}\\`))
      ? SOME_NAME
      : UNKNOWN,
  'regex::escape': ([text = UNKNOWN]) =>
    text.isKnown ? known(...text.texts.map(each => each.replace(/[\\^$.|?*+()[\]{}#\s]/g, '\\$&'))) : UNKNOWN,
  'io.path::getfilename': ([path = UNKNOWN]) => nameIn(path),
  'io.path::getfilenamewithoutextension': ([path = UNKNOWN]) => nameIn(path, 'name'),
  'io.path::getextension': ([path = UNKNOWN]) => nameIn(path, 'ext'),
};

/**
 * Lower case and without `system.`, since it is compared with a name already brought into that
 * form.
 */
const START_INFO = 'diagnostics.processstartinfo::new';

/**
 * Drops entries without a value, so that a missing argument reads as undefined in `startedBy`.
 * Keys must be lower case, because members are looked up that way. Each call makes a Map of its
 * own, so no two tables share their fields.
 */
const tableOf = (entries: Record<string, Value | undefined>): Value => ({
  ...UNKNOWN,
  fields: new Map(Object.entries(entries).flatMap(([name, value]) => (value ? [[name, value]] : []))),
});

/** `[Diagnostics.Process]::Start('cmd', '/c …')`, or with both in a table. */
function startedBy(name: string, given: readonly Value[], of?: Value) {
  const isStatic = name === 'diagnostics.process::start';
  if (!isStatic && name !== '.start') return undefined;
  // The static form gets the table as its first argument; `$p.Start()` finds it in the field
  // `startinfo` of its owner.
  const info = (isStatic ? given[0] : of?.fields?.get('startinfo'))?.fields;
  // Without a table only the static form names a program, in its first argument. A `.start` of
  // anything else gives false here and counts as no start.
  const program = info ? info.get('filename') : isStatic && given[0];
  if (!program) return undefined;
  return { program, args: info ? info.get('arguments') : given[1], folder: info?.get('workingdirectory') };
}

/**
 * Static methods come as `type::member`, others as `.member` with their owner in `of`. The
 * branches at the top answer at once; further down a call may note changes and still get its
 * answer from the last line.
 */
export function followMethod(written: string, given: readonly Value[], scope: Scope, of?: Value): Value {
  const name = written.toLowerCase().replace(/^system\./, '');
  // What the line defines itself goes before everything known about .NET. `this` is set in an
  // inner scope, so the caller's variables keep theirs.
  if (scope.functions[name]) {
    const own = innerScope(scope);
    if (of) setVariable(own, 'this', of);
    return scope.line.followCall({ name, words: [], given: given.map(value => ({ value })) }, own);
  }
  // Starts with whatever the constructor was given, or with nothing, so that a later `Add` can
  // unite its values with it.
  if (NEW_LIST.test(name)) return union([NOTHING, ...given]);
  if (name.startsWith('math::')) return NUMBER;
  if (name === START_INFO) return tableOf({ filename: given[0], arguments: given[1] });
  // The empty inner table lets `$p.StartInfo` answer something with fields, in the same place
  // where `startedBy` looks.
  if (name === 'diagnostics.process::new') return tableOf({ startinfo: tableOf({}) });
  if (name === 'scriptblock::create') {
    // The text is only read here; its statements are followed once `.invoke` is called on the
    // value.
    return { ...UNKNOWN, block: readPowerShell(joinedLine(wordsOf(given[0]))) };
  }
  if (name === '.invoke' && of?.block) {
    const values = given.map(value => ({ value }));
    return followBlock(of.block, values, scope);
  }
  // A block that is handed over may run often or never, with the owner as what it goes through.
  // There is no return, as the method itself may still change files.
  for (const value of given) if (value.block) followForEach(value, scope, of);
  const started = startedBy(name, given, of);
  if (started) return followStart(started.program, started.args, started.folder, scope);
  // Its other form takes a block.
  if (name === '.invokescript' && !given.some(({ block }) => block)) {
    // No shell is named, so the text is followed in the current one, and a change of folder in it
    // stays.
    return followInner({ line: joinedLine(wordsOf(given[0])) }, scope);
  }
  // Of a file that a command has found.
  if (of?.isKnown && name === '.delete') noteDeletion([of], 'delete', scope);
  // Only the first argument is a place; the second one of `CopyTo` says whether to overwrite.
  if (of?.isKnown && /^\.(?:moveto|copyto)$/.test(name)) noteWriting(given.slice(0, 1), scope);
  // Of a shortcut: it knows its place.
  if (of?.isKnown && name === '.save' && given.length === 0) noteWriting([of], scope);

  if (SAVES.test(name))
    noteWriting(
      given.slice(0, 1).filter(({ isKnown }) => isKnown),
      scope,
    );

  // The first pattern that fits decides. `[IO.File]::Copy($a, $b, $true)` has the range 1 to 2 and
  // yields just `$b`, while `Move` with 0 to 2 yields both, since its source disappears.
  const found = METHODS.find(([pattern]) => pattern.test(name));
  if (found) {
    const [, role, from, to] = found;
    const places = given.slice(from, to);
    note({ name: '', words: places.flatMap(place => wordsOf(place)) }, scope);
    // For writes the second argument goes along as text: in `WriteAllText($path, $text)` it is the
    // content.
    if (role === 'deletes') noteDeletion(places, 'delete', scope);
    else noteWriting(places, scope, given[1]?.texts.join('\n'));
  }
  // Without arguments `PATHS` is passed over, because joining no pieces would answer a known,
  // empty path. `GetDirectoryName('C:\a\b.txt')` joins `..` to its path and answers `C:\a`.
  return (given.length > 0 && PATHS[name]?.(given)) || PLAIN[name] || UNKNOWN;
}
