// What it takes to find an anchor in a picture, and what both ways to search for it answer.
import type { Pattern } from './anchor-pattern';
import type { Picture } from './pixels';

export interface AnchorTask {
  anchor: Picture;
  pattern: Pattern;
  search: Picture;
  /** A channel that differs by this much is another colour. */
  tolerance: number;
  neededProbes: number;
  hasProbes(place: number): boolean;
}

/** A place is the pixel of the searched picture that lies under the anchor's first one. */
export interface AnchorPlaces {
  /** A bit for each of 32 places beside each other that needs a closer look; x is a multiple of 32. */
  worthALook(x: number, y: number): number;
  /** How many scored pixels differ at a place: exact up to the limit, else any higher number. */
  missesAt(place: number, limit: number): number;
}
