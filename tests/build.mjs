// The tests run the built program: whatever changed since the last build is built before them.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { buildIfStale } from '../dev/build.mjs';

/**
 * A version manager puts a program in Python's place that looks for the right one at every start, half a second long:
 * the tests find it at once. Answers the folder that leads there.
 */
function findPython() {
  const folder = mkdtempSync(join(tmpdir(), 'python-'));
  for (const name of ['python3', 'python']) {
    try {
      const ask = ['-c', 'import sys; print(sys.executable)'];
      const program = execFileSync(name, ask, {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
      }).trim();
      symlinkSync(program, join(folder, name));
    } catch {
      // Tests that need it say so.
    }
  }
  process.env.PATH = folder + delimiter + process.env.PATH;
  return folder;
}

export default async function setup(project) {
  await buildIfStale();
  project.onTestsRerun(buildIfStale);
  if (process.platform === 'win32') return undefined;
  const python = findPython();
  return () => rmSync(python, { recursive: true, force: true });
}
