// The part of the screen that shows what keys and wheel do: the middle of a display, away from the task bar and its
// clock.
import type { Rectangle, Size } from 'electron';
import { attempt } from '../../../common/attempt';
import { displayAt } from './display-picture';
import type { Point } from './system-calls';

/** In physical pixels, of the display at a place or else of the primary one; nothing when displays can't be asked. */
export const middleOfScreen = (sizeFor: (screen: Size) => Size, at?: Point): Rectangle | undefined =>
  attempt(() => {
    const { place } = displayAt(at);
    const { width, height } = sizeFor(place);
    const x = Math.round(place.x + (place.width - width) / 2);
    const y = Math.round(place.y + (place.height - height) / 2);
    return { x, y, width, height };
  });
