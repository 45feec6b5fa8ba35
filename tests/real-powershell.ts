// The real PowerShell 7, which runs here and in wine.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
// @ts-expect-error It has no types.
import { powershellFolder } from '../dev/powershell/make.mjs';

const folder = join(powershellFolder, process.platform === 'win32' ? 'windows' : 'linux');

/** The folder of `powershell`, for the front of PATH; nothing where it couldn't be made. */
export const realPowerShell = existsSync(folder) ? folder : undefined;

// It tells its makers of each start.
process.env['POWERSHELL_TELEMETRY_OPTOUT'] = '1';
