// What the menu offers: the value that each entry sends, its symbol and its text.
import type { RecorderChannels } from '../../../channels/recorder-pages';

export type MenuChannel = Parameters<RecorderChannels<'ctrl-menu'>['invoke']>[0];
export type Item = readonly [action: string, symbol: string, text: string];

export interface Level {
  channel: MenuChannel;
  items: readonly Item[];
  hint: string;
  /** What leaving the menu by Escape tells the recorder, if anything. */
  cancel?: 'cancel';
}

const CHAIN_HINT = '方向键 移动 · Enter 确认 · Esc 取消整步';
const GUIDE_HINT = '方向键 移动 · Enter 确认 · Esc 取消 · 空敲 Shift 返回';

export const pickLevel: Level = {
  channel: 'rpa-ctrl-menu-pick',
  hint: GUIDE_HINT,
  items: [
    ['rel', '📍', '相对坐标（窗口整体漂移）'],
    ['anchor', '🖼️', '锚点图（框选目标元素）'],
    ['anchor_delay2', '⏱️', '延时锚点图·2秒（先让你把元素悬出来）'],
    ['anchor_delay5', '⏱️', '延时锚点图·5秒（气泡/悬浮菜单难截时用）'],
    ['wait_element', '⏳', '等待元素出现（守着区域等它冒出来）'],
  ],
};

export const actionLevel: Level = {
  channel: 'rpa-ctrl-menu-action',
  hint: GUIDE_HINT,
  items: [
    ['click', '🖱️', '单击'],
    ['doubleclick', '🖱️🖱️', '双击'],
    ['rightclick', '🔘', '右键'],
    ['movehere', '✋', '移动到'],
    ['scroll', '🔄', '滚轮'],
    ['ocr', '🔍', '文字识别'],
    ['image', '🖼️', '图片识别'],
  ],
};

export const anchorLevel: Level = {
  channel: 'rpa-ctrl-menu-anchoract',
  hint: '对这张图做什么 · 方向键 移动 · Enter 确认 · Esc 取消',
  cancel: 'cancel',
  items: [
    ['click', '🖱️', '点这里（单击）'],
    ['doubleclick', '🖱️🖱️', '双击这里'],
    ['rightclick', '🔘', '右键这里'],
    ['move_hover', '⏸️', '悬停等弹窗（停留800ms）'],
    ['move', '➡️', '只是移动到这里'],
    ['wait_image', '⏳', '等这张图出现（最长10秒）'],
    ['ocr', '🔍', '文字识别（再框识别区域）'],
    ['image', '🖼️', '图片识别（再框识别区域）'],
  ],
};

export const waitLevel: Level = {
  channel: 'rpa-ctrl-menu-waitact',
  hint: CHAIN_HINT,
  cancel: 'cancel',
  items: [
    ['scroll', '🔄', '滚动（在窗口里滚着找）'],
    ['fix', '📍', '点固定位置（窗口里不动的地方）'],
    ['anchor', '🖼️', '点锚点图（会动的按钮，框一下它）'],
    ['none', '👀', '只看不动手（纯守着，不抢鼠标）'],
  ],
};

/** How to click the place or the picture that was chosen. */
const clickLevel = (what: 'fix' | 'anchor', name: string): Level => ({
  channel: 'rpa-ctrl-menu-waitact',
  hint: `选${name}方式 · 方向键 移动 · Enter 确认 · Esc 取消整步`,
  cancel: 'cancel',
  items: [
    [`${what}_click`, '🖱️', '单击'],
    [`${what}_doubleclick`, '🖱️🖱️', '双击'],
    [`${what}_rightclick`, '🔘', '右键'],
  ],
});

export const appearLevel: Level = {
  channel: 'rpa-ctrl-menu-waitappear',
  hint: CHAIN_HINT,
  cancel: 'cancel',
  items: [
    ['click', '🖱️', '单击它'],
    ['doubleclick', '🖱️🖱️', '双击它'],
    ['rightclick', '🔘', '右键它'],
    ['none', '👀', '只等它出现，不动手'],
    ['notify', '🤖', '通知 AI 来处理（不点它，喊 AI）'],
  ],
};

/** Entries that lead to another level in the same window. */
export const nextLevels = new Map<Level, Record<string, Level>>([
  [pickLevel, { rel: actionLevel }],
  [waitLevel, { fix: clickLevel('fix', '点击'), anchor: clickLevel('anchor', '锚点图') }],
]);
