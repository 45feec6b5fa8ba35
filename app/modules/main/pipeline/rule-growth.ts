// Tells whether the agent wrote down what it learned: the rule files are measured before the work and after it.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { chosenUserBrainDir } from '../brain/user-brain';

/** Target to fingerprint: the size in bytes and the number of list lines. */
export type GrowthSnapshot = Record<string, string>;

const ABSENT = 'absent';
const UNREADABLE = 'err';

/** As the agent is told. */
export const WATCHED_TARGETS = [
  'G-observations.md',
  'G-rules.md',
  'G-assertions.md',
  '.vqr/memory/L4-rules.md',
  '.vqr/assertions/*.md',
];

export function _growthSnapshot(root: string): GrowthSnapshot {
  const brain = chosenUserBrainDir();
  const files = {
    ...(brain && {
      'G-observations': join(brain, 'G-observations.md'),
      'G-rules': join(brain, 'G-rules.md'),
      'G-assertions': join(brain, 'G-assertions.md'),
    }),
    'L4-rules': join(root, '.vqr', 'memory', 'L4-rules.md'),
  };
  const snapshot = Object.entries(files).map(([target, file]) => [
    target,
    fingerprint(file, () => [readFileSync(file)]),
  ]);
  const assertions = join(root, '.vqr', 'assertions');
  return Object.fromEntries([...snapshot, ['项目断言', fingerprint(assertions, () => textsIn(assertions))]]);
}

function textsIn(folder: string): Buffer[] {
  const names = readdirSync(folder).filter(name => /\.(md|txt)$/i.test(name) && !/^readme/i.test(name));
  return names.flatMap(name => attempt(() => readFileSync(join(folder, name))) ?? []);
}

function fingerprint(path: string, read: () => Buffer[]): string {
  if (!existsSync(path)) return ABSENT;
  try {
    const contents = read();
    const bytes = contents.reduce((sum, content) => sum + content.length, 0);
    const bullets = contents.flatMap(content => content.toString().match(/^[^\S\n]*[-*+]/gm) ?? []).length;
    return `${bytes}:${bullets}`;
  } catch {
    return UNREADABLE;
  }
}

/** A shorter file has changed, too; one that can't be measured tells nothing. */
export const _growthChanged = (before: GrowthSnapshot | undefined, now: GrowthSnapshot): boolean =>
  !before ||
  Object.entries(now).some(
    ([target, print]) =>
      print !== before[target] && ![ABSENT, UNREADABLE].includes(print) && before[target] !== UNREADABLE,
  );
