// The step that turns the wheel over its window.
import { sleep } from '../../../../common/sleep';
import { _getCursorPos } from '../../gui/cursor';
import { humanizedScroll, physicalClick } from '../../gui/rpa_click';
import { checkScrolled } from '../../gui/window-check';
import { checkPlace } from '../reach';
import type { StepKindHandler } from '../records';
import { isNumber, isPositive } from '../shared';
import { findWindow } from '../window';
import { pointInWindow } from './places';

/** A window notices the pointer late, and scrolls on for a moment. */
const SETTLE_MS = 120;

export const scroll: StepKindHandler = async (step, run) => {
  const { scrollFindMax, scrollAmount, scrollAmtMin, scrollAmtMax, scrollGapMin, scrollGapMax } = step;
  const window = await findWindow(step);
  const { x, y } = pointInWindow(step, window) ?? { x: step.absX, y: step.absY };
  // Without a place the wheel turns wherever the pointer is.
  await physicalClick(x, y, 'move');
  await sleep(SETTLE_MS);
  await checkPlace(step, window, _getCursorPos());
  await humanizedScroll(step.scrollDir === 'up' ? 1 : -1, {
    times: isPositive(scrollFindMax) ? scrollFindMax : isNumber(scrollAmount) ? scrollAmount : 1,
    amtMin: isPositive(scrollAmtMin) ? scrollAmtMin : 1,
    amtMax: isPositive(scrollAmtMax) ? scrollAmtMax : undefined,
    gapMin: scrollGapMin ?? undefined,
    gapMax: scrollGapMax ?? undefined,
    ctx: run,
  });
  // After a cancel the mouse is the user's again.
  if (!run.isCancelled()) await checkScrolled(window?.window ?? null);
  await sleep(SETTLE_MS);
  return { result: { status: 'ok', absX: x, absY: y, method: 'scroll' } };
};
