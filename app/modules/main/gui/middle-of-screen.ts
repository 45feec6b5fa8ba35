// The part of the screen that shows what keys and wheel do: its middle, away from the task bar and its clock.
import { type Rectangle, type Size, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { physicalSizeOf } from './display-picture';

/** In physical pixels of the primary display; nothing when that can't be asked. */
export const middleOfScreen = (sizeFor: (screen: Size) => Size): Rectangle | undefined =>
  attempt(() => {
    const whole = physicalSizeOf(screen.getPrimaryDisplay());
    const { width, height } = sizeFor(whole);
    const x = Math.round((whole.width - width) / 2);
    const y = Math.round((whole.height - height) / 2);
    return { x, y, width, height };
  });
