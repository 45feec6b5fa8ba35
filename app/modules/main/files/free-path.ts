// Finds a name that no file has yet, and keeps it for whoever is still writing the file.
import { existsSync } from 'node:fs';

/** In lower case: Windows takes both spellings for one file. */
const kept = new Set<string>();

/** `pathFor` is asked for another path until one is free: with 0, then with 1, 2 and so on. */
export async function withFreePath<Result>(
  pathFor: (number: number) => string,
  write: (path: string) => Promise<Result>,
): Promise<Result> {
  let number = 0;
  let path = pathFor(number);
  while (kept.has(path.toLowerCase()) || existsSync(path)) path = pathFor(++number);
  const key = path.toLowerCase();
  kept.add(key);
  try {
    return await write(path);
  } finally {
    kept.delete(key);
  }
}
