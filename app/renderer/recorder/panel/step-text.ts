// Says in one line what a step does.
import type { StepView } from '../../../channels/recorder';
import { actLabel } from './step-kinds';

const DEFAULT_TRIES = 20;
const DEFAULT_NOTCHES = 5;
const DEFAULT_SEARCHES = 5;
const DEFAULT_WAIT_MS = 10_000;
const PROMPT_LENGTH = 12;

const CLICKS = ['click', 'doubleclick', 'rightclick'];
const READS_SCREEN = ['ocr', 'image'];

const seconds = (ms = 0) => String(ms / 1000);
const placeOf = ({ absX, absY }: StepView) => `${Math.trunc(absX ?? 0)},${Math.trunc(absY ?? 0)}`;
const trayMark = ({ tray }: StepView) => (tray ? '（托盘）' : '');

function waitText({ waitAct }: StepView): string {
  const { type, action = 'click', dir, amount } = waitAct ?? {};
  switch (type) {
    case 'click':
      return `点固定位置·${actLabel(action)}`;
    case 'anchor':
      return `点锚点图·${actLabel(action)}`;
    case 'none':
      return '只看不动手';
    default:
      return `滚动${dir === 'up' ? '↑' : '↓'}${amount || DEFAULT_NOTCHES}格`;
  }
}

const ATTACHED: Partial<Record<string, string>> = { ocr: '·带文字', image: '·带截图' };

function appearText({ appearAct, notifyAttach = 'none', notifyStop, notifyPrompt = '' }: StepView): string {
  if (!appearAct || appearAct === 'none') return '只等不动手';
  if (appearAct !== 'notify_llm') return actLabel(appearAct);
  const prompt = notifyPrompt.slice(0, PROMPT_LENGTH) + (notifyPrompt.length > PROMPT_LENGTH ? '…' : '');
  const watch = notifyStop === false ? '·持续守' : '·守到就停';
  return `🤖通知AI${ATTACHED[notifyAttach] ?? ''}${watch}${prompt && `「${prompt}」`}`;
}

function scrollText(step: StepView): string {
  const { scrollDir, scrollFindMax, scrollAmount, scrollAmtMin, scrollAmtMax, windowTitle = '' } = step;
  const least = scrollAmtMin ?? 1;
  const times = scrollFindMax || scrollAmount || 1;
  return `滚轮 ${scrollDir === 'up' ? '↑上' : '↓下'} ${times}趟×${least}~${scrollAmtMax ?? least}格 · ${windowTitle}`;
}

export function describeStep(step: StepView): string {
  const { windowTitle = '' } = step;
  switch (step.action) {
    case 'type':
      return step.text || '(空文本)';
    case 'key_combo':
      return step.combo ?? '';
    case 'wait':
      return `${seconds(step.ms)} 秒`;
    case 'wait_image':
      return `最长 ${seconds(step.ms || DEFAULT_WAIT_MS)} 秒 @ ${placeOf(step)}${trayMark(step)}`;
    case 'scroll':
      return scrollText(step);
    case 'wait_element': {
      const tries = step.scrollFindMax || DEFAULT_TRIES;
      return `⏳${waitText(step)} × 最多${tries}次 · 出现→${appearText(step)} · ${windowTitle}`;
    }
    case 'move':
      return `移动到 ${placeOf(step)}`;
    default:
      return `${windowTitle} @ ${placeOf(step)}${trayMark(step)}`;
  }
}

/** Whether the step scrolls on when it doesn't find its picture. */
export const searchesByScrolling = ({ action, anchorBase64 }: StepView): boolean =>
  CLICKS.includes(action) || (READS_SCREEN.includes(action) && Boolean(anchorBase64));

/** The settings that count, the latest first; they stand before what the step does. */
export function describeSettings(step: StepView): string {
  const notches = step.scrollFindStep || DEFAULT_NOTCHES;
  const searches = step.scrollFindMax || DEFAULT_SEARCHES;
  return [
    step.action === 'image' && '🖼️图片识别 · ',
    step.action === 'ocr' && step.sendImage && '🖼️截图喂模型 · ',
    step.action === 'ocr' && step.dialogSort && '💬对话分拣 · ',
    searchesByScrolling(step) && `⏬寻找 ${notches}格×${searches}次 · `,
    step.customAnchor && '📷自定义锚点 · ',
  ]
    .filter(Boolean)
    .join('');
}
