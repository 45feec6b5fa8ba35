// Brings the mouse to where it is to be pressed, and only then looks who is there: a window that comes up between the
// look and the press would get it.
import type { PixelVerification } from './pixel-diff';
import { physicalClick } from './rpa_click';
import * as replayHost from './rpa_replay_host';
import type { Point } from './system-calls';
import { checkOnScreen, checkPoint, isUpAt } from './window-check';
import type { ModelWindow } from './window-target';

/**
 * Fails unless the window lies at the point; where none is meant, any will do. Answers whether what lies there is in
 * front already. A press right afterwards goes through the helper that runs now, which takes a millisecond.
 */
export async function aimAt(window: ModelWindow | null, { x, y }: Point): Promise<boolean> {
  checkOnScreen(x, y);
  replayHost.ensure();
  const isThere = await physicalClick(x, y, 'move');
  // Where no helper can run, the mouse takes another road from now on.
  if (!isThere && !replayHost.isRunning()) await physicalClick(x, y, 'move');
  const isUp = await isUpAt({ x, y });
  await checkPoint(window, x, y);
  return isUp;
}

/** A window that comes up changes the picture by itself, whatever the press did in it. */
export const provenBy = (verification: PixelVerification<boolean>): PixelVerification =>
  verification.actionResult
    ? verification
    : {
        ...verification,
        verified: null,
        ratio: null,
        reason: '操作前它的窗口不在最前面，窗口一上来画面就会变',
      };
