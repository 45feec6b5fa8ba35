// Names of files that come from outside: from addresses, prompts and other systems.

/** Windows refuses them in names. */
const FORBIDDEN = /[\\/:*?"<>|]/g;
const EXTENSION = /\.[a-z\d]{2,5}$/i;

export const cleanName = (name: string) => name.replace(FORBIDDEN, '');
export const maskName = (name: string) => name.replace(FORBIDDEN, '_');

export const withExtension = (name: string, extension: string) =>
  EXTENSION.test(name) ? name : name + extension;

/** The number stands before the extension; there is none for 0. */
export const numberName = (name: string, number: number) =>
  number ? name.replace(EXTENSION, extension => `-${number}${extension}`) : name;
