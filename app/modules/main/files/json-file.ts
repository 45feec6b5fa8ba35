// Records kept in files of their own, for people to read, too.
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { makeFolder } from './make-folder';
import { replaceFileSync } from './replace-file';

/** Windows editors may begin a file with a byte order mark. */
export const readJson = (file: string): unknown =>
  JSON.parse(readFileSync(file, 'utf8').replace(/^\uFEFF/, ''));

/** Nothing when there is no such file or it holds no record. Fails on a damaged file and on one that can't be read. */
export function readRecord<Content extends object>(file: string): Content | undefined {
  if (!existsSync(file)) return undefined;
  const content = readJson(file);
  return isRecord(content) ? (content as Content) : undefined;
}

/** The same for a file that may start anew when it is damaged. One that can't be read may hold anything: that fails. */
export function readSoundRecord<Content extends object>(file: string): Content | undefined {
  try {
    return readRecord(file);
  } catch (error) {
    if (error instanceof SyntaxError) return undefined;
    throw error;
  }
}

export function writeRecord(file: string, content: object): void {
  makeFolder(dirname(file));
  replaceFileSync(file, JSON.stringify(content, null, 2));
}

/** Makes a file's next content of its last. One that can't be read is set aside first, so that nothing in it is lost. */
export function changeRecord<Content extends object>(
  file: string,
  change: (stored: Content | undefined) => Content,
): void {
  const stored = attempt(() => readRecord<Content>(file));
  if (!stored && existsSync(file)) copyFileSync(file, `${file}.broken-${Date.now()}`);
  writeRecord(file, change(stored));
}
