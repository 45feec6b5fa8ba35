// The script that Electron loads before the page of the main, floating, ball and overlay windows: it shares the
// document with the page, but not its globals, and hands it exactly one set of members.
import { contextBridge, ipcRenderer } from 'electron';
import { ballDesktopMembers, ballMembers } from './bridge/ball';
import { desktopMembers } from './bridge/desktop';
import { overlayMembers } from './bridge/overlay';
import { addDesktopControls } from './bridge/page-controls';
import { buildMembers, type MemberTable, quietly } from './bridge/relay';

const expose = (name: string, table: MemberTable) =>
  contextBridge.exposeInMainWorld(name, buildMembers(ipcRenderer, table));

function whenDocumentReady(action: () => void): void {
  if (document.readyState === 'loading')
    document.addEventListener('DOMContentLoaded', action, { once: true });
  else action();
}

/** Only what the page draws itself shows on the desktop. */
const clearBackground = () => {
  document.body.style.background = 'transparent';
};

/** In place before the page's first script; without it the page asks later. */
function exposePreloadedData(): void {
  const data = ipcRenderer.sendSync('get-preloaded-data-sync');
  if (data) contextBridge.exposeInMainWorld('_preloadedData', data);
}

// A server may have sent the window on to a page of somebody else, which gets nothing.
if (!ipcRenderer.sendSync('has-bridge')) {
  console.warn('[bridge] 这个页面不能使用桌面程序');
  // Plain text tests, as every opener of these windows relies on.
} else if (location.search.includes('overlay=1')) {
  expose('vqrOverlay', overlayMembers);
  whenDocumentReady(clearBackground);
} else if (location.search.includes('ball=1')) {
  expose('vqrBall', ballMembers);
  expose('vqrDesktop', ballDesktopMembers);
  whenDocumentReady(clearBackground);
} else {
  quietly(exposePreloadedData);
  expose('vqrDesktop', desktopMembers);
  whenDocumentReady(addDesktopControls);
}
