// The program folder and what its own description says.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The folder of the entry module, `config.json`, the local pages and the skills. Chromium writes the letter of a
 * drive as a capital, and addresses of the program's own pages are compared with what it writes.
 */
export const programDir = __dirname.replace(/^[a-z]:/, drive => drive.toUpperCase());

export const description = JSON.parse(readFileSync(join(programDir, 'package.json'), 'utf8')) as {
  name: string;
  version: string;
};

let toolsDir: string | undefined;

/** The folder whose modules are the agent's tools. */
export function getToolsDir(): string {
  toolsDir ??= process.env['VQR_TOOLS_DIR'] || join(programDir, 'modules', 'main', 'tools');
  return toolsDir;
}
