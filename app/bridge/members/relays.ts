// Direct use of a few desktop facilities by the pages.
import type { MemberTable } from '../relay';

export const relaysMembers = {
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
} satisfies MemberTable;
