// Names of files that come from outside: from addresses, prompts and other systems.
import { StringDecoder } from 'node:string_decoder';

/** Windows refuses them in names. */
const FORBIDDEN = /[\\/:*?"<>|\p{Cc}]/gu;
/** In bytes, of the 255 that a name may have: a number and an extension follow. */
const LONGEST = 200;
const EXTENSION = /\.[a-z\d]{2,5}$/i;

export const cleanName = (name: string) => name.replace(FORBIDDEN, '');
export const maskName = (name: string) => name.replace(FORBIDDEN, '_');

/** The extension is for a name that has none. A name may be a whole prompt: only its beginning is kept. */
export function withExtension(name: string, extension: string): string {
  const start = Buffer.from(name.replace(EXTENSION, '')).subarray(0, LONGEST);
  return new StringDecoder().write(start) + (EXTENSION.exec(name)?.[0] ?? extension);
}

/** The number stands before the extension; there is none for 0. */
export const numberName = (name: string, number: number) =>
  number ? name.replace(EXTENSION, extension => `-${number}${extension}`) : name;
