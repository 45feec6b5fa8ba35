// Creates a folder with its parents.
import { mkdirSync } from 'node:fs';
import { isFolder } from './file-kind';

/** Windows fails to create the root of a drive, also where nothing is to be created: one that is there is left alone. */
export function makeFolder(path: string): void {
  if (!isFolder(path)) mkdirSync(path, { recursive: true });
}
