// Commits need an author. Where the user has named none, the repository gets one of its own.
import type { Git, GitRun } from './run-git';

const AUTHOR = { 'user.name': 'VQR', 'user.email': 'vqr@vqr.invalid' };

/** The run that failed, if one did. */
export async function nameAuthor(git: Git): Promise<GitRun | undefined> {
  for (const [setting, value] of Object.entries(AUTHOR)) {
    if ((await git('config', setting)).out.trim()) continue;
    const run = await git('config', setting, value);
    if (!run.ok) return run;
  }
  return undefined;
}
