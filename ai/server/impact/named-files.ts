// Finds the files of a project whose names stand in a text.
import { dirname, join } from 'node:path/posix';
import { listFiles, nameOf } from './file-lists';
import { TEXT_EXTENSIONS } from './project-files';

/**
 * Looked at backwards from each extension, so that a long run of letters without one costs nothing. Text without blanks,
 * such as Chinese, may touch the name: both readings count.
 */
const FILE_NAME = new RegExp(
  String.raw`\.(?:${TEXT_EXTENSIONS.join('|')})(?![\w-])(?<=([\w./\\@$+[\]-]{1,200}))(?<=([^\s'"\`<>|:*?()（）「」《》【】“”，。、；：]{1,200}))`,
  'gi',
);

export function namedFileFinder(paths: readonly string[]) {
  const byPath = new Map(paths.map((path, index) => [path, index]));
  const byName = listFiles(paths.map((path, index) => [nameOf(path), index]));

  /** A name that several files bear means none of them, unless one lies just there. */
  const fileMeant = (name: string, folder: string): number[] => {
    const candidates = byName.get(nameOf(name));
    if (!candidates) return [];
    const beside = byPath.get(join(folder, name));
    if (beside !== undefined) return [beside];
    const way = `/${name.replace(/^(?:\.{0,2}\/)+/, '')}`;
    const meant = candidates.filter(index => {
      const place = `/${paths[index]}`;
      return place.endsWith(way) || way.endsWith(place);
    });
    return meant.length === 1 ? meant : [];
  };

  return (path: string, text: string): number[] => {
    const names = new Set([...text.matchAll(FILE_NAME)].flatMap(([, name, whole]) => [name!, whole!]));
    return [...names].flatMap(name => fileMeant(name.replaceAll('\\', '/'), dirname(path)));
  };
}
