// Commits, and tells whether there is a new commit, whatever became of the run.
import type { Git, GitRun } from './run-git';

/** Hooks that follow a commit, or tidying the repository up, may take longer than the run may: the commit stands. */
export async function makeCommit(git: Git, commit: () => Promise<GitRun>): Promise<GitRun> {
  const before = await git('rev-parse', 'HEAD');
  const run = await commit();
  // After any other failure a new commit is another program's.
  if (run.ok || !(run.isKilled || /repository has been updated/.test(run.err))) return run;
  const now = await git('rev-parse', 'HEAD');
  return { ...run, ok: now.ok && now.out !== before.out };
}

/** The branch is empty where the commit is on none. */
export async function whereMade(git: Git, { out }: GitRun): Promise<{ hash: string; branch: string }> {
  // Whoever asks later may be told of another commit, or of a branch that was switched to since.
  const [, named, made] = /^\[(.+?)(?: \(root-commit\))? ([\da-f]+)\] /m.exec(out) ?? [];
  if (named && made) return { hash: made, branch: named === 'detached HEAD' ? '' : named };
  const answers = await Promise.all([
    git('rev-parse', '--short', 'HEAD'),
    git('symbolic-ref', '--short', '--quiet', 'HEAD'),
  ]);
  const [hash, branch] = answers.map(answer => answer.out.trim());
  return { hash: hash!, branch: branch! };
}
