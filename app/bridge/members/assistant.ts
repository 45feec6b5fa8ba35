// The assistant ball, desktop mode, the workspace panel and the overlay ruler.
import type { MemberTable } from '../relay';

export const assistantMembers = {
  toggleAssistantBall: { request: 'assistant-ball-toggle' },
  showAssistantBall: { request: 'assistant-ball-show' },
  hideAssistantBall: { request: 'assistant-ball-hide' },
  getBallConfig: { request: 'assistant-ball-get-config' },
  setBallConfig: { request: 'assistant-ball-set-config', args: 1 },
  enterDesktopMode: { request: 'desktop-mode-enter', args: 1 },
  exitDesktopMode: { request: 'desktop-mode-exit' },
  selectWorkspace: { request: 'select-workspace' },
  getDefaultWorkspace: { request: 'get-default-workspace' },
  ensureWorkspace: { request: 'ensure-workspace', args: 1 },
  reportBrowserWebview: { oneWay: 'workspace-browser-set-active', args: 1 },
  takeScreenshot: { request: 'take-screenshot' },
  workspaceType: { request: 'workspace-type', args: 1 },
  workspaceKey: { request: 'workspace-key', args: 1 },
  selectVideoFile: { request: 'select-video-file' },
  selectVideoFiles: { request: 'select-video-files' },
} satisfies MemberTable;
