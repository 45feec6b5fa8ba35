// What the text of a code file says about the files that it needs, language by language. References are written like
// paths: `./x` and `../x` from the file's own folder, `/x` from any folder above it, `x/y` inside the package `x`.

export interface Language {
  extensions: readonly string[];
  references(text: string): string[];
  /** Files that stand for their folder, so that a reference to the folder means them. */
  folderFile?: RegExp;
  /** A type bears the name of its file, and using it takes no path. */
  namesFileByType?: boolean;
}

export const LANGUAGES: readonly Language[] = [
  {
    extensions: ['js', 'cjs', 'mjs', 'jsx', 'ts', 'tsx', 'vue'],
    folderFile: /^index$/,
    references: scriptReferences,
  },
  { extensions: ['py'], folderFile: /^__init__$/, references: pythonReferences },
  {
    extensions: ['go'],
    // A package is a folder with all its files; tests belong to it, but nobody needs them.
    folderFile: /(?<!_test)$/,
    references: text =>
      [...text.matchAll(/^[ \t]*(?:import[ \t]+)?(?:[\w.]+[ \t]+)?"([^"\n]+)"[ \t]*\r?$/gm)].map(
        ([, path]) => path!,
      ),
  },
  { extensions: ['rs'], folderFile: /^(?:mod|lib)$/, references: rustReferences },
  {
    extensions: ['rb'],
    references: text =>
      [...text.matchAll(/\brequire(_relative)?\s*\(?\s*['"]([^'"\n]+)/g)].map(([, relative, path]) =>
        relative ? `./${path}` : `/${path}`,
      ),
  },
  {
    extensions: ['php'],
    namesFileByType: true,
    references: text =>
      [...text.matchAll(/\b(?:require|include)(?:_once)?\b[^;'"\n]*['"]\/?([^'"\n]+)/g)].map(
        ([, path]) => `./${path}`,
      ),
  },
  { extensions: ['java', 'kt'], namesFileByType: true, references: () => [] },
  { extensions: ['cs'], namesFileByType: true, references: () => [] },
  { extensions: ['swift'], namesFileByType: true, references: () => [] },
];

export const CODE_EXTENSIONS = LANGUAGES.flatMap(({ extensions }) => extensions);

const byExtension = new Map(
  LANGUAGES.flatMap(language => language.extensions.map(extension => [extension, language] as const)),
);

export const languageOf = (path: string): Language | undefined =>
  byExtension.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase());

function scriptReferences(text: string): string[] {
  const imports = text.matchAll(/\b(?:from|import|require(?:\.resolve)?)\s*\(?\s*(['"`])([^'"`\n]+)\1/g);
  return [...imports].flatMap(([, , path]) => {
    if (path!.startsWith('.') || !path!.includes('/')) return path!;
    // Many projects have a short name for their source folder.
    return [path!, path!.replace(/^(?:[@~#]?\/)?/, '/')];
  });
}

/** What is imported from a package may be a module of it or a name inside its own file. */
function pythonReferences(text: string): string[] {
  const statements = text.matchAll(
    /^[ \t]*(?:from[ \t]+(\.*)([\p{L}\p{N}_.]*)[ \t]+import[ \t]+(\([^)]*\)|[^\n#]+)|import[ \t]+([^\n#]+))/gmu,
  );
  return [...statements].flatMap(([, dots, module, names, modules]) => {
    if (modules) return namesIn(modules).map(name => `/${name.replaceAll('.', '/')}`);
    const start = dots ? `./${'../'.repeat(dots.length - 1)}` : '/';
    const folder = start + module!.replaceAll('.', '/');
    return [folder, ...namesIn(names!).map(name => `${folder}/${name}`)];
  });
}

const namesIn = (list: string): string[] =>
  list.split(',').flatMap(item => /[\p{L}\p{N}_.]+/u.exec(item.replace(/#.*/g, ''))?.[0] ?? []);

/** The last names of a path may be things inside a module. */
function rustReferences(text: string): string[] {
  const modules = [...text.matchAll(/\bmod\s+(\w+)\s*;/g)].map(([, name]) => `./${name}`);
  const uses = [...text.matchAll(/\b(?:crate|super|self)((?:::\w+)+)/g)].flatMap(([, path]) => {
    const names = path!.split('::').slice(1);
    return names.map((_, last) => `/${names.slice(0, last + 1).join('/')}`);
  });
  return [...modules, ...uses];
}
