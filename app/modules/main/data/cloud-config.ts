// The cloud address of the configuration file beside the program.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { programDir } from '../../../program';

/** Fails on a file that can't be read; answers nothing when the file names no address. */
export function configuredCloudUrl(): string | undefined {
  const { cloudUrl } = JSON.parse(readFileSync(join(programDir, 'config.json'), 'utf8'));
  return typeof cloudUrl === 'string' && cloudUrl ? cloudUrl : undefined;
}
