// The input library's functions that the program uses, for the simulated desktop.
import type * as Robot from 'robotjs';
import { turnWheel } from './input';

const robot = {
  scrollMouse: (_x, y) => turnWheel(y),
} satisfies Partial<typeof Robot>;

export = robot;
