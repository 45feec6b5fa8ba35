// Commits, and tells whether there is a new commit, whatever became of the run.
import type { Git, GitRun } from './run-git';

/** Hooks that follow a commit, or tidying the repository up, may take longer than the run may: the commit stands. */
export async function makeCommit(git: Git, commit: () => Promise<GitRun>): Promise<GitRun> {
  const before = await git('rev-parse', 'HEAD');
  const run = await commit();
  if (run.ok) return run;
  const now = await git('rev-parse', 'HEAD');
  return { ...run, ok: now.ok && now.out !== before.out };
}
