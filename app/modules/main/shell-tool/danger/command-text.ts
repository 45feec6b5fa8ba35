// Reads a command line as the shells will, so that the rules also find what a plain look at the text would miss.
import { win32 } from 'node:path';

/** A command that the line hands to another shell: as Base64 after -EncodedCommand, else in quotes after -c or /c. */
const INNER_COMMAND =
  /\b(?:powershell|pwsh|cmd|bash|sh)(?:\.exe)?\s[^;&|]{0,400}?[-/](?:e(?:c|n[a-z]*)?\s+["']?(?<encoded>[a-z0-9+/]{8,}={0,2})|[ck][a-z]*\s+(?<quote>["'])(?<quoted>.*?)\k<quote>)/gis;

/** The line without escape characters, without empty quotes and without quotes around the program that it calls. */
const unmask = (line: string) =>
  line
    .replace(/[`^]\r?\n/g, ' ')
    .replace(/[`^]/g, '')
    .replace(/(["'])\1/g, '')
    .replace(/((?:^|[;&|({\n])[^\S\n]*)(["'])([^"'\n]+)\2/g, '$1$3');

/** Folds `.` and `..` in the Windows paths of a line; in quotes a path may hold blanks. */
const foldPaths = (line: string) =>
  line.replace(/(?<=["'])[a-z]:\\[^"']*|\b[a-z]:\\[^\s"';|&<>]*/gi, path => win32.normalize(path));

/** The line as it is written, then whatever else it says. Most lines say nothing else. */
export function readingsOf(command: string): string[] {
  const line = unmask(command);
  const inner = [...line.matchAll(INNER_COMMAND)].map(({ groups }) =>
    groups?.['encoded'] ? Buffer.from(groups['encoded'], 'base64').toString('utf16le') : groups!['quoted'],
  );
  return [...new Set([command, line, foldPaths(line), ...inner.flatMap(readingsOf)])];
}
