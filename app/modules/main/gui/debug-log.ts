// The diary of everything that finds, clicks and records on the desktop: one file beside the recordings.
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { getScriptsDir } from '../data/rpa-paths';

/** The entry begins with the tag of who writes it. A lost line disturbs nobody. */
export const logStep = (entry: string): void =>
  attempt(() =>
    appendFileSync(join(getScriptsDir(), 'rpa_debug.log'), `[${new Date().toISOString()}]${entry}\n`),
  );
