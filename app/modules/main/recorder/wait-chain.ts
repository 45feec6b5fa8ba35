// The questions that lead to a step which waits for an element: where to look, for what, what to do meanwhile, and what
// when it shows up. Each answer counts only at its own stage: pages, keys and frames may come late.
import { isRecord } from '../../../common/is-record';
import type { NotifyAttach } from '../../../common/recorded-script';
import { closeMenu, forceHamburger } from './ctrl-menu';
import { _writeWaitElementStep } from './framed-steps';
import { _hideOverlay, showLocked } from './highlight';
import type { FrameResult, RecordedWaitAct, WaitChain } from './records';
import * as customMode from './rpa-custom-mode';
import * as regionPicker from './rpa-region-picker';
import { _emit, _isInPanelPhys, S } from './state';

type Stage = WaitChain['stage'];
type WaitClick = NonNullable<RecordedWaitAct['action']>;

const DEFAULT_PROMPT = '值守的目标元素出现了，请按预设流程处理。';
const DEFAULT_TRIES = 20;

const CLICK_NAMES: Record<WaitClick, string> = { click: '单击', doubleclick: '双击', rightclick: '右键' };

const TIPS = {
  region: '<b>⏳等待元素 第①框/共2框</b>：框出<b>等待区域</b>——元素会冒出来的那块地方 · Esc 取消整步',
  target:
    '<b>⏳等待元素 第②框/共2框</b>：框出<b>要等的元素</b>（比如"三个点"）——它出现在等待区域里就算等到 · Esc 取消整步',
  menu: '<b>⏳等待元素</b>：元素<b>没</b>冒出来时要做什么？（小窗里选，Ctrl+方向键+Enter 也行）· Esc 取消整步',
  appear: '<b>⏳等待元素</b>：元素冒出来后要做什么？（点的话自动点它正中心，不用再框）· Esc 取消整步',
};

const pointTip = (action: WaitClick) =>
  `<b>⏳等待元素</b>：元素没冒出来时要<b>${CLICK_NAMES[action]}</b>哪里？移动鼠标到那个位置<b>按 Ctrl</b>（在绿框窗口内）· Esc 取消整步`;
const buttonTip = (action: WaitClick) =>
  `<b>⏳等待元素 第③框</b>：框出等待时要<b>${CLICK_NAMES[action]}</b>的那个按钮（比如"加载更多"，位置会动的那种）· Esc 取消整步`;

const tip = (html: string) => _emit('custom-tip', { html });

function askForFrame(chain: WaitChain, stage: Stage, html: string): void {
  chain.stage = stage;
  tip(html);
  _hideOverlay();
  regionPicker.begin();
}

function askInMenu(
  chain: WaitChain,
  stage: Stage,
  mode: 'waitact' | 'waitappear' | 'scrollcfgw' | 'notifycfg',
): void {
  chain.stage = stage;
  forceHamburger(S._ctrlMenuPos.x, S._ctrlMenuPos.y, mode);
}

export function beginWaitChain(): void {
  const { win } = customMode.getSelection();
  closeMenu();
  const chain: WaitChain = {
    stage: 'region',
    win,
    region: null,
    target: null,
    waitAct: null,
    appearAct: null,
  };
  S._pendingWait = chain;
  customMode.startWaitChain();
  askForFrame(chain, 'region', TIPS.region);
}

/** Answers whether the frame was one of the chain's. */
export function takeWaitFrame(frame: FrameResult): boolean {
  const chain = S._pendingWait;
  switch (chain?.stage) {
    case 'region':
      chain.region = frame.physRect;
      askForFrame(chain, 'target', TIPS.target);
      return true;
    case 'target':
      chain.target = frame;
      showLocked(chain.win);
      _showWaitActionMenu();
      return true;
    case 'wanchor': {
      const { anchorBase64, anchorW, anchorH, centerX: anchorCX, centerY: anchorCY } = frame;
      chain.waitAct = {
        type: 'anchor',
        ...chain.waitAct,
        anchorBase64,
        anchorW,
        anchorH,
        anchorCX,
        anchorCY,
      };
      _showWaitAppearMenu();
      return true;
    }
    default:
      return false;
  }
}

export function _showWaitActionMenu(): void {
  if (!S._pendingWait) return;
  tip(TIPS.menu);
  askInMenu(S._pendingWait, 'menu', 'waitact');
}

export function _showWaitAppearMenu(): void {
  if (!S._pendingWait) return;
  tip(TIPS.appear);
  askInMenu(S._pendingWait, 'appear', 'waitappear');
}

const WAIT_CLICK = /^(fix|anchor)_(click|doubleclick|rightclick)$/;

export function handleCtrlWaitAct(answer: unknown) {
  const chain = S._pendingWait;
  if (!answer || answer === 'cancel') return cancelChain();
  if (chain?.stage !== 'menu') return;
  if (answer === 'scroll') return askInMenu(chain, 'scrollcfg', 'scrollcfgw');
  if (answer === 'none') {
    chain.waitAct = { type: 'none' };
    _showWaitAppearMenu();
    return;
  }
  const [, what, click] = WAIT_CLICK.exec(String(answer)) ?? [];
  if (!click) return;
  const action = click as WaitClick;
  closeMenu();
  if (what === 'anchor') {
    chain.waitAct = { type: 'anchor', action };
    askForFrame(chain, 'wanchor', buttonTip(action));
  } else {
    chain.waitAct = { type: 'click', action };
    chain.stage = 'waitpt';
    tip(pointTip(action));
  }
}

/** A click or a press of Ctrl, wherever the chain is. */
export function _waitChainPoint(px: number, py: number): void {
  const chain = S._pendingWait;
  if (chain?.stage !== 'waitpt' || !chain.waitAct || _isInPanelPhys(px, py)) return;
  Object.assign(chain.waitAct, { absX: px, absY: py });
  _showWaitAppearMenu();
}

export const notches = (value: unknown, missing: number): number =>
  Math.min(50, Math.max(1, typeof value === 'number' && Number.isFinite(value) ? value : missing));

/** What a settings window sent, unless it was given up. */
export const settingsIn = (answer: unknown): Record<string, unknown> | null =>
  isRecord(answer) && !answer['cancel'] ? answer : null;

/** Answers whether the settings were the chain's. */
export function takeWaitScroll(settings: Record<string, unknown> | null): boolean {
  const chain = S._pendingWait;
  if (chain?.stage !== 'scrollcfg') return false;
  if (!settings) {
    _abortWaitChain();
    return true;
  }
  const { dir, amount, times } = settings;
  chain.waitAct = {
    type: 'scroll',
    dir: dir === 'up' ? 'up' : 'down',
    amount: notches(amount, 1),
    times: notches(times, DEFAULT_TRIES),
  };
  _showWaitAppearMenu();
  return true;
}

const APPEAR_ACTS = ['click', 'doubleclick', 'rightclick', 'none'] as const;

export function handleCtrlWaitAppear(answer: unknown) {
  const chain = S._pendingWait;
  if (!answer || answer === 'cancel') return cancelChain();
  if (chain?.stage !== 'appear') return;
  if (answer === 'notify') return askInMenu(chain, 'notifycfg', 'notifycfg');
  const act = APPEAR_ACTS.find(known => known === answer);
  if (!act) return;
  chain.appearAct = act;
  closeMenu();
  _writeWaitElementStep();
}

const ATTACHMENTS: readonly unknown[] = ['ocr', 'image'] satisfies NotifyAttach[];

export function handleCtrlNotifyCfg(answer: unknown) {
  const chain = S._pendingWait;
  closeMenu();
  if (chain?.stage !== 'notifycfg') return;
  const settings = settingsIn(answer);
  if (!settings) return _abortWaitChain();
  const { prompt, attach, stopOnNotify } = settings;
  chain.appearAct = 'notify_llm';
  chain.notifyPrompt = String(prompt ?? '').trim() || DEFAULT_PROMPT;
  chain.notifyAttach = ATTACHMENTS.includes(attach) ? (attach as NotifyAttach) : 'none';
  chain.notifyStop = stopOnNotify !== false;
  _writeWaitElementStep();
}

function cancelChain(): void {
  if (S._pendingWait) _abortWaitChain();
}

/** Closes whatever asks at the moment. */
function closeQuestion(): void {
  regionPicker.cancel();
  closeMenu();
}

export function _abortWaitChain(): void {
  S._pendingWait = null;
  closeQuestion();
  tip('');
  customMode.enter();
}

/** Asks the question before the present one again. */
export function _waitChainBack() {
  const chain = S._pendingWait;
  if (!chain) return;
  if (chain.stage === 'region') return _abortWaitChain();
  closeQuestion();
  chain.appearAct = null;
  switch (chain.stage) {
    case 'target':
      return askForFrame(chain, 'region', TIPS.region);
    case 'menu':
      return askForFrame(chain, 'target', TIPS.target);
    case 'notifycfg':
      return _showWaitAppearMenu();
    default:
      chain.waitAct = null;
      _showWaitActionMenu();
  }
}
