// The user's brain folder, whose rules and memory hold for every project.
import { join } from 'node:path';
import { app } from 'electron';
import { attempt } from '../../../common/attempt';

/** None when Electron can't name the user-data folder. */
export const userBrainDir = (): string | undefined => attempt(() => join(app.getPath('userData'), 'brain'));

/** The same, unless the environment names another one. */
export const chosenUserBrainDir = (): string | undefined =>
  process.env['VQR_USER_BRAIN']?.trim() || userBrainDir();
