// Has the commit gate judge a commit that skips the repository's hooks, by the assertions alone.
import { pythonProgram } from '../../processes/env-py';
import { runChild } from '../../processes/run-child';
import { findKitFile, inEveryRoot } from '../kit';
import { chosenUserBrainDir } from '../user-brain';
import { gitIn } from './run-git';
import { copyStaged, hasFilesTakenOut, withOwnIndex } from './staged';

const LIMIT = { timeoutMs: 30_000 };
const REFUSED = '[闸门] 提交被拦下';

/** Answers the gate's reasons; nothing when the commit may go on, or there is no Python to ask. */
export async function judgeCommit(root: string, paths: readonly string[]): Promise<string> {
  const gate = findKitFile('precommit-check.py', inEveryRoot('ai/brain-kit'));
  if (!gate) return '';
  return withOwnIndex(async ownIndex => {
    const index = paths.length ? ownIndex : undefined;
    if (index) await stageAlone(root, index, paths);
    const { code, stdout } = await runChild(pythonProgram(), [gate, '--assertions'], {
      ...LIMIT,
      cwd: root,
      utf8: true,
      env: {
        ...process.env,
        PYTHONIOENCODING: 'utf-8',
        VQR_USER_BRAIN: chosenUserBrainDir(),
        ...(index && { GIT_INDEX_FILE: index }),
      },
    });
    return code === 1 && stdout.startsWith(REFUSED) ? stdout.trim() : '';
  });
}

/** In an index of their own, since others may be staged that this commit leaves out. */
async function stageAlone(root: string, index: string, paths: readonly string[]): Promise<void> {
  // Adding would read those from the disk again, and the commit holds their removal.
  if ((await hasFilesTakenOut(root)) && (await copyStaged(root, index, paths)).ok) return;
  const git = gitIn(root, { ...LIMIT, index });
  await git('read-tree', 'HEAD');
  for (const path of paths) await git('add', '-A', '--', path);
}
