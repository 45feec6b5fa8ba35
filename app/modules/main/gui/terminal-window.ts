// Tells consoles and terminals from other windows: there Ctrl+C copies nothing but interrupts what was typed.
import type { SeenWindow } from './measure-window';
import { listProcesses } from './window-actions';

/** In the class of the window, or in the name of the program behind it. */
const TERMINAL =
  /console|terminal|mintty|putty|kitty|alacritty|wezterm|conemu|mobaxterm|xshell|securecrt|finalshell|\b(tabby|hyper|warp)\b/i;

export function isTerminal({ className, pid }: SeenWindow): boolean {
  return TERMINAL.test(className) || listProcesses([pid]).some(({ name }) => TERMINAL.test(name));
}
