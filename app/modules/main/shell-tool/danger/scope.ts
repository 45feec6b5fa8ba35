// What is known at one place of a command line: the shell, the folder and the variables there.
import { homedir } from 'node:os';
import type { Shell } from './shell-syntax';

export interface Scope {
  shell: Shell;
  /** Missing where nobody can tell. */
  folder?: string;
  /** Those that the line itself sets, by name in lower case. */
  variables: Record<string, string | undefined>;
  /** Folders to return to. */
  left: (string | undefined)[];
  depth: number;
  /** Characters that may still be read, all inner lines together. */
  budget: { left: number };
}

/** A word with everything put in its place that is known; the rest stays as it is written. */
export interface Text {
  text: string;
  isKnown: boolean;
  /** Nothing of it stands in the line. */
  isOpaque: boolean;
  isQuoted: boolean;
}

export interface Call {
  /** In lower case, without folder and ending; empty for a mere expression. */
  name: string;
  args: Text[];
  /** A here-document. */
  input?: string;
  /** The command before the pipe that leads here, and what it hands over. */
  source?: Call;
  piped?: Text[];
}

/** Of a path on Windows. */
export const LONGEST_VALUE = 260;

/** Without a limit, a few variables in each other would fill the memory. */
export const ifShort = (value: string | undefined) =>
  value !== undefined && value.length <= LONGEST_VALUE ? value : undefined;

const key = (variable: string) =>
  variable.toLowerCase().replace(/^(?:global|local|private|script|variable):/, '');

export function setVariable({ variables }: Scope, name: string, value?: string): void {
  variables[key(name)] = ifShort(value);
}

export function valueOfVariable(written: string, { shell, folder, variables }: Scope): string | undefined {
  const name = key(written);
  if (name in variables) return variables[name];
  if (name === (shell === 'cmd' ? 'cd' : 'pwd')) return folder;
  if (shell === 'cmd') return ifShort(process.env[written]);
  if (shell === 'sh') return undefined;
  if (name === 'home') return homedir();
  if (name === 'null' || name === 'true' || name === 'false') return '';
  return name.startsWith('env:') ? ifShort(process.env[written.slice('env:'.length)]) : undefined;
}
