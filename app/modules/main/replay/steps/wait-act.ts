// What a step does between two looks for an element: scroll on, click something that loads more, or nothing.
import type { WaitAct, WindowRect } from '../../../../common/recorded-script';
import { humanizedScroll, physicalClick } from '../../gui/rpa_click';
import { anchorMatch, type Point, pictureOf } from '../anchor';
import { checkPlace } from '../reach';
import type { Run, Step } from '../records';
import { isNumber, isPositive } from '../shared';
import type { FoundWindow } from '../window';
import { pointAtWindow, sizeOf, upTo50, wholeWindow } from './places';

const NOTCHES = 5;
const THRESHOLD = 0.8;

type Act<Type extends WaitAct['type']> = Partial<Extract<WaitAct, { type: Type }>>;

export async function actMeanwhile(step: Step, window: FoundWindow, run: Run): Promise<void> {
  const act = step.waitAct;
  if (run.isCancelled() || act?.type === 'none') return;
  if (act?.type !== 'click' && act?.type !== 'anchor') return scrollOn(step, act ?? {}, window, run);
  const point = act.type === 'click' ? fixedPoint(act, window) : await findButton(act, window);
  if (!point) return;
  await checkPlace(step, window, point);
  await physicalClick(point.x, point.y, act.action || 'click');
}

function fixedPoint({ relX, relY, absX, absY }: Act<'click'>, { left, top }: WindowRect): Point | null {
  if (isNumber(relX) && isNumber(relY)) return { x: left + relX, y: top + relY };
  return isNumber(absX) && isNumber(absY) ? { x: absX, y: absY } : null;
}

/** One that can't be found or read isn't clicked this time. */
async function findButton(act: Act<'anchor'>, window: WindowRect): Promise<Point | null> {
  const png = await pictureOf(act).catch(() => null);
  if (!png) return null;
  const { physW, physH = 0 } = act;
  const scale = isPositive(physW) ? { physW, physH } : null;
  const match = await anchorMatch(window, png, wholeWindow(window), scale);
  if (!match || match.score < (act.threshold || THRESHOLD)) return null;
  const { width, height } = sizeOf(act);
  return { x: window.left + match.x + width / 2, y: window.top + match.y + height / 2 };
}

/** What a person has set on the step goes before what was recorded with the action. */
async function scrollOn(step: Step, act: Act<'scroll'>, window: FoundWindow, run: Run): Promise<void> {
  await pointAtWindow(window, run);
  const notches = upTo50(step.scrollFindStep, isNumber(act.amount) ? act.amount : NOTCHES);
  const amtMin = upTo50(step.scrollAmtMin, notches);
  const amtMax = upTo50(step.scrollAmtMax, amtMin);
  await humanizedScroll(act.dir === 'up' ? 1 : -1, { times: 1, amtMin, amtMax, fast: true, ctx: run });
}
