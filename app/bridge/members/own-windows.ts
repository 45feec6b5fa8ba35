// The main window and the program's other windows.
import { onDockTask } from '../main-window-pushes';
import type { MemberTable } from '../relay';

export const ownWindowsMembers = {
  // Main window
  minimizeWindow: { oneWay: 'window-minimize' },
  maximizeWindow: { oneWay: 'window-maximize' },
  closeWindow: { oneWay: 'window-close' },
  isMaximized: { request: 'window-is-maximized' },
  openExternal: { oneWay: 'open-external', args: 1 },
  openImageViewer: { request: 'open-image-viewer', args: 1 },
  getCloudUrl: { request: 'get-cloud-url' },
  forceRefocus: { oneWay: 'force-refocus' },
  forceRefocusSync: { sync: 'force-refocus-sync' },
  forceRefocusDeep: { oneWay: 'force-refocus-deep' },
  debugWindowState: { request: 'debug-window-state' },
  openDevTools: { oneWay: 'toggle-devtools' },
  exportDebugPack: { request: 'export-debug-pack' },
  showError: { oneWay: 'show-error', args: 2 },
  getToolsDir: { request: 'get-tools-dir' },
  getServerStatus: { request: 'get-server-status' },
  onBrowserNavigate: { subscribe: 'browser-navigate' },
  ackBrowserNavigate: { oneWay: 'browser-navigate-ack', args: 1 },
  // Floating task windows
  createFloatingWindow: {
    request: 'create-floating-window',
    args: (taskId, taskName, x, y, urlParams) => [{ taskId, taskName, x, y, urlParams }],
  },
  moveFloatingWindow: { request: 'move-floating-window', args: (taskId, x, y) => [{ taskId, x, y }] },
  closeFloatingWindow: { request: 'close-floating-window', args: taskId => [{ taskId }] },
  focusFloatingWindow: { request: 'focus-floating-window', args: taskId => [{ taskId }] },
  floatingMinimize: { oneWay: 'floating-minimize' },
  floatingMaximize: { oneWay: 'floating-maximize' },
  floatingDock: { oneWay: 'dock-floating-window', args: 1 },
  onDockTask: { make: onDockTask },
} satisfies MemberTable;
