// The frame around the element under the pointer, or around the window that was chosen. One window serves a whole
// recording: it follows the pointer many times a second.

import type { BrowserWindow } from 'electron';
import { type PushChannels, push } from '../../../channels';
import { attempt } from '../../../common/attempt';
import { isLive } from '../../../common/live-window';
import type { Area, UiaElement } from '../../../common/recorded-script';
import { whole } from '../../../common/whole';
import { closeWindow, openPage, raise, SHEER } from './pages';
import { _normHwnd, _physToLogicalRect, S } from './state';

type Framed = Partial<Pick<UiaElement, 'name' | 'controlType'>> & { rect: Area | null };

/** What the frame says. Its page may not be there yet when it is first told. */
let label: Parameters<PushChannels['rpa-hl']>[0] = {};

const tell = (window: BrowserWindow) => push(window.webContents, 'rpa-hl', label);

export function _createOverlayWindows(): void {
  if (isLive(S._highlightWin)) return;
  attempt(() => {
    const options = { ...SHEER, x: 0, y: 0, width: 10, height: 10, focusable: false };
    const window = openPage('highlight', options);
    S._highlightWin = window;
    // Else it would itself be the element under the pointer.
    window.setIgnoreMouseEvents(true);
    window.once('ready-to-show', () => {
      tell(window);
      S._highlightHwnd = _normHwnd(window.getNativeWindowHandle().readBigInt64LE());
    });
    window.once('closed', () => {
      if (S._highlightWin !== window) return;
      S._highlightWin = null;
      S._highlightHwnd = null;
    });
  });
}

/** `locked` is for the window that was chosen. */
export function _showHighlight({ rect, name, controlType }: Framed, locked: boolean): void {
  _createOverlayWindows();
  const window = S._highlightWin;
  label = { name, controlType, locked };
  if (!rect || !isLive(window)) return;
  attempt(() => {
    const { x, y, width, height } = _physToLogicalRect(rect);
    window.setBounds({
      x: whole(x),
      y: whole(y),
      width: Math.max(1, Math.round(width)),
      height: Math.max(1, Math.round(height)),
    });
    // Windows forgets it at times.
    raise(window);
    if (!window.isVisible()) window.showInactive();
    tell(window);
  });
}

/** Frames a chosen window, if it is known where that lies. */
export function showLocked(window: { title: string; rect: Area } | null | undefined): void {
  if (window?.rect) _showHighlight({ rect: window.rect, name: window.title, controlType: 'Window' }, true);
}

export const _hideOverlay = (): void =>
  attempt(() => {
    if (isLive(S._highlightWin) && S._highlightWin.isVisible()) S._highlightWin.hide();
  });

export function _destroyOverlayWindows(): void {
  attempt(() => closeWindow(S._highlightWin));
  S._highlightWin = null;
  S._highlightHwnd = null;
  S._currentHoverElement = null;
}
