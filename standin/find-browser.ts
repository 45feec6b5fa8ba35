// Finds the installed browser that takes Electron's place, for the program, its tests and its tools alike.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** As Playwright takes it; without one on PATH it looks where Chrome is installed by itself. */
export function findBrowser(): { executablePath: string } | { channel: string } {
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  const executablePath = folders
    .flatMap(folder => PROGRAMS.map(program => join(folder, program)))
    .find(file => existsSync(file));
  return executablePath ? { executablePath } : { channel: 'chrome' };
}
