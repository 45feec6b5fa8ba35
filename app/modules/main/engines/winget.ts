// Tells how the system's package manager has ended an install.
import type { ChildRun } from '../processes/run-child';

const NOTHING_TO_UPDATE = 0x8a15002b;

/** It counts a package that is there already as a failure, and says so in the system's language. */
export const isInstalledNow = ({ code, stdout, stderr }: Pick<ChildRun, 'code' | 'stdout' | 'stderr'>) =>
  code === 0 || code === NOTHING_TO_UPDATE || /already installed/i.test(stdout + stderr);
