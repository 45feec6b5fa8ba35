// The user's folder choices and page preferences in `vqr-user-config.json`.
import { join } from 'node:path';
import { app } from 'electron';
import { attempt } from '../../../common/attempt';
import { changeRecord, readRecord } from '../files/json-file';

export type UserConfig = Record<string, unknown> & { rpaScriptsDir?: unknown; clueDir?: unknown };

const configFile = () => join(app.getPath('userData'), 'vqr-user-config.json');

/** A missing or malformed file reads as empty. */
export const readUserConfig = (): UserConfig => attempt(() => readRecord<UserConfig>(configFile())) ?? {};

/** Answers whether the change is on the disk. */
export function updateUserConfig(change: (config: UserConfig) => void): boolean {
  try {
    changeRecord<UserConfig>(configFile(), (config = {}) => {
      change(config);
      return config;
    });
    return true;
  } catch {
    return false;
  }
}
