// The tool that turns the mouse wheel over the window under the pointer.
import { _getCursorPos } from '../gui/cursor';
import { centreOf } from '../gui/display-picture';
import { windowUnder } from '../gui/measure-window';
import { receiptOf, withPixelVerify } from '../gui/pixel-diff';
import { humanizedScroll, physicalClick } from '../gui/rpa_click';
import type { Point } from '../gui/system-calls';
import { checkScrolled, checkWheel, liesAt } from '../gui/window-check';
import { prepareWindow, WINDOW_PARAMETERS, windowFields, withWindowNote } from '../gui/window-prepare';
import type { ModelWindow } from '../gui/window-target';
import { defineTool } from './tool-sdk';

/** At either end of a page nothing moves, which is no failure. */
const AT_THE_END =
  '【滚不动】画面没有变化 —— **大概率已经到顶/到底了**，别再滚了（也别截图确认，直接进行下一步或换方向）。滚轮只滚指针下面的那一栏：要滚的是另一栏，就先点一下那一栏的空白处。';

export default defineTool({
  name: 'workspace_scroll',
  description: 'Scroll the mouse wheel in the focused window (humanized small steps).',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      ...WINDOW_PARAMETERS,
      direction: { type: 'string', description: '滚动方向：up（向上）/ down（向下），默认 down' },
      amount: { type: 'number', description: '滚动格数（1 格约 3 行），默认 3；想一次滚很多可传 10-20' },
    },
  },
  async run(params, ctx) {
    const preparation = await prepareWindow(params);
    const direction = params.direction || 'down';
    const amount = params.amount || 3;
    const delta = direction === 'up' ? amount : -amount;
    const { window } = preparation;
    const pointer = await pointAt(window);
    const scrolled = await windowUnder(pointer.x, pointer.y).catch(() => null);
    const verification = await withPixelVerify({
      ctx,
      region: scrolled?.rect,
      async action() {
        await checkWheel(window);
        await humanizedScroll(delta, { ctx });
        await checkScrolled(window);
      },
    });
    const receipt = receiptOf(verification, '滚动');
    const hint = receipt.effect_verified === false ? AT_THE_END : receipt.hint;
    return {
      success: true,
      direction,
      amount,
      delta,
      ...windowFields(preparation),
      ...withWindowNote(preparation, { ...receipt, hint }),
    };
  },
});

/** The wheel turns what lies under the pointer: that goes into the window's middle, unless it is in the window already. */
async function pointAt(window: ModelWindow | null): Promise<Point> {
  const pointer = _getCursorPos();
  if (!window || (await liesAt(window, pointer))) return pointer;
  const middle = centreOf(window.rect);
  await physicalClick(middle.x, middle.y, 'move');
  return middle;
}
