// Which file of a project refers to which: what its code requires, and the files that code and documents name.
import { namedFileFinder } from './named-files';
import { projectFiles } from './project-files';
import { languageOf } from './references';
import { requiredFileFinder } from './required-files';

/** From the strongest to the weakest. Code that only names a file may have to follow it; a document just tells of it. */
export const LINK_KINDS = ['require', 'coupled', 'mention'] as const;

export interface ProjectGraph {
  /** Paths from the project's folder, with forward slashes. */
  files: string[];
  /** Three numbers a link: the file that refers, the file that it refers to, the place of its kind. */
  links: Uint32Array;
  /** The project is larger than what is read of one. */
  isCut: boolean;
}

const MAX_MS = 20_000;

export function readGraph(root: string): ProjectGraph {
  const end = Date.now() + MAX_MS;
  const { files, isCut } = projectFiles(root, end);
  const paths = files.map(({ path }) => path);
  const findRequired = requiredFileFinder(files);
  const findNamed = namedFileFinder(paths);

  const links: number[] = [];
  for (const [from, { path, read }] of files.entries()) {
    if (Date.now() > end) return { files: paths, links: Uint32Array.from(links), isCut: true };
    const text = read();
    const language = languageOf(path);
    const found = new Map<number, (typeof LINK_KINDS)[number]>();
    for (const to of findNamed(path, text)) found.set(to, language ? 'coupled' : 'mention');
    for (const to of language ? findRequired(path, text, language) : []) found.set(to, 'require');
    found.delete(from);
    for (const [to, kind] of found) links.push(from, to, LINK_KINDS.indexOf(kind));
  }
  return { files: paths, links: Uint32Array.from(links), isCut };
}
