// A project of a test, under git or not.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** The user's own settings of git take no part. */
process.env['GIT_CONFIG_GLOBAL'] = process.env['GIT_CONFIG_SYSTEM'] = '/dev/null';

export function makeProject() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'project-')));
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', root, ...args], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
  const write = (...names: string[]) => {
    for (const name of names) {
      mkdirSync(dirname(join(root, name)), { recursive: true });
      writeFileSync(join(root, name), `${name}\n`, { flag: 'a' });
    }
  };
  return { root, git, write };
}

/** With one commit of the given files. */
export function makeRepository(...names: string[]) {
  const project = makeProject();
  const { git, write } = project;
  git('init', '-q', '-b', 'main');
  git('config', 'user.name', 'Developer');
  git('config', 'user.email', 'developer@example.com');
  write(...names);
  git('add', '-A');
  git('commit', '-q', '--allow-empty', '-m', 'first');
  return project;
}
