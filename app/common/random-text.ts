// Endings that keep names of the same moment apart.
import { randomInt } from 'node:crypto';

/** So many random digits and lower-case letters. */
export const randomText = (length: number) =>
  randomInt(36 ** length)
    .toString(36)
    .padStart(length, '0');
