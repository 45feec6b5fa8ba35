// Creates a folder with its parents.
import { mkdirSync } from 'node:fs';
import { isFolder } from './file-kind';

/** Where the program keeps its records within a project. */
const IN_PROJECT = /^(.+?)[\\/]\.vqr(?:[\\/]|$)/;

/** Windows fails to create the root of a drive, also where nothing is to be created: one that is there is left alone. */
export function makeFolder(path: string): void {
  if (isFolder(path)) return;
  const project = IN_PROJECT.exec(path)?.[1];
  // It may be renamed at any moment: a record alone in its old place would pass for the project.
  if (project && !isFolder(project)) throw new Error(`目录「${project}」不在了`);
  mkdirSync(path, { recursive: true });
}
