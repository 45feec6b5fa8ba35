// Catches the command that ends well and has written nothing: a text that collides with the shell's own signs leaves an
// empty file behind.
import { isAbsolute, resolve } from 'node:path';
import { fileSize } from '../files/file-kind';

/** Longer endings first: the longest name counts. */
const ENDING = String.raw`\.(?:html|htm|txt|md|json|js|css|py|xml|srt|ass)`;
const TARGET = new RegExp(
  String.raw`(?:Out-File|Set-Content|Add-Content)\s+(?:-\w+\s+)*["']?([^"'\s,;|]*${ENDING})|(?:^|[>|\s])>\s*["']?([^"'\s;|<>]*${ENDING})`,
  'i',
);

/** From there on relative names stand for files that are not in the command's folder. */
const CHANGES_FOLDER = /\b(?:cd|chdir|pushd|sl|Set-Location|Push-Location)\s/i;

/** Only the shell knows which file a name with a variable in it stands for. */
const isKnown = (target: string, command: string) =>
  !/^~|[$%]/.test(target) && (isAbsolute(target) || !CHANGES_FOLDER.test(command));

/** The text file that the command claims to write, when it is missing or empty; else an empty text. */
export function _fakeSuccessWriteTarget(command: string, cwd: string): string {
  const [, written, redirected] = TARGET.exec(command) ?? [];
  const target = written ?? redirected ?? '';
  return target && isKnown(target, command) && !fileSize(resolve(cwd, target)) ? target : '';
}
