// The files of a project that can refer to one another: code, documents and settings, without what its tools install
// or generate. A workspace may be a whole disk, so every measure has an end; what lies near the top comes first.
import { type Dirent, readdirSync, readFileSync } from 'node:fs';
import { attempt } from '../../../app/common/attempt';
import { fileSize } from '../../../app/modules/main/files/file-kind';
import { CODE_EXTENSIONS } from './references';

const DOCUMENTS =
  'md markdown mdc txt rst json jsonc yaml yml toml ini xml html htm css scss less sh ps1 bat cmd sql mod';
export const TEXT_EXTENSIONS = [...CODE_EXTENSIONS, ...DOCUMENTS.split(' ')];
const TEXT_FILE = new RegExp(`\\.(?:${TEXT_EXTENSIONS.join('|')})$`, 'i');

const LIMITS = { files: 50_000, bytes: 512 * 1024 * 1024, fileBytes: 1024 * 1024 };

/** Packages of others, which the project's own files never have to follow. */
const FOREIGN_FOLDERS = ['node_modules', 'bower_components', 'site-packages', '__pycache__', 'venv'];

interface Folder {
  path: string;
  /** Names that are passed over here and below. */
  ignored: string[];
}

export interface ProjectFile {
  /** From the project's folder, with forward slashes. */
  path: string;
  read(): string;
}

export interface ProjectListing {
  files: ProjectFile[];
  /** A limit was reached before the end. */
  isCut: boolean;
}

/** Files that are links, too large or unreadable are passed over; they tell nothing, or the same as another. */
export function projectFiles(root: string, end: number): ProjectListing {
  const folders: Folder[] = [{ path: '', ignored: FOREIGN_FOLDERS }];
  const files: ProjectFile[] = [];
  let bytes = 0;
  for (const { path, ignored } of folders) {
    const inFolder = (name: string) => (path ? `${path}/${name}` : name);
    const list = () => readdirSync(`${root}/${path}`, { withFileTypes: true });
    const entries = path ? attempt(list, [] as Dirent[]) : list();
    const rules = entries.some(entry => entry.name === '.gitignore')
      ? ignoreRules(`${root}/${inFolder('.gitignore')}`)
      : { here: [], below: [] };
    const below = [...ignored, ...rules.below];
    for (const entry of entries) {
      const place = inFolder(entry.name);
      if (entry.isDirectory()) {
        const isPassedOver = entry.name.startsWith('.') || [...below, ...rules.here].includes(entry.name);
        if (!isPassedOver) folders.push({ path: place, ignored: below });
      } else if (entry.isFile() && TEXT_FILE.test(entry.name)) {
        const size = fileSize(`${root}/${place}`) ?? Number.POSITIVE_INFINITY;
        if (size > LIMITS.fileBytes) continue;
        bytes += size;
        files.push({ path: place, read: () => attempt(() => readFileSync(`${root}/${place}`, 'utf8'), '') });
      }
    }
    if (files.length > LIMITS.files || bytes > LIMITS.bytes || Date.now() > end) {
      return { files: files.slice(0, LIMITS.files), isCut: true };
    }
  }
  return { files, isCut: false };
}

/**
 * Folder names that git passes over. Patterns are left out: a generated folder too many costs time, one of the user's
 * too few hides who depends on a file.
 */
function ignoreRules(file: string): { here: string[]; below: string[] } {
  const text = attempt(() => readFileSync(file, 'utf8'), '');
  const rules = text.split(/\r?\n/).flatMap(line => {
    const rule = /^(\/?)([^\s/*?[\]!#\\]+)\/?$/.exec(line.trim());
    return rule ? [{ isHere: rule[1] !== '', name: rule[2]! }] : [];
  });
  const names = (isHere: boolean) => rules.filter(rule => rule.isHere === isHere).map(({ name }) => name);
  return { here: names(true), below: names(false) };
}
