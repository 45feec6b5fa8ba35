// Tells git which files are the brain's: what it remembers of the project, and the tasks of other conversations, are no
// changes of the user's.
import { attempt } from '../../../../common/attempt';
import { knownPaths } from '../kit';

/** For commands that take paths. */
export const onlyBrain = (root: string): string[] => [
  ':(top,glob)**/.vqr/**',
  ...oldEntries(root).map(path => `:(literal)${path}`),
];
export const withoutBrain = (root: string): string[] =>
  onlyBrain(root).map(path => path.replace('(', '(exclude,'));

/** For `git clean`, which deletes a whole new folder though paths leave a part of it out. */
export const brainPatterns = (root: string, fromTop: string): string[] => [
  '.vqr',
  ...oldEntries(root).map(path => `/${fromTop}${path}`.replace(/[\\*?[\]]/g, '\\$&')),
];

/** Where older versions kept it. */
const oldEntries = (root: string): string[] => attempt(() => knownPaths().oldEntries(root), []);
