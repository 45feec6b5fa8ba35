// The workspace recorder, as the rest of the program knows it.
import { dirname } from 'node:path';
import type { BrowserWindow } from 'electron';
import type { Failure } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { isLive } from '../../../common/live-window';
import { cleanName } from '../../../common/recorded-script';
import { measureWindowAt, placeOf } from '../gui/measure-window';
import { obey } from '../gui/turns';
import { topLevelWindow } from '../gui/window-target';
import { closeMenu, forceHamburger, giveKeysBack } from './ctrl-menu';
import { _createOverlayWindows, _hideOverlay, showLocked } from './highlight';
import { startHook } from './hook';
import { abandon, clearDesktop, tellOfStart } from './panel';
import { _queryElementAsync, _startUIA, coversScreen } from './point-probe';
import { _onRegionDone } from './region-picks';
import * as customMode from './rpa-custom-mode';
import * as regionPicker from './rpa-region-picker';
import {
  _debugLog,
  _emit,
  _isInPanelPhys,
  _logicalToPhysRect,
  _MENU_FLAG,
  _normHwnd,
  RPA_CODE_VERSION,
  robot,
  S,
} from './state';
import { _abortWaitChain, _waitChainBack, _waitChainPoint } from './wait-chain';

export { forceHamburger } from './ctrl-menu';
export {
  handleCtrlAnchorAct,
  handleCtrlMenuAction,
  handleCtrlPick,
  handleCtrlScrollCfg,
} from './menu-choices';
export { closePanel, openPanel } from './panel';
export {
  cancelPending,
  deletePendingStep,
  editSessionStep,
  getPendingSession,
  insertAdhocStep,
  insertSessionStep,
  moveSessionStep,
  stop,
} from './pending';
export { _openKeycapWindow, cancelInput, cancelKeycap, submitInput, submitKeycap } from './popups';
export { beginAdhocRegion, cancelRegionPick } from './region-picks';
export { handlePicked as handleRegionPicked } from './rpa-region-picker';
export { RPA_CODE_VERSION } from './state';
export {
  deleteScript,
  editSaved,
  listFolders,
  listScripts,
  rename,
  savePending,
  testRunPending,
} from './store';
export { handleCtrlNotifyCfg, handleCtrlWaitAct, handleCtrlWaitAppear } from './wait-chain';

/** What was seen under the pointer longer ago may be another window by now. */
const HOVER_MS = 2500;

regionPicker.init({ logicalToPhysRect: _logicalToPhysRect, onDone: _onRegionDone, debugLog: _debugLog });
obey({ isRecording: () => S._session !== null || S._stopping });
customMode.init({
  measureWindowAt,
  placeOfWindow(hwnd) {
    const window = topLevelWindow(_normHwnd(hwnd));
    return window && !window.isMinimized ? placeOf(window.rect) : null;
  },
  queryElementAt: _queryElementAsync,
  getHoverElement: () => (Date.now() - S._hoverElementTime <= HOVER_MS ? S._currentHoverElement : null),
  isFullScreenRect: coversScreen,
  lockWindowHighlight: (rect, title) => showLocked({ rect, title }),
  unlockWindowHighlight: _hideOverlay,
  isInPanel: _isInPanelPhys,
  tip: html => _emit('custom-tip', { html }),
  openPickMenu: (x, y) => forceHamburger(x, y, 'pick'),
  closeActionMenu: closeMenu,
  waitChainClick: _waitChainPoint,
  waitChainCtrl: _waitChainPoint,
  waitChainBack: _waitChainBack,
  abortWaitChain: _abortWaitChain,
  debugLog: _debugLog,
});

export function init(mainWindow: BrowserWindow): void {
  S._mainWindow = mainWindow;
  // A hidden window of the recorder would keep the program running without any that a person sees.
  attempt(() =>
    mainWindow.on('close', () => (isLive(S._panel) ? S._panel.close() : S._session && abandon())),
  );
}

export const isRecording = () => S._session !== null;

/** Fails while another recording runs. */
export function start(name?: unknown): { success: true; name: string } | Failure {
  if (S._session || S._stopping) throw new Error('已在录制中');
  if (!robot) {
    return {
      success: false,
      error:
        '录制需要键鼠模拟库 robotjs，它没能加载：请重新安装本程序；从源码运行时执行 npm install robotjs 后重启',
    };
  }
  // A program that was killed may have left a menu's keys held back.
  giveKeysBack();
  const session = {
    name: cleanName(name) || `rpa_${new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-')}`,
    steps: [],
    order: 0,
    startTime: Date.now(),
    ps: startHook(dirname(_MENU_FLAG)),
    ready: false,
    baseIndex: S._pendingSession?.steps.length ?? 0,
  };
  S._session = session;
  S._editingAppend = S._pendingSession !== null;
  _startUIA();
  _createOverlayWindows();
  tellOfStart();
  console.log(`[RPA] 坐标体系=全程物理像素(钩子原始坐标,无÷sf/×sf换算) version=${RPA_CODE_VERSION}`);
  clearDesktop();
  customMode.enter();
  return { success: true, name: session.name };
}

/** Asks for the place in the chosen window again. */
export function backToPoint(): void {
  customMode.backToPoint();
  closeMenu();
}
