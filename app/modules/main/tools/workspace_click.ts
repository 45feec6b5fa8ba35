// The tool that clicks: a numbered element of the latest observation, or a place.
import type { ParametersOf } from '../../../common/tool-types';
import { aimAt, provenBy } from '../gui/aim';
import { get } from '../gui/element-cache';
import { inputLibrary } from '../gui/input-library';
import { DEFAULT_REGION_SIZE, receiptOf, withPixelVerify } from '../gui/pixel-diff';
import { refusal } from '../gui/refusal';
import { physicalClick } from '../gui/rpa_click';
import { meantAt } from '../gui/window-check';
import { type Preparation, prepareWindow, reachedFields, withWindowNote } from '../gui/window-prepare';
import { conversationOf } from '../permissions/read-before-write';
import { defineTool } from './tool-sdk';

/**
 * Turns an element number or a pair of screen coordinates into one click and reports what the
 * pixels around the place say about it. The window is prepared first, then the target is resolved,
 * and a refusal ends the run before anything is clicked. Aiming and clicking form the action of
 * the pixel check, in that order, and the receipt made from that check is merged with the target
 * and the window's details.
 */
const parameters = {
  type: 'object',
  properties: {
    hwnd: {
      type: 'string',
      description:
        'Window handle to activate BEFORE clicking (from window_mgmt list). More reliable than windowTitle.',
    },
    windowTitle: {
      type: 'string',
      description:
        'Window title substring to activate before clicking. Use hwnd if the title changes (e.g. notepad adds * when unsaved).',
    },
    element_id: {
      type: 'number',
      description: '要点击的元素编号（来自 rpa_uia 返回的 element_id，从 1 开始）。给了它就不用传坐标。',
    },
    x: {
      type: 'number',
      description: '横向坐标：**屏幕物理像素**（以屏幕左边缘为 0）。用 element_id 时可不传。',
    },
    y: {
      type: 'number',
      description: '纵向坐标：**屏幕物理像素**（以屏幕上边缘为 0）。用 element_id 时可不传。',
    },
    button: { type: 'string', description: '鼠标键：left=左键（默认）/ right=右键 / middle=中键' },
    double: { type: 'boolean', description: 'Double click (default false)' },
  },
} as const;

export default defineTool({
  name: 'workspace_click',
  description: 'Click at a pixel position, or click a numbered element from rpa_uia output.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters,
  async run(params, ctx) {
    const preparation = await prepareWindow(params);
    const target = findTarget(params, conversationOf(ctx));
    // A resolved target has no `success` key, so its presence singles out a refusal, which goes
    // back to the caller unchanged.
    if ('success' in target) return target;

    // What remains in `element` is the number, name, type and age of the element. For bare
    // coordinates it is empty and adds nothing to the result.
    const { x, y, seenIn, ...element } = target;
    // The prepared window goes first. Without one, the window in which the element was seen is
    // looked up for this place. Bare coordinates with no window leave null.
    const window = preparation.window ?? (seenIn && (await meantAt(seenIn, { x, y }))) ?? null;
    const button = params.button || 'left';
    const double = params.double === true;
    const half = DEFAULT_REGION_SIZE / 2;
    // The watched square has the target in its middle: if its size were 100, a click at (500, 300)
    // would be watched from (450, 250).
    const verification = await withPixelVerify({
      ctx,
      region: {
        x: Math.round(x - half),
        y: Math.round(y - half),
        width: DEFAULT_REGION_SIZE,
        height: DEFAULT_REGION_SIZE,
      },
      async action() {
        const isUp = await aimAt(window, { x, y });
        const isClicked = await click(x, y, button, double);
        // Throwing keeps an unconfirmed click from ending the action like a confirmed one.
        if (!isClicked) throw new Error('点击没有得到确认，可能没有点下去');
        return isUp;
      },
    });
    const receipt = receiptOf(provenBy(verification), '点击');
    return {
      success: true,
      x,
      y,
      button,
      double,
      ...element,
      ...reachedFields(preparation),
      ...withWindowNote(placeOnly(preparation), receipt),
    };
  },
});

/** A number that is no longer good is never replaced by a guess: a wrong click costs more than a second look. */
function findTarget({ element_id, x, y }: ParametersOf<typeof parameters>, conversation: string) {
  // The number wins when coordinates are given as well. A number that fails the lookup ends in a
  // refusal and doesn't fall back to x and y.
  if (element_id != null) {
    const lookup = get(element_id, conversation);
    if (!lookup.ok)
      return refusal(lookup.error, LOOKUP_ERRORS.get(lookup.error) ?? '编号不存在', lookup.hint);
    const { item, ageMs, seenIn } = lookup;
    return {
      x: item.cx,
      y: item.cy,
      seenIn,
      element_id: item.id,
      element_name: item.name,
      element_type: item.controlType,
      element_age_ms: ageMs,
    };
  }
  // The comparison with null matters, since 0 is a valid coordinate at the left or top edge. One
  // coordinate alone isn't enough.
  if (x != null && y != null) return { x, y, seenIn: undefined };
  return refusal(
    'MISSING_TARGET',
    '缺少点击目标',
    '要么给 element_id（来自 rpa_uia 返回的 id），要么给 x/y 物理像素坐标。',
  );
}

/**
 * Codes that have no entry here get the general text in `findTarget`.
 */
const LOOKUP_ERRORS = new Map<string, string>([
  ['NO_CACHE', '还没有可点的编号'],
  ['EXPIRED', '编号已过期'],
  ['SCROLLED', '观察之后滚动过'],
  ['WINDOW_MOVED', '窗口已经不在观察时的位置'],
]);

/** The helpers know no middle button: they bring the pointer there, and the input library presses it. */
async function click(x: number, y: number, button: string, double: boolean): Promise<boolean> {
  if (double) return physicalClick(x, y, 'doubleclick');
  if (button !== 'middle') return physicalClick(x, y, button === 'right' ? 'rightclick' : 'click');
  const isThere = await physicalClick(x, y, 'move');
  // The press takes no coordinates and happens wherever the pointer is, so it must wait until the
  // move has been confirmed.
  if (isThere) inputLibrary().mouseClick('middle');
  return isThere;
}

/** The size of a window says nothing about a click. */
const placeOnly = (preparation: Preparation): Preparation => ({
  ...preparation,
  hintSuffix: preparation.hintSuffix.replace(/，大小 \d+×\d+。/, '。'),
});
