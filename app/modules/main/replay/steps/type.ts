// The step that enters a text: into its own box, else into whatever has the keyboard.
import { sleep } from '../../../../common/sleep';
import { windowInFront } from '../../gui/measure-window';
import { physicalClick } from '../../gui/rpa_click';
import { checkPasted } from '../../gui/window-check';
import { injectText } from '../../gui/workspace_text_inject';
import { checkKeys, checkPlace } from '../reach';
import type { StepKindHandler } from '../records';
import { canBeFound, findElementByUIA, findWindow } from '../window';

const FOCUS_MS = 200;

export const type: StepKindHandler = async (step, run) => {
  const { element, text } = step;
  const window = await findWindow(step);
  const box = canBeFound(element) ? await findElementByUIA(element, run.excludePids) : null;
  if (box) {
    await checkPlace(step, window, box);
    await physicalClick(box.x, box.y, 'click').catch(() => false);
    await sleep(FOCUS_MS);
  }
  const target = await checkKeys(step, window, box ? undefined : run.missed);
  // Another window may come up while the program that pastes is started.
  await injectText(text, (await windowInFront())?.hwnd);
  await checkPasted(target);
  return { result: { status: 'ok', method: 'type' } };
};
