// Reads a command line as the shell will: what hides words from a reader is taken away before the rules judge them.
import { win32 } from 'node:path';

const ENCODED =
  /\b(?:powershell|pwsh)(?:\.exe)?["']?\s[^;&|]{0,400}?[-/]e(?:c|n[a-z]*)?\s+["']?([a-z0-9+/]{8,}={0,2})/gi;

/** Without escape characters and empty quotes, and with every encoded command written out below the line. */
export function readable(command: string): string {
  const line = command
    .replace(/[`^]\r?\n/g, ' ')
    .replace(/[`^]/g, '')
    .replace(/(["'])\1/g, '');
  const encoded = [...line.matchAll(ENCODED)].map(([, text]) =>
    Buffer.from(text, 'base64').toString('utf16le'),
  );
  return [line, ...encoded.map(readable)].join('\n');
}

/** Folds `.` and `..` in the Windows paths of a line; in quotes a path may hold blanks. */
export const foldPaths = (line: string): string =>
  line.replace(/(?<=["'])[a-z]:\\[^"']*|\b[a-z]:\\[^\s"';|&<>]*/gi, path => win32.normalize(path));
