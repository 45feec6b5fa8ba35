// Opens a file of the brain in the program that the user has for it.
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { shell } from 'electron';
import type { Opened } from '../../../channels/brain';
import { makeFolder } from '../files/make-folder';
import { replaceFileSync } from '../files/replace-file';

/** A missing file is made with this text. Whether the other program starts is not waited for. */
export function openWith(file: string, firstText: string, ...folders: string[]): Opened {
  if (!existsSync(file)) {
    makeFolder(dirname(file));
    replaceFileSync(file, firstText);
  }
  for (const path of [file, ...folders]) shell.openPath(path);
  return { ok: true, path: file, opened: true };
}
