// The user's folder choices and page preferences in `vqr-user-config.json`.
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { isRecord } from '../../../common/is-record';
import { replaceFileSync } from '../files/replace-file';

export type UserConfig = Record<string, unknown> & { rpaScriptsDir?: unknown; clueDir?: unknown };

const configFile = () => join(app.getPath('userData'), 'vqr-user-config.json');

function parseConfig(): UserConfig | null {
  try {
    const config: unknown = JSON.parse(readFileSync(configFile(), 'utf8'));
    return isRecord(config) ? config : null;
  } catch {
    return null;
  }
}

/** A missing or malformed file reads as empty. */
export const readUserConfig = (): UserConfig => parseConfig() ?? {};

/** Changes the file as a whole. One that can't be read is set aside first, so that nothing in it is lost. */
export function updateUserConfig(change: (config: UserConfig) => void): boolean {
  const file = configFile();
  try {
    const current = parseConfig();
    if (!current && existsSync(file)) copyFileSync(file, `${file}.broken-${Date.now()}`);
    const config = current ?? {};
    change(config);
    replaceFileSync(file, JSON.stringify(config, null, 2));
    return true;
  } catch {
    return false;
  }
}
