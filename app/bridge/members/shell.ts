// What the page asks of the program itself: tool runs, windows, updates, storage, small relays, duty agents.
import {
  BRIDGE_VERSION,
  fetchTools,
  heartbeat,
  reportResult,
  sendHeartbeat,
  sendOffline,
  toolChat,
} from '../cloud';
import { onDockTask, onUpdateMessage } from '../main-window-pushes';
import { loadConfig, saveConfig } from '../page-config';
import { type MemberTable, orDefault } from '../relay';
import { executeToolWithHooks, registerExecuteToolHook } from '../tool-hooks';

const asText = (value: unknown) => String(orDefault(value, ''));

export const shellMembers = {
  // Constants
  isDesktop: { value: true },
  version: { value: BRIDGE_VERSION },
  isDevMode: { make: () => process.env['VQR_DEV'] === '1' },
  // Tool runs
  executeTool: { make: executeToolWithHooks },
  registerExecuteToolHook: { value: registerExecuteToolHook },
  cancelExecuteTool: { request: 'cancel-execute-tool', args: execute_id => [{ execute_id }] },
  onToolProgress: { subscribe: 'tool-progress' },
  answerApproval: {
    request: 'approval-answer',
    args: (pendingId, outcome) => [{ pendingId: asText(pendingId), outcome: asText(outcome) }],
  },
  memorySnapshot: { request: 'memory-snapshot', args: arg => [orDefault(arg, {})] },
  memorySelfcheck: { request: 'memory-selfcheck' },
  getToolSchemas: { request: 'get-tool-schemas' },
  getSkillsLibrary: { request: 'skills-get-library' },
  // Cloud reporting, update messages and page configuration
  reportResult: { value: reportResult },
  heartbeat: { value: heartbeat },
  fetchTools: { value: fetchTools },
  toolChat: { value: toolChat },
  sendHeartbeat: { value: sendHeartbeat },
  sendOffline: { value: sendOffline },
  onUpdateMessage: { make: onUpdateMessage },
  loadConfig: { make: loadConfig },
  saveConfig: { make: saveConfig },
  // Main window and shell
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
  getPreloadedData: { request: 'get-preloaded-data' },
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
  // Updates
  checkForUpdate: { request: 'vqr-check-update' },
  downloadUpdate: { request: 'vqr-download-update' },
  quitAndInstall: { request: 'vqr-quit-install' },
  // Key-value store and disk clean-up
  storeGet: { request: 'store-get', args: 1 },
  storeSet: { request: 'store-set', args: 2 },
  getLocalStorageInfo: {
    request: 'get-local-storage-info',
    args: workspacePaths => [{ workspacePaths: orDefault(workspacePaths, []) }],
  },
  cleanLocalStorage: {
    request: 'clean-local-storage',
    args: (key, workspacePaths, logRetentionDays) => [
      {
        key,
        workspacePaths: orDefault(workspacePaths, []),
        logRetentionDays: orDefault(logRetentionDays, 3),
      },
    ],
  },
  // Miscellaneous relays of the shell
  clipboardGet: { request: 'clipboard-get' },
  clipboardSet: { request: 'clipboard-set', args: 1 },
  scriptRun: { request: 'script-run', args: 3 },
  dialogShow: { request: 'dialog-show', args: 3 },
  ocr: { request: 'ocr', args: 2 },
  windowMgmt: { request: 'window-mgmt', args: 3 },
  processMgmt: { request: 'process-mgmt', args: 3 },
  pyBridge: { request: 'py-bridge-invoke', args: 3 },
  pyBridgeReady: { request: 'py-bridge-ready' },
  ttsPreview: { request: 'tts-preview', args: 1 },
  // Duty agents
  getDutyWorkflow: { request: 'duty-workflow-get', args: 1 },
  saveDutyWorkflow: { request: 'duty-workflow-save', args: 1 },
  getDutyPrompt: { request: 'duty-prompt-get', args: 1 },
  saveDutyPrompt: { request: 'duty-prompt-save', args: 1 },
  getCustomAgents: { request: 'custom-agents-get' },
  saveCustomAgents: { request: 'custom-agents-save', args: 1 },
} satisfies MemberTable;
