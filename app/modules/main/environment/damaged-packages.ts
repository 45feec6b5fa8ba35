// Has pip fetch packages again that were damaged after their install, by a virus scanner for one.
import { join } from 'node:path';
import { getPythonScriptsDir, type PythonRun } from '../processes/env-py';

/** `run` starts the Python that has the packages; the options tell pip where it gets them. */
export async function fetchDamagedAgain(
  run: (args: string[]) => Promise<Pick<PythonRun, 'out'>>,
  options: readonly string[],
): Promise<void> {
  const { out } = await run([join(getPythonScriptsDir(), 'damaged_packages.py')]);
  // One that its index no longer has keeps none of the others waiting.
  for (const name of out.split(/\s+/).filter(Boolean)) {
    await run(['-m', 'pip', 'install', '--force-reinstall', '--no-deps', ...options, name]);
  }
}
