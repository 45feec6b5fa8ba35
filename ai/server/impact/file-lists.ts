// Lists of files, by their place in the project's listing, under a key that several of them may share.

export type FileLists = ReadonlyMap<string, readonly number[]>;

export function listFiles(entries: Iterable<readonly [key: string, file: number]>): FileLists {
  const lists = new Map<string, number[]>();
  for (const [key, file] of entries) {
    const list = lists.get(key);
    if (list) list.push(file);
    else lists.set(key, [file]);
  }
  return lists;
}

export const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);
