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

/** Where older versions kept it. */
const oldEntries = (root: string): string[] => attempt(() => knownPaths().oldEntries(root), []);
