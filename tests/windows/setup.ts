// What tests written on Linux need to run on Windows.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { vi } from 'vitest';
import { getCurrentTest } from 'vitest/suite';

// Windows has other names for the folders that tests move: they move under both.
const NAMES: Record<string, string[]> = { HOME: ['USERPROFILE'], TMPDIR: ['TEMP', 'TMP'] };
process.env['TEMP'] = process.env['TMP'] = process.env['TMPDIR'];
const stubEnv = vi.stubEnv.bind(vi);
vi.stubEnv = ((name: string, value: string) => {
  for (const other of NAMES[name] ?? []) stubEnv(other, value);
  return stubEnv(name, value);
}) as typeof vi.stubEnv;

const isInstalled = (program: string) =>
  (process.env['PATH'] ?? '').split(delimiter).some(folder => existsSync(join(folder, `${program}.exe`)));

/** A test that itself starts a program which isn't there, such as git or sh, is skipped. */
vi.mock('node:child_process', async loadOriginal => {
  const original = await loadOriginal<typeof import('node:child_process')>();
  const orSkip =
    (start: (program: string, ...rest: never[]) => unknown) =>
    (program: string, ...rest: never[]) => {
      const isNamed = /^\w+$/.test(program);
      if (isNamed && !isInstalled(program)) getCurrentTest()?.context.skip(`needs ${program}`);
      return start(program, ...rest);
    };
  return {
    ...original,
    execFileSync: orSkip(original.execFileSync),
    spawnSync: orSkip(original.spawnSync),
    spawn: orSkip(original.spawn),
  };
});
