// The shell of the assistant ball's page: decides with every move of the pointer whether the window takes the mouse or
// lets clicks fall through to the desktop, opens the quick-ask box and the chat panel, and drags the window.
import type { VqrBall } from '../bridge/ball';
import type { PetState } from '../channels/assistant';
import { applyPetConfig, hidePet, pausePet, resumePet, setPetState } from './assistant-ball/pet';

/** What the page's other scripts may add. */
interface Page {
  vqrBall?: Partial<VqrBall>;
  /** An answer is on its way. */
  __ballRunning?: boolean;
  ballAgent?: { onPanelOpen?(): unknown };
  refreshQuickBounds?(): void;
}

const BALL_W = 80;
const BALL_H = 80;
const QUICK_W = 332;
const QUICK_H = 136;
const PANEL_W = 384;
const PANEL_H = 576;

/** Bridges the few pixels between the ball and the box, and a pointer that trembles at the edge. */
const HIDE_MS = 260;
const DRAG_PX = 4;

const page = window as Page;
const bridge = page.vqrBall;
const element = (id: string) => document.getElementById(id)!;
const ball = element('assistantBall');
const quick = element('abQuick');
const bubbles = element('abBubbles');
const panel = element('assistantPanel');

let panelOpen = false;
let quickOpen = false;
let bubbleOpen = false;
let hiding: number | undefined;
/** As last asked for: the window itself follows a little later. */
let windowHeight = innerHeight;
let dragging = false;
let moved = false;
let pressed = { x: 0, y: 0 };
/** Where the pointer was last, in a window of that size. */
let seen = { x: 0, y: 0, width: 0, height: 0 };

const takeMouse = () => bridge?.setIgnoreMouse?.(false);
const giveMouseBack = () => bridge?.setIgnoreMouse?.(true);
const hasAnswers = () => !bubbles.hidden && bubbles.childElementCount > 0;

function setSize(width: number, height: number): void {
  windowHeight = height;
  bridge?.setBounds?.(width, height);
}

/** Where the layout puts the target: it may just be drawn larger, or on its way up. */
function isOver(target: HTMLElement, { clientX, clientY }: MouseEvent): boolean {
  const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = target;
  return clientX >= left && clientX <= left + width && clientY >= top && clientY <= top + height;
}

/** After the window has shrunk, the browser looks for a resting pointer where that was in the larger one. */
function isOnlyMisplaced({ clientX, clientY }: MouseEvent): boolean {
  const lostLeft = seen.width - innerWidth;
  const lostTop = seen.height - innerHeight;
  const hasRested = clientX === seen.x && clientY === seen.y;
  return hasRested && (lostLeft > 0 || lostTop > 0) && seen.x >= lostLeft && seen.y >= lostTop;
}

function scheduleHide(): void {
  clearTimeout(hiding);
  hiding = window.setTimeout(hideQuick, HIDE_MS);
}

function showQuick(): void {
  if (quickOpen) return;
  quickOpen = true;
  quick.hidden = false;
  // With answers the height comes from them, in one step: two sizes in a row would flicker.
  if (!hasAnswers()) setSize(QUICK_W, QUICK_H);
  takeMouse();
  element('abQuickInput').focus();
  page.refreshQuickBounds?.();
}

function hideQuick(): void {
  if (!quickOpen || page.__ballRunning) return;
  quickOpen = false;
  quick.hidden = true;
  setSize(BALL_W, BALL_H);
  giveMouseBack();
}

function openPanel(): void {
  panelOpen = true;
  panel.hidden = false;
  quickOpen = false;
  quick.hidden = true;
  setSize(PANEL_W, PANEL_H);
  setPetState('hover');
  takeMouse();
  try {
    page.ballAgent?.onPanelOpen?.();
  } catch {}
}

function closePanel(): void {
  panelOpen = false;
  panel.hidden = true;
  setSize(BALL_W, BALL_H);
  setPetState('idle');
  giveMouseBack();
}

document.addEventListener('mousemove', event => {
  if (dragging) return;
  seen = { x: event.clientX, y: event.clientY, width: innerWidth, height: innerHeight };
  if (panelOpen) {
    takeMouse();
  } else if (quickOpen) {
    if (isOver(ball, event) || isOver(quick, event) || (hasAnswers() && isOver(bubbles, event))) {
      clearTimeout(hiding);
      takeMouse();
    } else scheduleHide();
  } else if (isOver(ball, event)) {
    takeMouse();
    setPetState('hover');
    showQuick();
  } else {
    giveMouseBack();
    setPetState('idle');
  }
});
document.documentElement.addEventListener('mouseleave', event => {
  if (panelOpen || bubbleOpen || page.__ballRunning || isOnlyMisplaced(event)) return;
  if (quickOpen) scheduleHide();
  setPetState('idle');
  giveMouseBack();
});

ball.addEventListener('click', () => {
  if (moved) moved = false;
  else if (panelOpen) closePanel();
  else openPanel();
});
ball.addEventListener('contextmenu', event => {
  event.preventDefault();
  event.stopPropagation();
  bridge?.showContextMenu?.();
});
element('abClosePanel').addEventListener('click', event => {
  event.stopPropagation();
  closePanel();
});

ball.addEventListener('pointerdown', ({ button, screenX, screenY, pointerId }) => {
  // The release of another button may go to the menu that it opens.
  if (panelOpen || button !== 0) return;
  dragging = true;
  moved = false;
  // On the screen: the window follows the pointer.
  pressed = { x: screenX, y: screenY };
  pausePet();
  try {
    ball.setPointerCapture(pointerId);
  } catch {}
  bridge?.dragStart?.();
});
ball.addEventListener('pointermove', ({ screenX, screenY }) => {
  if (!dragging) return;
  moved ||= Math.max(Math.abs(screenX - pressed.x), Math.abs(screenY - pressed.y)) > DRAG_PX;
  bridge?.dragMove?.();
});
// The browser releases the pointer by itself. A lock screen, say, takes it away without a release.
for (const end of ['pointerup', 'pointercancel', 'lostpointercapture']) {
  ball.addEventListener(end, () => {
    if (!dragging) return;
    dragging = false;
    resumePet();
  });
}

function initPet() {
  if (!bridge?.getPetConfig) return hidePet();
  bridge.getPetConfig().then(config => applyPetConfig(config, true), hidePet);
  bridge.onPetChanged?.(config => applyPetConfig(config));
}

const ballUI = {
  openPanel,
  closePanel,
  showQuick,
  hideQuick,
  setSize,
  height: () => windowHeight,
  setBubbleOpen(isOpen: unknown): void {
    bubbleOpen = Boolean(isOpen);
  },
  isQuickOpen: () => quickOpen,
  isPanelOpen: () => panelOpen,
  setPetState: (state: PetState) => setPetState(state),
  applyPetConfig,
};
export type BallUI = typeof ballUI;

initPet();
giveMouseBack();
Object.assign(window, { ballUI });
