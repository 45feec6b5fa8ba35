// Finds all files of a folder and its folders, each folder's where it stands in the list.
import { join } from 'node:path';
import { entriesOf } from './folder-entries';

export interface FileBelow {
  name: string;
  /** From the folder to the file, with slashes on every system. */
  way: string;
}

/** Whatever is no folder counts as a file. Links aren't followed. Fails where a folder can't be read. */
export async function* filesBelow(folder: string, way = ''): AsyncGenerator<FileBelow> {
  for (const entry of await entriesOf(join(folder, way))) {
    const entryWay = way ? `${way}/${entry.name}` : entry.name;
    if (entry.isDirectory()) yield* filesBelow(folder, entryWay);
    else yield { name: entry.name, way: entryWay };
  }
}
