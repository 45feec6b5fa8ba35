// The input library's functions that the program uses, for the simulated desktop.
import type * as Robot from 'robotjs';
import { click, pressKey, turnWheel, type } from './input';
import { type MouseButton, readDesktop } from './state';

/**
 * Passes the library's mouse and key calls on to the simulated input, with key names translated
 * into those of a page. A name that the tables lack throws before anything changes on the desktop.
 */
const MODIFIERS: Record<string, string> = {
  control: 'Control',
  alt: 'Alt',
  shift: 'Shift',
  command: 'Meta',
};
const NAMED: Record<string, string> = {
  ...MODIFIERS,
  enter: 'Enter',
  escape: 'Escape',
  tab: 'Tab',
  left: 'ArrowLeft',
  up: 'ArrowUp',
  right: 'ArrowRight',
  down: 'ArrowDown',
  f4: 'F4',
};

function nameIn(names: Record<string, string>, key: string, problem: string): string {
  if (!names[key]) throw new Error(problem);
  return names[key];
}

/**
 * A single character stands for itself; longer names must be in `NAMED`.
 */
const keyOf = (key: string) => (key.length === 1 ? key : nameIn(NAMED, key, 'Invalid key code specified.'));

const robot = {
  getMousePos: () => readDesktop().cursor,
  scrollMouse: (_x, y) => turnWheel(y),
  mouseClick(button = 'left') {
    // The call carries no place, so the click goes where the shared desktop has its pointer.
    const { x, y } = readDesktop().cursor;
    click(x, y, button as MouseButton);
  },
  keyTap(key, modifiers = []) {
    // One modifier or a list of them will do: `'control'` and `['control']` both give
    // `['Control']`.
    const held = [modifiers].flat().map(name => nameIn(MODIFIERS, name, 'Invalid key flag specified.'));
    pressKey(keyOf(key), held);
  },
  // Takes one UTF-16 unit, so a character made of two units needs two calls and leaves two text
  // events.
  unicodeTap: unit => type(String.fromCharCode(unit), 'keys'),
  keyToggle: (key, change) => pressKey(keyOf(key), [], change as 'down' | 'up'),
} satisfies Partial<typeof Robot>;

export = robot;
