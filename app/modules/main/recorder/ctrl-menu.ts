// The window of the menu in which every step is chosen. While it is open, a file tells the input hook to keep the
// menu's keys from the application below; the file must never outlive the window.
import { rmSync, writeFileSync } from 'node:fs';
import { type BrowserWindow, type Rectangle, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isLive } from '../../../common/live-window';
import { closeWindow, openPage, raise, SHEER } from './pages';
import { _debugLog, _MENU_FLAG, _physToLogicalRect, S } from './state';

type MenuMode =
  'pick' | 'action' | 'anchoract' | 'scrollcfg' | 'scrollcfgw' | 'notifycfg' | 'waitact' | 'waitappear';

/** What the page's frame, its line of help and the spare take, and its entries and fields. */
const BORDER = 14 + 28 + 2;
const ITEM = 40;
const FIELD = 42;

/** Actions take the place of the shorter list of places in the same window. */
const SIZES: Record<MenuMode, [width: number, height: number]> = {
  pick: [220, 7 * ITEM + BORDER],
  action: [220, 7 * ITEM + BORDER],
  anchoract: [220, 8 * ITEM + BORDER],
  scrollcfg: [220, 3 * ITEM + FIELD + BORDER + 2],
  scrollcfgw: [220, 3 * ITEM + 2 * FIELD + BORDER + 2],
  notifycfg: [320, 330],
  waitact: [220, 4 * ITEM + BORDER],
  waitappear: [220, 5 * ITEM + BORDER],
};

const GAP = 4;

const pointer = () => attempt(() => screen.dipToScreenPoint(screen.getCursorScreenPoint()), { x: 0, y: 0 });

/** Below the point, or above it where the display ends. */
function placeMenu(x: number, y: number, mode: MenuMode): Rectangle & { isAbove: boolean } {
  const [width, height] = SIZES[mode];
  const display = screen.getDisplayNearestPoint({ x, y }).bounds;
  const isAbove = y + height > display.y + display.height;
  const right = display.x + display.width;
  return {
    x: x + width > right ? right - width - GAP : x,
    y: isAbove ? y - height - GAP : y,
    width,
    height,
    isAbove,
  };
}

/** Opens the menu at a physical point, else at the pointer, in place of the one that is open. */
export function forceHamburger(
  hookX: number | null,
  hookY: number | null,
  mode: MenuMode = 'action',
): { win: BrowserWindow } | null {
  if (!S._session) return null;
  try {
    const point = hookX == null || hookY == null ? pointer() : { x: hookX, y: hookY };
    S._ctrlMenuPos = point;
    const { x, y } = _physToLogicalRect({ ...point, w: 1, h: 1 });
    _debugLog(`菜单 mode=${mode} 物理=${point.x},${point.y} DIP=${x},${y}`);
    const { isAbove, ...bounds } = placeMenu(Math.round(x), Math.round(y), mode);
    closeMenu();
    S._menuOpen = true;
    const query = { mode, anchor: isAbove ? 'bottom' : 'top' };
    const window = openPage('ctrl-menu', { ...SHEER, ...bounds }, query);
    S._ctrlMenuWin = window;
    S._scrollCfgOpen = mode === 'scrollcfg' || mode === 'scrollcfgw';
    S._notifyCfgOpen = mode === 'notifycfg';
    window.once('closed', () => {
      if (S._ctrlMenuWin === window) forgetMenu();
    });
    window.on('focus', holdKeys);
    window.on('blur', holdKeys);
    raise(window);
    window.show();
    window.focus();
    holdKeys();
    return { win: window };
  } catch (error) {
    console.warn('[RPA] forceHamburger 创建窗口失败:', messageOf(error));
    _debugLog(`菜单创建失败(被吞的错): ${messageOf(error)}`);
    closeMenu();
    return null;
  }
}

/** Whatever it asked stays unanswered. */
export function closeMenu(): void {
  const window = S._ctrlMenuWin;
  forgetMenu();
  attempt(() => closeWindow(window));
}

function forgetMenu(): void {
  S._ctrlMenuWin = null;
  S._menuOpen = S._scrollCfgOpen = S._notifyCfgOpen = false;
  giveKeysBack();
}

/** Whether a text is being written in the menu. Then all keys are for its page: an input method needs them, too. */
export const isTyping = (): boolean =>
  S._notifyCfgOpen && isLive(S._ctrlMenuWin) && S._ctrlMenuWin.isFocused();

function holdKeys(): void {
  if (!S._menuOpen) return;
  try {
    if (isTyping()) giveKeysBack();
    else writeFileSync(_MENU_FLAG, '1');
  } catch (error) {
    _debugLog(`菜单标志写失败: ${messageOf(error)}`);
  }
}

/** A program that was killed leaves the file behind. Another program may just be looking at it. */
export const giveKeysBack = (): void =>
  attempt(() => rmSync(_MENU_FLAG, { force: true, recursive: true, maxRetries: 5, retryDelay: 20 }));
