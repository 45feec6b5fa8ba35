// The list of steps. Its buttons name what they do; whoever listens to the list does it.
import type { StepView } from '../../../channels/recorder';
import { shortControlType } from '../control-type';
import { byId, create } from '../elements';
import { icon } from '../icons';
import { state } from './state';
import { kindOf } from './step-kinds';
import { describeSettings, describeStep, searchesByScrolling } from './step-text';

export type StepAction =
  | 'text'
  | 'dialogSort'
  | 'sendImage'
  | 'scrollfind'
  | 'delay'
  | 'confirm'
  | 'cancel'
  | 'delete'
  | 'up'
  | 'down';

interface Tool {
  action: StepAction;
  symbol: string;
  title: string;
  isFor?(step: StepView): boolean;
  isOn?(step: StepView): boolean | undefined;
}

const isOcr = ({ action }: StepView) => action === 'ocr';
const isEdited = ({ index }: StepView) => state.editing?.index === index;

const TOOLS: readonly Tool[] = [
  { action: 'text', symbol: '✎', title: '编辑文本', isFor: ({ action }) => action === 'type' },
  {
    action: 'dialogSort',
    symbol: '💬',
    title: '对话分拣：把识别出的文字按左对方/右我排成对话（聊天场景开，其他场景关）',
    isFor: isOcr,
    isOn: ({ dialogSort }) => dialogSort,
  },
  {
    action: 'sendImage',
    symbol: '🖼️',
    title:
      '截图喂模型：回放时把这块区域的截图一并给LLM亲眼看（用视觉模型时开；纯文字模型会自动回退成OCR文字）',
    isFor: isOcr,
    isOn: ({ sendImage }) => sendImage,
  },
  {
    action: 'scrollfind',
    symbol: '⏬',
    title: '滚动设置：次数、每趟格数范围、每趟间隔范围（两个数字区间内随机，模拟真人）',
    isFor: step => ['scroll', 'wait_element'].includes(step.action) || searchesByScrolling(step),
  },
  { action: 'delay', symbol: '⏱', title: '编辑步前延时' },
  { action: 'confirm', symbol: '✓', title: '确认', isFor: isEdited },
  { action: 'cancel', symbol: '✕', title: '取消', isFor: isEdited },
  { action: 'delete', symbol: '🗑', title: '删除这一步' },
  { action: 'up', symbol: '🔼', title: '上移这一步', isFor: ({ index }) => index > 1 },
  { action: 'down', symbol: '🔽', title: '下移这一步', isFor: ({ index }) => index < state.steps.length },
];

function createTool(step: StepView, { action, symbol, title, isOn }: Tool): HTMLElement {
  const button = create('button', { type: 'button', title, value: action }, icon(symbol));
  if (isOn) button.ariaPressed = String(Boolean(isOn(step)));
  return button;
}

function createMedia({ action, anchorBase64 }: StepView): HTMLElement {
  const { symbol } = kindOf(action);
  if (symbol) return create('div', { className: 'media' }, icon(symbol));
  if (!anchorBase64) return create('div', { className: 'media' }, '无图');
  const image = create('img', { src: `data:image/png;base64,${anchorBase64}`, alt: '' });
  return create('div', { className: 'media' }, image);
}

function createDescription(step: StepView): (HTMLElement | false)[] {
  const { element, delayBefore = 0 } = step;
  const name = element?.name;
  return [
    create('p', {}, create('small', {}, describeSettings(step)), describeStep(step)),
    Boolean(name) &&
      create('p', { className: 'element' }, `元素 ${shortControlType(element?.controlType)}「${name}」`),
    delayBefore > 0 &&
      create('span', { className: 'delay', title: '步前延时' }, `+${(delayBefore / 1000).toFixed(1)}s`),
  ];
}

function createRow(step: StepView): HTMLElement {
  const { label, color } = kindOf(step.action);
  const kind = create('span', { className: 'kind' }, label);
  kind.style.setProperty('--kind', color);
  const tools = state.recording ? [] : TOOLS.filter(({ isFor }) => isFor?.(step) ?? true);
  return create(
    'li',
    { value: step.index },
    create('span', { className: 'number' }, String(step.index)),
    createMedia(step),
    kind,
    create('div', { className: 'tools' }, ...tools.map(tool => createTool(step, tool))),
    create(
      'div',
      { className: 'what' },
      ...(isEdited(step) ? [state.editing!.element] : createDescription(step)),
    ),
  );
}

const EMPTY = ['还没有步骤。', '点「开始录制」后，按 ', ' 一步步添加。'] as const;

function showCount(): void {
  byId('count').textContent = state.steps.length ? `共 ${state.steps.length} 步` : '';
}

/** New rows come into sight; else the list stays where it is. */
export function renderList(): void {
  const list = byId('steps');
  const grows = state.steps.length > list.querySelectorAll('li').length;
  const { scrollTop } = list;
  const [first, before, after] = EMPTY;
  if (state.steps.length) list.replaceChildren(...state.steps.map(createRow));
  else {
    const invitation = create(
      'p',
      { className: 'empty' },
      first,
      create('br'),
      before,
      create('b', {}, 'Ctrl'),
      after,
    );
    list.replaceChildren(invitation);
  }
  list.scrollTop = grows ? list.scrollHeight : scrollTop;
  showCount();
}

/** Only the row of this step: a long recording has hundreds of pictures. */
export function renderStep(index = 0): void {
  const step = state.steps[index - 1];
  if (step) byId('steps').children[index - 1]!.replaceWith(createRow(step));
}

export function addStep(step: StepView): void {
  const list = byId('steps');
  const count = state.steps.push(step);
  if (count === 1) list.replaceChildren();
  // The one before can be moved down now.
  renderStep(count - 1);
  list.append(createRow(step));
  list.scrollTop = list.scrollHeight;
  showCount();
}

/** One form is open at most. */
export function setEditing(editing: typeof state.editing): void {
  const before = state.editing?.index;
  state.editing = editing;
  renderStep(before);
  renderStep(editing?.index);
}

/** An open form would change another step now. */
export function showSteps(steps: StepView[]): void {
  state.steps = steps;
  state.editing = null;
  renderList();
}
