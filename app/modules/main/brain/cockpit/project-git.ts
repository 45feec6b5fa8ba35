// What git tells the cockpit of a project.
import { gitSafe, readGit } from '../git/run-git';

export interface Change {
  /** The states in index and work tree, a character each. */
  code: string;
  /** As git prints it: a renamed file with both names. */
  shown: string;
  /** Where the file is now, from the project's folder. */
  path: string;
}

export interface ProjectGit {
  isRepo: boolean;
  branch: string | null;
  /** Null when git can't tell. */
  changes: Change[] | null;
  lastCommit?: { hash: string; subject: string; date: string };
  /** Commits that the main branch on the server lacks; none where there is no such branch. */
  unpushed?: number;
}

/** One run after the other: each start of a program holds the main process up for a moment. */
export async function readProject(root: string): Promise<ProjectGit> {
  if ((await gitSafe(root, ['rev-parse', '--is-inside-work-tree'])) !== 'true') {
    return { isRepo: false, branch: null, changes: null };
  }
  const branch = await gitSafe(root, ['rev-parse', '--abbrev-ref', 'HEAD']);
  const listing = await readGit(root, ['status', '--short', '--no-branch']);
  const commit = await gitSafe(root, ['log', '-1', '--pretty=%H%x1f%s%x1f%cI']);
  const [hash = '', subject = '', date = ''] = commit?.split('\x1f') ?? [];
  const unpushed = await gitSafe(root, ['rev-list', '--count', 'origin/master..HEAD']);
  return {
    isRepo: true,
    branch,
    changes: listing === null ? null : listing.split('\n').filter(Boolean).map(changeIn),
    ...(hash && { lastCommit: { hash, subject, date } }),
    ...(unpushed !== null && { unpushed: Number(unpushed) }),
  };
}

function changeIn(line: string): Change {
  const shown = line.slice(3).trim();
  return { code: line.slice(0, 2), shown, path: pathIn(shown) };
}

/** The last name of the line. One with a blank or a special sign in it stands in quotes, much like in JSON. */
function pathIn(shown: string): string {
  const name = /(?:"(?:[^"\\]|\\.)*"|[^ ]+)$/.exec(shown)?.[0] ?? shown;
  if (!name.startsWith('"')) return name;
  try {
    return JSON.parse(name) as string;
  } catch {
    return name;
  }
}

/** For the page, which shows the first of them. */
export function recentChanges({ changes }: ProjectGit) {
  if (!changes) return null;
  const all = changes.map(({ code, shown }) => ({ flag: code.trim() || 'M', file: shown }));
  return { all, total: all.length, shown: all.slice(0, 12) };
}
