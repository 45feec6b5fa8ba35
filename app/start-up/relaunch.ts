// Starts the program again after an install, so that it runs in a fresh environment.
import { app } from 'electron';

/** Marks a process that was started this way: an install that "succeeds" at every start must not restart for ever. */
const MARK = '--relaunched-after-install';

export const mayRelaunch = () => !process.argv.includes(MARK);

/** Ends this process at once, without the quit paths: the next start stops the engines that this one started. */
export function relaunch(): void {
  app.relaunch({ args: [...process.argv.slice(1), MARK] });
  app.exit(0);
}
