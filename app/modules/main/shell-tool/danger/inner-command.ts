// Programs that run what they are given: other shells, and those that start one program for another.
import { outputOf, UNKNOWN } from './call';
import { UnreadableLine } from './command-line';
import { operandsOf } from './file-command';
import { byProgram, nameOf } from './program';
import type { Call, Scope, Text } from './scope';
import type { Shell } from './shell-syntax';

/** A line without a shell runs in the one that it stands in. */
export interface InnerLine {
  line: string;
  shell?: Shell;
}

/** Blocks are left out: they are read where they stand. */
const withoutBlocks = (args: Text[]) =>
  args.filter(({ isOpaque, text }) => !(isOpaque && text.startsWith('{')));

function joined(args: Text[]): string {
  const texts = withoutBlocks(args);
  if (texts.length > 0 && texts.every(({ isOpaque }) => isOpaque)) throw new UnreadableLine();
  if (texts.length === 1) return texts[0].text;
  return texts.map(({ text }) => (/\s/.test(text) ? `"${text}"` : text)).join(' ');
}

/** Of PowerShell: parameters with a value. */
const WITH_VALUE = /^.(?:ex|ep|w|v|inp|if|o|conf|settings|psc|custom)\w*$/i;

/** Whether a parameter, which may be shortened, is the one of this name. */
const means = (name: string, parameter: string) =>
  parameter.length > 1 && name.startsWith(parameter.slice(1).toLowerCase());

function lineOfPowerShell(args: Text[]): string | undefined {
  for (let at = 0; at < args.length; at++) {
    const { text } = args[at];
    const rest = args.slice(at + 1);
    if (!/^[-/]/.test(text)) return joined(args.slice(at));
    if (means('file', text)) return '';
    if (means('command', text)) return rest[0]?.text === '-' ? undefined : joined(rest);
    if (means('encodedcommand', text) || /^.ec$/i.test(text)) {
      return Buffer.from(rest[0]?.text ?? '', 'base64').toString('utf16le');
    }
    if (WITH_VALUE.test(text)) at += 1;
  }
  return undefined;
}

function lineOfCmd(args: Text[]): string | undefined {
  const at = args.findIndex(({ text }) => /^\/[ck]/i.test(text));
  if (at < 0) return undefined;
  const attached = args[at].text.slice(2);
  return joined(attached ? [{ ...args[at], text: attached }, ...args.slice(at + 1)] : args.slice(at + 1));
}

function lineOfSh(args: Text[]): string | undefined {
  const at = args.findIndex(({ text }) => /^-[a-z]*c[a-z]*$/.test(text));
  if (at >= 0) return joined(args.slice(at + 1, at + 2));
  return args.some(({ text }) => !text.startsWith('-')) ? '' : undefined;
}

const behind = (option: RegExp) => (args: Text[]) => {
  const at = args.findIndex(({ text }) => option.test(text));
  return at < 0 ? '' : joined(args.slice(at + 1, at + 2));
};

const evaluated = (args: Text[]) => {
  const texts = args.filter(({ text }) => !/^-c/i.test(text));
  return texts.length > 0 ? joined(texts) : undefined;
};

interface LineReader {
  shell?: Shell;
  /** Answers an empty line for a program that runs a file, and none for one that reads its input. */
  lineOf(args: Text[]): string | undefined;
}

const SHELLS = byProgram<LineReader>({
  'powershell pwsh': { shell: 'powershell', lineOf: lineOfPowerShell },
  cmd: { shell: 'cmd', lineOf: lineOfCmd },
  'sh ash bash dash ksh zsh': { shell: 'sh', lineOf: lineOfSh },
  'iex invoke-expression eval': { lineOf: evaluated },
  // What it puts in for each file is as unknown as the variable of a loop.
  forfiles: { shell: 'cmd', lineOf: args => behind(/^\/c$/i)(args).replace(/@\w+/g, '%a') },
  schtasks: { shell: 'cmd', lineOf: behind(/^\/tr$/i) },
  wmic: { shell: 'cmd', lineOf: behind(/^create$/i) },
  runas: { shell: 'cmd', lineOf: args => joined(args.slice(-1)) },
});

/** What comes in through a pipe or a here-document, when it is plain text. */
function lineOfInput({ input, source }: Call): string {
  if (input !== undefined) return input;
  if (!source) return '';
  if (source.name === 'cat' && source.input !== undefined) return source.input;
  if (!/^(?:|echo|printf|write-output)$/.test(source.name)) throw new UnreadableLine();
  const texts = source.args.filter(({ text }) => !text.startsWith('-'));
  if (texts.every(({ isOpaque }) => isOpaque)) throw new UnreadableLine();
  return texts.map(({ text }) => text).join(' ');
}

/** Another name of Start-Process, but in cmd a command of its own. */
const isStartProcess = (name: string, shell: Shell) =>
  /^(?:start-process|saps)$/.test(name) || (name === 'start' && shell === 'powershell');

/** The line that a program is to run; nothing for any other program, and for one that runs a file. */
export function innerLineOf(call: Call, shell: Shell): InnerLine | undefined {
  const { name, args } = call;
  if (isStartProcess(name, shell)) {
    const [program, ...rest] = operandsOf(call, shell);
    const words = withoutBlocks(rest).map(({ text }) => text);
    return program && { line: [`"${program.text}"`, ...words].join(' '), shell: 'cmd' };
  }
  if (name === 'docker' && args[0]?.text === 'exec') {
    const container = skipOptions(args, 1);
    return { line: joined(args.slice(container + 1)), shell: 'sh' };
  }
  const inner = SHELLS.get(name);
  const line = inner && (inner.lineOf(args) ?? lineOfInput(call));
  return line ? { line, shell: inner?.shell } : undefined;
}

const STARTERS =
  /^(?:busybox|command|doas|env|exec|gsudo|nice|nohup|setsid|start|stdbuf|sudo|time|timeout|wsl|xargs)$/;

/** Stands between such a program and the command: options, variables, numbers. */
const OPTION = /^(?:-.*|[\w.]+=.*|\d+[smhd]?|)$/s;
const OPTION_WITH_VALUE = /^-[aCdgIuw]$/;

function skipOptions(args: Text[], start: number, hasSlashes = false): number {
  let at = start;
  while (at < args.length) {
    const { text } = args[at];
    if (!OPTION.test(text) && !(hasSlashes && text.startsWith('/'))) break;
    at += OPTION_WITH_VALUE.test(text) ? 2 : 1;
  }
  return at;
}

/** `find . -exec rm {} +` removes whatever lies there. */
function startedByFind(call: Call, scope: Scope): Call | undefined {
  const at = call.args.findIndex(({ text }) => /^-(?:exec|execdir|ok|okdir)$/.test(text));
  const [program, ...given] = at < 0 ? [] : call.args.slice(at + 1);
  if (!program) return undefined;
  const args = given.filter(({ text }) => !/^(?:\{\}|[;+])$/.test(text));
  const found = outputOf({ ...call, args: call.args.slice(0, at) }, scope);
  return { name: nameOf(program.text), args: [...args, ...found] };
}

/** The command that another one starts, as in `sudo rm x`. */
export function startedBy(call: Call, scope: Scope): Call | undefined {
  const { name, args, piped = [UNKNOWN] } = call;
  if (name === 'find') return startedByFind(call, scope);
  if (isStartProcess(name, scope.shell) || (name !== 'git' && !STARTERS.test(name))) return undefined;

  // The first words in quotes behind `start` are a window's title.
  const at = skipOptions(args, name === 'start' && args[0]?.isQuoted ? 1 : 0, name === 'start');
  if (at >= args.length) return undefined;
  const program = nameOf(args[at].text);
  // Its own commands of these names do the same; what stands in front may name the folder.
  if (name === 'git') {
    return /^(?:rm|mv)$/.test(program) ? { name: program, args: args.toSpliced(at, 1) } : undefined;
  }
  return { ...call, name: program, args: [...args.slice(at + 1), ...(name === 'xargs' ? piped : [])] };
}
