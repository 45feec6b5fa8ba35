// The step that enters a text: into its own box, else into whatever has the keyboard.
import { sleep } from '../../../../common/sleep';
import { physicalClick } from '../../gui/rpa_click';
import { injectText } from '../../gui/workspace_text_inject';
import type { StepKindHandler } from '../records';
import { canBeFound, findElementByUIA } from '../window';

const FOCUS_MS = 200;

export const type: StepKindHandler = async ({ element, text }, run) => {
  const box = canBeFound(element) ? await findElementByUIA(element, run.excludePids) : null;
  if (box) {
    await physicalClick(box.x, box.y, 'click').catch(() => false);
    await sleep(FOCUS_MS);
  }
  injectText(text);
  return { result: { status: 'ok', method: 'type' } };
};
