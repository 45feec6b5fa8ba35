// Reads a command line as the shell will: what hides words from a reader is taken away before the rules judge them.
import { win32 } from 'node:path';

/** A command that the line hands to another shell: as Base64 after -EncodedCommand, else in quotes after -c or /c. */
const INNER_COMMAND =
  /\b(?:powershell|pwsh|cmd|bash|sh)(?:\.exe)?["']?\s[^;&|]{0,400}?[-/](?:e(?:c|n[a-z]*)?\s+["']?(?<encoded>[a-z0-9+/]{8,}={0,2})|[ck][a-z]*\s+(?<quote>["'])(?<quoted>.*?)\k<quote>)/gis;

/** Without escape characters and empty quotes, and with every inner command written out below the line. */
export function readable(command: string): string {
  const line = command
    .replace(/[`^]\r?\n/g, ' ')
    .replace(/[`^]/g, '')
    .replace(/(["'])\1/g, '');
  const inner = [...line.matchAll(INNER_COMMAND)].map(({ groups }) =>
    groups?.['encoded'] ? Buffer.from(groups['encoded'], 'base64').toString('utf16le') : groups!['quoted'],
  );
  return [line, ...inner.map(readable)].join('\n');
}

/** Folds `.` and `..` in the Windows paths of a line; in quotes a path may hold blanks. */
export const foldPaths = (line: string): string =>
  line.replace(/(?<=["'])[a-z]:\\[^"']*|\b[a-z]:\\[^\s"';|&<>]*/gi, path => win32.normalize(path));
