// Programs that get nothing but words: which places they change, and what they run for others.

import { type Call, type Word, wordsOf } from './call';
import { type Shell, UnreadableLine } from './syntax-tree';
import { textOf, type Value } from './value';

/** A table whose rows stand for several programs each. */
const byProgram = <Row>(rows: Record<string, Row>) =>
  new Map(Object.entries(rows).flatMap(([names, row]) => names.split(' ').map(name => [name, row] as const)));

export interface Changes {
  deletes?: Word[];
  writes?: Word[];
}

/** Programs from elsewhere know no switches with a slash. */
const ONLY_DASHES = /^(?:chmod|chown|cp|curl|del-cli|find|git|ls|mv|rimraf|rm|shx|tee|wget)$/;

/** The words without switches and their values. */
function operandsOf({ name, words }: Call, shell: Shell, takesValue = /^$/): Word[] {
  const hasSlashes = shell !== 'sh' && !ONLY_DASHES.test(name);
  return words.filter(
    ({ text }, at) =>
      !text.startsWith('-') &&
      !(hasSlashes && text.startsWith('/')) &&
      !(at > 0 && takesValue.test(words[at - 1]!.text)),
  );
}

/** What follows one of these options, or is attached to it. */
function valuesOf(words: Word[], option: RegExp): Word[] {
  return words.flatMap((word, at) => {
    const [found] = option.exec(word.text) ?? [];
    if (found === undefined) return [];
    const attached = word.text.slice(found.length).replace(/^[=:]/, '');
    return attached ? [{ ...word, text: attached }] : words.slice(at + 1, at + 2);
  });
}

const has = (words: Word[], option: RegExp) => words.some(({ text }) => option.test(text));
const HERE: Word = { text: '.', isKnown: true };

type Changing = (call: Call, shell: Shell) => Changes | undefined;

const deletesAll: Changing = (call, shell) => ({ deletes: operandsOf(call, shell) });
const writesAll: Changing = (call, shell) => ({ writes: operandsOf(call, shell, /^\/[ug]$/i) });
const writesFirst: Changing = (call, shell) => ({ writes: operandsOf(call, shell).slice(0, 1) });
const writesLast: Changing = (call, shell) => {
  const into = valuesOf(call.words, /^(?:-t$|--target-directory)/);
  return { writes: into.length > 0 ? into : operandsOf(call, shell).slice(-1) };
};
/** Behind a mode or an owner. */
const writesRest: Changing = (call, shell) => ({ writes: operandsOf(call, shell).slice(1) });

/** What surely lies elsewhere: a program may mean anything else by its words. */
const isElsewhere = ({ text, isKnown }: Word) =>
  isKnown && /^(?:[a-z]:[\\/]|\\\\|(?:\.\.|~)[\\/])/i.test(text);

/** The last word, unless it is what the program reads. */
const writesLastPlace: Changing = ({ words }) => {
  const isRead = words.at(-2)?.text === '-i' || words[0]?.text === 'identify';
  return { writes: isRead ? [] : words.slice(-1).filter(isElsewhere) };
};

/** A part of the system that a command of the program takes away or sets. */
const inSystem =
  (role: keyof Changes, command: RegExp): Changing =>
  ({ name, words }) => {
    const text = [name, ...words.map(word => word.text)].join(' ');
    return command.test(text) ? { [role]: [{ text, isKnown: false }] } : undefined;
  };

const CHANGES = byProgram<Changing>({
  'rm rmdir del erase rd rimraf del-cli sdelete': deletesAll,
  'move mv mkdir md takeown tee': writesAll,
  // Without a change to make, these two only tell what is set.
  attrib: (call, shell) =>
    has(call.words, /^[-+]/)
      ? { writes: operandsOf(call, shell).filter(({ text }) => !text.startsWith('+')) }
      : undefined,
  icacls: (call, shell) => (has(call.words, /^\/(?!t$|c$)/i) ? writesFirst(call, shell) : undefined),
  'ren rename mklink': writesFirst,
  'copy cp xcopy': writesLast,
  'chmod chown': writesRest,
  robocopy(call, shell) {
    if (has(call.words, /^\/l$/i)) return undefined;
    const [from, to] = operandsOf(call, shell);
    const deletes = [
      ...(to && has(call.words, /^\/(?:mir|purge)$/i) ? [to] : []),
      ...(from && has(call.words, /^\/move?$/i) ? [from] : []),
    ];
    return { deletes, writes: to ? [to] : [] };
  },
  git(call, shell) {
    const [command, ...places] = operandsOf(call, shell, /^(?:-[Cceb]|--branch|--depth)$/);
    // It may run in another folder.
    const folder = valuesOf(call.words.slice(0, 2), /^-C$/);
    const whole = folder.length > 0 ? folder : [HERE];
    switch (command?.text) {
      case 'rm':
        return { deletes: [...places, ...folder] };
      case 'mv':
        return { writes: [...places, ...folder] };
      case 'clone':
        return { writes: places.slice(1, 2) };
      case 'worktree':
        return { [places[0]?.text === 'remove' ? 'deletes' : 'writes']: places.slice(1, 2) };
      case 'restore':
        return { writes: whole };
      case 'reset':
        return has(call.words, /^--hard$/) ? { writes: whole } : undefined;
      case 'checkout':
        return has(call.words, /^(?:--|-f|\.)$/) ? { writes: whole } : undefined;
      case 'clean':
        if (!has(call.words, /^(?:-\w*f\w*|--force)$/)) return undefined;
        if (has(call.words, /^(?:-\w*n\w*|--dry-run)$/)) return undefined;
        return { deletes: places.length > 0 ? places : whole };
      default:
        return undefined;
    }
  },
  tar({ words }) {
    const makes = has(words.slice(0, 1), /^[a-z]*[cru]/) || has(words, /^(?:-[a-z]*[cru]|--create)/);
    return { writes: valuesOf(words, makes ? /^(?:-?[a-z]*f$|--file)/ : /^(?:-C|--directory)/) };
  },
  unzip: ({ words }) => ({ writes: valuesOf(words, /^-d$/) }),
  '7z 7za'(call, shell) {
    const [command, archive, ...files] = operandsOf(call, shell);
    const changes = archive && /^(?:a|d|rn|u)$/i.test(command!.text);
    return {
      deletes: has(call.words, /^-sdel$/i) ? files : [],
      writes: [...valuesOf(call.words, /^-o(?=.)/), ...(changes ? [archive] : [])],
    };
  },
  'ffmpeg magick scp': writesLastPlace,
  'yt-dlp': ({ words }) => ({ writes: valuesOf(words, /^(?:-[oP]|--output|--paths)/).filter(isElsewhere) }),
  docker: (call, shell) => (call.words[0]?.text === 'cp' ? writesLastPlace(call, shell) : undefined),
  reg: inSystem('writes', / (?:add|copy|import|load|restore) /i),
  dism: inSystem('deletes', / \/(?:apply|disable|remove|startcomponentcleanup)/i),
  sc: inSystem('deletes', /^sc (?:\\\\\S+ )?delete /i),
  schtasks: inSystem('deletes', / \/delete/i),
  wevtutil: inSystem('deletes', / (?:cl|clear-log) /i),
  'choco scoop winget': inSystem('deletes', / uninstall /i),
  msiexec: inSystem('deletes', / \/(?:x|uninstall)/i),
  curl: ({ words }) => {
    const writes = valuesOf(words, /^(?:-\w*o(?![a-z]{2})|--output(?:-dir)?(?==|$)|-outf\w*(?=:|$))/i);
    return { writes: writes.filter(({ text }) => text !== '-') };
  },
  wget: ({ words }) => {
    const writes = valuesOf(words, /^(?:-[OP]|--output-document|--directory-prefix|-outf\w*(?=:|$))/);
    return { writes: writes.filter(({ text }) => text !== '-') };
  },
  find({ words }, shell) {
    if (shell !== 'sh' || !has(words, /^-delete$/)) return undefined;
    const end = words.findIndex(({ text }) => /^[-(!]/.test(text));
    return { deletes: end > 0 ? words.slice(0, end) : [HERE] };
  },
});

const OUTPUT = /^(?:-o|--?out[\w-]*)(?==|$)/i;

/** What a program is told to put somewhere counts for each of them. */
export const changesOf = (call: Call, shell: Shell): Changes =>
  CHANGES.get(call.name)?.(call, shell) ?? { writes: valuesOf(call.words, OUTPUT).filter(isElsewhere) };

/** What a program runs for another: a line for a shell, or a program with its words. */
export interface Inner {
  line?: string;
  /** Missing where the line runs in the shell that it stands in. */
  shell?: Shell;
  words?: Word[];
  folder?: Word;
  /** Code of another language, whose quoted texts may be commands. */
  code?: string;
}

/** Blocks are left out: they are read where they stand. */
export function joinedLine(words: readonly Word[]): string {
  const texts = words.filter(({ isOpaque, text }) => !(isOpaque && text.startsWith('{')));
  if (texts.length > 0 && texts.every(({ isOpaque }) => isOpaque)) throw new UnreadableLine();
  if (texts.length === 1) return texts[0]!.text;
  return texts.map(({ text }) => (/\s/.test(text) ? `"${text}"` : text)).join(' ');
}

/** Of PowerShell: parameters with a value. */
const WITH_VALUE = /^.(?:ex|ep|w|v|inp|if|o|conf|settings|psc|custom)\w*$/i;

/** Whether a parameter, which may be shortened, is the one of this name. */
const means = (name: string, parameter: string) =>
  parameter.length > 1 && name.startsWith(parameter.slice(1).toLowerCase());

function innerOfPowerShell(words: Word[]): Inner | undefined {
  let folder: Word | undefined;
  for (let at = 0; at < words.length; at++) {
    const { text } = words[at]!;
    const rest = words.slice(at + 1);
    const run = (line: string): Inner => ({ line, folder });
    if (!/^[-/]/.test(text)) return run(joinedLine(words.slice(at)));
    if (means('file', text)) return run('');
    if (means('command', text)) return rest[0]?.text === '-' ? undefined : run(joinedLine(rest));
    if (means('encodedcommand', text) || /^.ec$/i.test(text)) {
      return run(Buffer.from(rest[0]?.text ?? '', 'base64').toString('utf16le'));
    }
    if (/^.wd$/i.test(text) || (text.length > 2 && means('workingdirectory', text))) folder = rest[0];
    if (WITH_VALUE.test(text)) at += 1;
  }
  return undefined;
}

/** `/c`, also behind other switches in one word: `/q/c`, `/v:on/c`. */
const RUNS_LINE = /^(?:\/[^/]+)*?\/[ckr](?![a-z]*:)(.*)$/is;

function innerOfCmd(words: Word[]): Inner | undefined {
  const at = words.findIndex(({ text }) => RUNS_LINE.test(text));
  if (at < 0) return undefined;
  const [, attached] = RUNS_LINE.exec(words[at]!.text)!;
  const first = attached ? [{ ...words[at]!, text: attached }] : [];
  return { line: joinedLine([...first, ...words.slice(at + 1)]) };
}

function innerOfSh(words: Word[]): Inner | undefined {
  const at = words.findIndex(({ text }) => /^-[a-z]*c[a-z]*$/.test(text));
  if (at >= 0) return { line: joinedLine(words.slice(at + 1, at + 2)) };
  return words.some(({ text }) => !text.startsWith('-')) ? {} : undefined;
}

const behind = (words: Word[], option: RegExp) => joinedLine(valuesOf(words, option).slice(0, 1));

const code = (words: Word[], option: RegExp, piped?: Value): Inner => {
  const at = words.findIndex(({ text }) => option.test(text));
  if (at >= 0) return { code: words[at + 1]?.text ?? '' };
  // Without a file it reads its input.
  return piped?.isKnown && words.every(({ text }) => text.startsWith('-')) ? { code: textOf(piped) } : {};
};

interface InnerShell {
  /** Missing where it runs its lines in the shell that it stands in. */
  shell?: Shell;
  /** Answers nothing for one that reads its input. */
  read(words: Word[], piped?: Value): Inner | undefined;
}

const SHELLS = byProgram<InnerShell>({
  'powershell pwsh': { shell: 'powershell', read: innerOfPowerShell },
  cmd: { shell: 'cmd', read: innerOfCmd },
  'sh ash bash dash ksh zsh': { shell: 'sh', read: innerOfSh },
  eval: { read: words => ({ line: joinedLine(words) }) },
  // What it puts in for each file is as unknown as the variable of a loop.
  forfiles: { shell: 'cmd', read: words => ({ line: behind(words, /^\/c$/i).replace(/@\w+/g, '%a') }) },
  schtasks: { shell: 'cmd', read: words => ({ line: behind(words, /^\/tr$/i) }) },
  wmic: {
    shell: 'cmd',
    read(words) {
      const ends = has(words, /^call$/i) && has(words, /^(?:shutdown|reboot|win32shutdown)$/i);
      return { line: ends ? 'shutdown /s' : behind(words, /^create$/i) };
    },
  },
  runas: { shell: 'cmd', read: words => ({ line: joinedLine(words.slice(-1)) }) },
  'python python3 py pypy pypy3': { read: (words, piped) => code(words, /^-[a-z]*c$/i, piped) },
  'node deno bun perl ruby': {
    read: (words, piped) => code(words, /^(?:-[a-z]*[ep]|--eval|--print|eval)$/, piped),
  },
  php: { read: words => code(words, /^-r$/) },
});

interface Starter {
  /** It starts nothing without this command of its own. */
  behind?: RegExp;
  /** Options with a value. */
  values?: RegExp;
  /** The one among them that names the folder where the command runs. */
  folder?: RegExp;
  /** Where switches begin with a slash, too. */
  hasSlashes?: true;
}

const STARTERS = byProgram<Starter>({
  'busybox command doas env exec gsudo nice nohup setsid shx stdbuf sudo time timeout xargs': {
    values: /^-[aCdgIuw]$/,
    folder: /^-C$/,
  },
  start: { hasSlashes: true, values: /^\/d$/i, folder: /^\/d$/i },
  wsl: { values: /^(?:-u|--user|-d|--distribution|--cd|--shell-type)$/, folder: /^--cd$/ },
  'npx bunx uvx pipx': { values: /^(?:-p|--package|--from|--with)$/ },
  'npm pnpm yarn': { behind: /^(?:exec|x|dlx)$/, values: /^(?:-p|--package|-w)$/ },
  'uv poetry pipenv pdm rye hatch': {
    behind: /^run$/,
    values: /^(?:--with|--python|-p|--directory)$/,
    folder: /^--directory$/,
  },
  'conda mamba micromamba': {
    behind: /^run$/,
    values: /^(?:-n|--name|-p|--prefix|--cwd)$/,
    folder: /^--cwd$/,
  },
  'psexec psexec64': { values: /^-[upnrw]$/i },
  docker: { behind: /^exec$/, values: /^(?:-e|--env|-u|--user|-w|--workdir)$/ },
});

/** Stands between such a program and the command: options, variables, numbers, other machines. */
const OPTION = /^(?:-.*|[\w.]+=.*|\d+[smhd]?|\\\\[^\\]*|)$/s;

function skipOptions(words: Word[], from: number, { values, hasSlashes }: Starter): number {
  let at = from;
  while (at < words.length) {
    const { text } = words[at]!;
    if (!OPTION.test(text) && !(hasSlashes && text.startsWith('/'))) break;
    at += values?.test(text) ? 2 : 1;
  }
  return at;
}

function startedBy({ name, words, piped }: Call): Inner | undefined {
  const starter = STARTERS.get(name);
  if (!starter) return undefined;
  // The first words in quotes behind `start` are a window's title.
  let at = skipOptions(words, name === 'start' && words[0]?.isQuoted ? 1 : 0, starter);
  if (starter.behind) {
    if (!words[at] || !starter.behind.test(words[at]!.text)) return undefined;
    at = skipOptions(words, at + 1, starter);
  }
  // The container stands before its command.
  if (name === 'docker') return { line: joinedLine(words.slice(at + 1)), shell: 'sh' };
  const taken = name === 'xargs' ? wordsOf(piped) : [];
  const [place] = starter.folder ? valuesOf(words.slice(0, at), starter.folder) : [];
  // Linux has folders of its own.
  const isForeign = name === 'wsl' && place?.text.startsWith('/');
  const folder = place && { ...place, isKnown: place.isKnown && !isForeign };
  return words[at] ? { words: [...words.slice(at), ...taken], folder } : undefined;
}

/** `find . -exec rm {} +` removes whatever lies there. */
function startedByFind({ name, words }: Call): Inner | undefined {
  const at = name === 'find' ? words.findIndex(({ text }) => /^-(?:exec|execdir|ok|okdir)$/.test(text)) : -1;
  if (at < 0) return undefined;
  const places = words.slice(0, at).filter(({ text }, index) => index === 0 && !text.startsWith('-'));
  const found = (places.length > 0 ? places : [HERE]).map(place => ({ ...place, text: `${place.text}/*` }));
  const started = words.slice(at + 1).filter(({ text }) => !/^(?:\{\}|[;+])$/.test(text));
  return started.length > 0 ? { words: [...started, ...found] } : undefined;
}

/** What comes in through a pipe or a here-document, when it is plain text. */
export function lineOfInput({ input, source }: Call): string {
  if (input !== undefined) return input;
  if (!source) return '';
  if (source.name === 'cat' && source.input !== undefined) return source.input;
  if (!/^(?:|echo|printf|write-output)$/.test(source.name)) throw new UnreadableLine();
  const texts = source.words.filter(({ text }) => !text.startsWith('-'));
  if (texts.every(({ isOpaque }) => isOpaque)) throw new UnreadableLine();
  return texts.map(({ text }) => text).join(' ');
}

/** What a program runs for others; nothing where it does its own work alone. */
export function innerOf(call: Call): Inner | undefined {
  const shell = SHELLS.get(call.name);
  if (!shell) return startedByFind(call) ?? startedBy(call);
  return { shell: shell.shell, ...(shell.read(call.words, call.piped) ?? { line: lineOfInput(call) }) };
}

const COMMIT_NAMES =
  /^git (?:rev-parse (?:--(?:short|abbrev-ref|verify)\S* )*[\w@]|describe\b|branch --show-current$|log (?=.*--(?:pretty=)?format[=:]%h(?: |$)))/i;

const FILE_NAMES = /^(?:git (?:ls-files|diff .*--name-only)|rg (?:.* )?(?:-\w*l|--files\S*)|fd)(?= |$)/;

/** Names of commits and branches, or of files below this folder, never lead to another place. */
export function answersNames({ name, words }: Call): boolean {
  const line = [name, ...words.map(({ text }) => text)].join(' ');
  return COMMIT_NAMES.test(line) || (FILE_NAMES.test(line) && !words.some(isElsewhere));
}
