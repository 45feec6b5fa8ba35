// The tool that drags with the mouse from one place to another.
import { aimAt, provenBy } from '../gui/aim';
import { receiptOf, withPixelVerify } from '../gui/pixel-diff';
import { physicalDrag } from '../gui/rpa_click';
import { checkOnScreen } from '../gui/window-check';
import { prepareWindow, reachedFields, WINDOW_PARAMETERS, withWindowNote } from '../gui/window-prepare';
import { defineTool } from './tool-sdk';

/** What lies beside the way may move, too: the neighbours in a list. */
const MARGIN = 40;

export default defineTool({
  name: 'workspace_drag',
  description: 'Drag the mouse between two screen positions (physical pixels, humanized).',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      ...WINDOW_PARAMETERS,
      fromX: { type: 'number', description: 'Start X coordinate in PHYSICAL screen pixels' },
      fromY: { type: 'number', description: 'Start Y coordinate in PHYSICAL screen pixels' },
      toX: { type: 'number', description: 'End X coordinate in PHYSICAL screen pixels' },
      toY: { type: 'number', description: 'End Y coordinate in PHYSICAL screen pixels' },
      button: { type: 'string', description: 'Mouse button: left (default), right' },
    },
    required: ['fromX', 'fromY', 'toX', 'toY'],
  },
  async run(params, ctx) {
    // Preparing the window stays outside the action below, so it is over before the watched step
    // begins.
    const preparation = await prepareWindow(params);
    const { fromX, fromY, toX, toY } = params;
    const button = params.button || 'left';
    // The region spans both ends, whichever way the drag goes, plus the margin on each side. From
    // (100, 200) to (300, 150) it starts at (60, 110) and is 280 wide and 130 high.
    const verification = await withPixelVerify({
      ctx,
      region: {
        x: Math.round(Math.min(fromX, toX) - MARGIN),
        y: Math.round(Math.min(fromY, toY) - MARGIN),
        width: Math.round(Math.abs(toX - fromX) + 2 * MARGIN),
        height: Math.round(Math.abs(toY - fromY) + 2 * MARGIN),
      },
      async action() {
        // The window needn't lie there: things are dragged out of windows.
        checkOnScreen(toX, toY);
        // Only the start is aimed at in the window; for the end it is enough to lie on the screen.
        // Both steps come before the drag, so if either throws, nothing is dragged.
        const isUp = await aimAt(preparation.window, { x: fromX, y: fromY });
        const isDragged = await physicalDrag(fromX, fromY, toX, toY, button);
        // An unconfirmed drag leaves the action as an error, so the successful result below isn't
        // built from it.
        if (!isDragged) throw new Error('拖拽没有得到确认，可能没有拖动');
        return isUp;
      },
    });
    // The coordinates go back as they were given; only the watched region is rounded.
    return {
      success: true,
      fromX,
      fromY,
      toX,
      toY,
      button,
      ...reachedFields(preparation),
      ...withWindowNote(preparation, receiptOf(provenBy(verification), '拖拽')),
    };
  },
});
