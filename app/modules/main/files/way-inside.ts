// Whether a path lies in a folder, as both are written: links are not followed.
import { isAbsolute, relative, sep } from 'node:path';

/** The way from the folder to the path: empty for the folder itself, nothing when the path lies elsewhere. */
export function wayInside(folder: string, path: string): string | undefined {
  const way = relative(folder, path);
  const leadsOut = way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way);
  return leadsOut ? undefined : way;
}
