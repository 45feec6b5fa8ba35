// Finds the files of a project that a code file needs.
import { dirname, join } from 'node:path/posix';
import { attempt } from '../../../app/common/attempt';
import { type FileLists, listFiles, nameOf } from './file-lists';
import type { ProjectFile } from './project-files';
import { LANGUAGES, type Language, languageOf } from './references';

export function requiredFileFinder(files: readonly ProjectFile[]) {
  const paths = files.map(({ path }) => path);
  const byPath = new Map(paths.map((path, index) => [path, index]));
  const tables = new Map(LANGUAGES.map(language => [language, tablesOf(language, paths)]));
  const packages = new Map(files.flatMap(file => packageIn(file)));

  /** Where a reference may lead, the likeliest first. */
  const placesFor = (reference: string, path: string): string[] => {
    const folder = dirname(path);
    if (reference.startsWith('/')) return upwardsFrom(folder, reference);
    if (!reference.startsWith('.')) return inPackage(reference);
    // The parts of a module may lie in a folder that bears its name.
    const folders = reference.startsWith('./') ? [folder, withoutExtension(path)] : [folder];
    // A slash at the end means the folder's own file, as does the folder without one.
    return folders.map(place => join(place, reference).replace(/\/$/, ''));
  };

  const inPackage = (reference: string): string[] => {
    for (let name = reference; name !== '.'; name = dirname(name)) {
      const folder = packages.get(name);
      if (folder !== undefined) return inSourcesOf(folder, reference.slice(name.length));
    }
    return [];
  };

  const upwardsFrom = (folder: string, reference: string): string[] => {
    const places: string[] = [];
    for (let above = folder; ; above = dirname(above)) {
      // Inside a Python package, whole paths begin above it.
      if (!byPath.has(join(above, '__init__.py'))) places.push(...inSourcesOf(above, reference));
      if (above === '.') return places;
    }
  };

  return (path: string, text: string, language: Language): number[] => {
    const { modules, types } = tables.get(language)!;
    const filesAt = (place: string): readonly number[] | undefined => {
      const exact = byPath.get(place);
      return exact === undefined ? (modules.get(place) ?? modules.get(withoutExtension(place))) : [exact];
    };
    const references = new Set(language.references(text));
    const referred = [...references].flatMap(
      reference =>
        placesFor(reference, path)
          .map(filesAt)
          .find(found => found !== undefined) ?? [],
    );
    if (!language.namesFileByType) return referred;
    const names = new Set(text.match(/\b[A-Z]\w*/g));
    return [...referred, ...[...names].flatMap(name => nearest(path, types.get(name) ?? [], paths))];
  };
}

const withoutExtension = (path: string) => path.replace(/(?:\.d)?\.\w+$/, '');

const inSourcesOf = (folder: string, path: string) =>
  ['', 'src', 'lib'].map(sources => join(folder, sources, path));

/** The files of a language by their path without extension, and by the type that they define. */
function tablesOf(language: Language, paths: readonly string[]): { modules: FileLists; types: FileLists } {
  const own = paths.flatMap((path, index) =>
    languageOf(path) === language ? [{ module: withoutExtension(path), index }] : [],
  );
  return {
    modules: listFiles(
      own.flatMap(({ module, index }) =>
        language.folderFile?.test(nameOf(module))
          ? [[module, index] as const, [dirname(module), index] as const]
          : [[module, index] as const],
      ),
    ),
    types: listFiles(own.map(({ module, index }) => [nameOf(module), index])),
  };
}

/** The name under which the project's other files know the package that a file describes, and its folder. */
function packageIn(file: ProjectFile): [name: string, folder: string][] {
  const nameIn = {
    'go.mod': (text: string) => /^module\s+(\S+)/m.exec(text)?.[1],
    'package.json': (text: string) => attempt(() => (JSON.parse(text) as { name?: unknown }).name),
  }[nameOf(file.path)];
  const name = nameIn?.(file.read());
  return typeof name === 'string' && name ? [[name, dirname(file.path)]] : [];
}

/** Several files may bear one name: those that share most of their way with the one that uses it are meant. */
function nearest(path: string, candidates: readonly number[], paths: readonly string[]): readonly number[] {
  if (candidates.length < 2) return candidates;
  const shared = candidates.map(index => sharedFolders(path, paths[index]!));
  const most = Math.max(...shared);
  return candidates.filter((_, place) => shared[place] === most);
}

function sharedFolders(one: string, other: string): number {
  const names = other.split('/');
  const different = one.split('/').findIndex((name, place) => name !== names[place]);
  return different === -1 ? names.length : different;
}
