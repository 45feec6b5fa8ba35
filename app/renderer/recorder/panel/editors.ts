// The small forms in which a step is changed.
import type { StepPatch, StepView } from '../../../channels/recorder';
import { create } from '../elements';

/**
 * Builds the forms for a step's text, delay and scrolling, chosen by field name through
 * createEditor. Each form starts from the step's values or from defaults and comes with a read
 * function, which turns the present contents of the fields into a patch and leaves the step itself
 * alone. The limits on a number field don't stop other values from being typed, so the scrolling
 * form clamps and orders its numbers when it is read.
 */
export type EditedField = 'text' | 'delay' | 'scrollfind';

export interface Editor {
  element: HTMLElement;
  /** What the form says now. */
  read(): StepPatch;
}

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));
/**
 * Empty or unreadable input becomes 0, which callers can replace with their own default by ||.
 */
const wholeIn = ({ value }: HTMLInputElement) => Number.parseInt(value, 10) || 0;
const decimalIn = ({ value }: HTMLInputElement) => Number.parseFloat(value) || 0;
/**
 * Puts a range typed the wrong way round in order: 6 and 2 become [2, 6].
 */
const ordered = (a: number, b: number) => (b < a ? [b, a] : [a, b]) as [number, number];

function numberField(value: number, step: number, min: number, max?: number, title = ''): HTMLInputElement {
  // Without a maximum the attribute stays empty, which sets no upper limit.
  const limits = { step: `${step}`, min: `${min}`, max: `${max ?? ''}` };
  return create('input', { type: 'number', ...limits, value: `${value}`, title });
}

function editText({ text = '' }: StepView): Editor {
  const field = create('textarea', { rows: 3, value: text });
  return { element: create('div', { className: 'editor' }, field), read: () => ({ text: field.value }) };
}

function editDelay({ delayBefore = 0 }: StepView): Editor {
  // Steps hold milliseconds and the form shows seconds: 1500 appears as 1.5.
  const field = numberField(delayBefore / 1000, 0.1, 0);
  return {
    element: create('div', { className: 'editor' }, field, '秒'),
    // Rounding removes the error of binary fractions: 1.005 * 1000 is 1004.9999999999999 and
    // becomes 1005.
    read: () => ({ delayBefore: Math.round(decimalIn(field) * 1000) }),
  };
}

/** What a step's scrolling starts from, and how it is worded. */
const SCROLLING = {
  scroll: { caption: '滚轮滚动（区间内随机）：', times: '滚几趟', unit: '趟', gap: [40, 120] },
  wait_element: {
    caption: '没等到就再试（滚动型）：',
    times: '最多试几次（还没等到就放弃）',
    unit: '次',
    gap: [800, 1500],
  },
  other: { caption: '找不到时往下滚：', times: '滚几趟', unit: '趟', gap: [800, 1500] },
} as const;

function editScrolling(step: StepView): Editor {
  const { action, scrollAmount, scrollFindStep, scrollAmtMin, scrollAmtMax, scrollGapMin, scrollGapMax } =
    step;
  const isScroll = action === 'scroll';
  const isWait = action === 'wait_element';
  // The two actions with wording of their own use their entries; whatever else can scroll shares
  // 'other'.
  const { caption, times, unit, gap } = SCROLLING[isScroll || isWait ? action : 'other'];
  const usualTimes = isScroll ? scrollAmount || 1 : isWait ? 20 : 5;
  const usualNotches = isScroll ? 1 : scrollFindStep || 5;

  // A stored 0 counts as unset here. The ranges below use ?? instead, so a stored gap of 0 ms
  // stays 0.
  const passes = numberField(step.scrollFindMax || usualTimes, 1, 1, 50, times);
  const [amtMin, amtMax] = [
    numberField(
      scrollAmtMin ?? usualNotches,
      0.5,
      0.5,
      50,
      '每趟格数下限（区间内随机，支持0.5半格：1格=1咔嗒，0.5格=半咔嗒）',
    ),
    numberField(scrollAmtMax ?? usualNotches, 0.5, 0.5, 50, '每趟格数上限（区间内随机，支持0.5半格）'),
  ];
  const [gapMin, gapMax] = [
    numberField(scrollGapMin ?? gap[0], 10, 0, 60_000, '每趟间隔下限(毫秒，区间内随机)'),
    numberField(scrollGapMax ?? gap[1], 10, 0, 60_000, '每趟间隔上限(毫秒，区间内随机)'),
  ];
  const groups = [
    [passes, unit],
    [amtMin, '~', amtMax, '格'],
    [gapMin, '~', gapMax, 'ms'],
  ].map(group => create('span', {}, ...group));

  return {
    element: create('div', { className: 'editor scrolling' }, create('p', {}, caption), ...groups),
    // Returns all five members, touched or not, so confirming also writes the defaults that were
    // shown into the patch.
    read() {
      // Empty or 0 counts as 1, while a negative number is raised to 0.5.
      const least = clamp(decimalIn(amtMin) || 1, 0.5, 50);
      const shortest = clamp(wholeIn(gapMin), 0, 60_000);
      // An empty upper limit takes over the lower one: 3 and nothing give [3, 3]. Ordering comes
      // last, so 5 and 2 give [2, 5].
      const [scrollAmtMin, scrollAmtMax] = ordered(least, clamp(decimalIn(amtMax) || least, 0.5, 50));
      // A lower limit of 0 is valid, but an upper limit of 0 or nothing falls back to the lower:
      // 800 and nothing give [800, 800].
      const [scrollGapMin, scrollGapMax] = ordered(shortest, clamp(wholeIn(gapMax) || shortest, 0, 60_000));
      const scrollFindMax = clamp(wholeIn(passes) || 5, 1, 50);
      return { scrollFindMax, scrollAmtMin, scrollAmtMax, scrollGapMin, scrollGapMax };
    },
  };
}

export const createEditor: Record<EditedField, (step: StepView) => Editor> = {
  text: editText,
  delay: editDelay,
  scrollfind: editScrolling,
};
