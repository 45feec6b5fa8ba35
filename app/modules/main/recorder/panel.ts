// The control panel: while it is open, the main window leaves the desktop to the programs that are recorded.
import { type BrowserWindow, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isLive } from '../../../common/live-window';
import { closeWindow, openPage, raise } from './pages';
import { cancelPending, endSession, stop } from './pending';
import { closePopups } from './popups';
import { _debugLog, _emit, _minimizeMainWindow, _restoreMainWindow, RPA_CODE_VERSION, S } from './state';

const WIDTH = 340;
const HEIGHT = 520;
const MARGIN = 16;

/** The main window looks at it before it comes back by itself. */
const setPanelOpen = (isOpen: boolean) => Object.assign(globalThis, { __vqrRpaPanelOpen: isOpen });

/** A main window that still has the focus would come back with the next click. */
export function clearDesktop(): void {
  attempt(() => {
    if (isLive(S._mainWindow)) S._mainWindow.blur();
  });
  setPanelOpen(true);
  _minimizeMainWindow();
}

function giveDesktopBack(): void {
  _restoreMainWindow();
  setPanelOpen(false);
}

export function openPanel(): { success: true; alreadyRecording?: true; alreadyOpen?: true } {
  const isOpen = isLive(S._panel);
  if (!S._session && !isOpen) clearDesktop();
  _createPanel();
  if (S._session) return { success: true, alreadyRecording: true };
  return isOpen ? { success: true, alreadyOpen: true } : { success: true };
}

export function _createPanel(): BrowserWindow | null {
  if (isLive(S._panel)) {
    S._panel.focus();
    return S._panel;
  }
  try {
    const { width } = screen.getPrimaryDisplay().workArea;
    const x = Math.max(0, width - WIDTH - MARGIN);
    const panel = openPage('panel', { x, y: MARGIN, width: WIDTH, height: HEIGHT, frame: false });
    S._panel = panel;
    panel.once('ready-to-show', () => {
      panel.show();
      raise(panel);
    });
    // A page knows nothing of what was told before it was there, and the panel couldn't end the recording.
    panel.webContents.on('did-finish-load', tellOfStart);
    panel.on('move', _syncPanelBounds);
    panel.on('resize', _syncPanelBounds);
    panel.once('close', abandon);
    panel.once('closed', () => {
      if (S._panel === panel) S._panel = S._panelBounds = null;
    });
    _syncPanelBounds();
  } catch (error) {
    _debugLog(`录制面板创建失败: ${messageOf(error)}`);
  }
  return S._panel;
}

export function tellOfStart(): void {
  if (!S._session) return;
  const { name, baseIndex } = S._session;
  _emit('started', { name, version: RPA_CODE_VERSION, baseIndex });
}

export function _syncPanelBounds(): void {
  if (isLive(S._panel)) S._panelBounds = S._panel.getBounds();
}

/** Without its listeners for a window that a person closes. */
export function _destroyPanel(): void {
  const panel = S._panel;
  S._panel = S._panelBounds = null;
  attempt(() => closeWindow(panel));
}

/** A person closed the panel, or the program ends: what isn't saved goes, and so does everything on the desktop. */
export function abandon(): void {
  const session = S._session;
  endSession();
  attempt(() => session?.ps.kill());
  attempt(closePopups);
  cancelPending();
  giveDesktopBack();
}

/** The panel's own button. What was recorded until then goes, too. */
export async function closePanel(): Promise<{ success: true }> {
  if (S._session) await stop().catch(() => {});
  attempt(closePopups);
  cancelPending();
  giveDesktopBack();
  _destroyPanel();
  return { success: true };
}
