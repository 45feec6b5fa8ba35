// Programs that a test puts in front of PATH, in place of those that the program would start.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { vi } from 'vitest';
import { getCurrentTest } from 'vitest/suite';

/**
 * File name to script; a script without a first line of its own runs in the shell. Answers their folder. Windows runs
 * no such scripts: there the test is skipped.
 */
export function writePrograms(scripts: Record<string, string>): string {
  if (process.platform === 'win32') getCurrentTest()?.context.skip('needs shell scripts');
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(folder, name), script.startsWith('#!') ? script : `#!/bin/sh\n${script}\n`, {
      mode: 0o755,
    });
  }
  return folder;
}

/** The same, in front of the test's own PATH. */
export function putPrograms(scripts: Record<string, string>): string {
  const folder = writePrograms(scripts);
  vi.stubEnv('PATH', folder + delimiter + process.env['PATH']);
  return folder;
}
