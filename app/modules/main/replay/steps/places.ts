// Where a step's point lies now.
import type { WindowRect } from '../../../../common/recorded-script';
import type { Step } from '../records';
import { isNumber } from '../shared';

/** The step's point at the same place of the window, wherever that is now. */
export function pointInWindow(step: Step, window: WindowRect | null) {
  if (!window) return null;
  const { relX, relY, windowRect, absX, absY } = step;
  const { left, top } = window;
  if (isNumber(relX) && isNumber(relY)) return { x: left + relX, y: top + relY, road: 'relative' } as const;
  if (![windowRect?.left, windowRect?.top, absX, absY].every(isNumber)) return null;
  const x = left + absX! - windowRect!.left;
  const y = top + absY! - windowRect!.top;
  return { x, y, road: 'relative_from_rect' } as const;
}
