// Reads the templates, which lie beside this module as they will stand in the files.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** With line feeds, whatever the version control made of them. */
export const templateText = (name: string): string =>
  readFileSync(join(__dirname, 'texts', name), 'utf8').replaceAll('\r\n', '\n');
