// The workspace recorder.
import type { MemberTable } from '../relay';

export const recorderMembers = {
  rpaOpenPanel: { request: 'rpa-open-panel' },
  rpaClosePanel: { request: 'rpa-close-panel' },
  rpaStartRecording: { request: 'rpa-start-recording', args: 1 },
  rpaStopRecording: { request: 'rpa-stop-recording' },
  rpaGetSession: { request: 'rpa-get-session' },
  rpaDeleteSessionStep: { request: 'rpa-delete-session-step', args: 1 },
  rpaInsertSessionStep: { request: 'rpa-insert-session-step', args: 1 },
  rpaEditSessionStep: { request: 'rpa-edit-session-step', args: 2 },
  rpaMoveSessionStep: { request: 'rpa-move-session-step', args: 2 },
  rpaSaveSession: { request: 'rpa-save-session', args: 3 },
  rpaListFolders: { request: 'rpa-list-folders' },
  rpaTestRunSession: { request: 'rpa-test-run-session' },
  rpaCancelSession: { request: 'rpa-cancel-session' },
  rpaEditSession: { request: 'rpa-edit-session', args: 1 },
  rpaInputSubmit: { request: 'rpa-input-submit', args: 1 },
  rpaInputCancel: { request: 'rpa-input-cancel' },
  rpaListScripts: { request: 'rpa-list-scripts' },
  rpaRename: { request: 'rpa-rename', args: 2 },
  rpaDelete: { request: 'rpa-delete', args: 1 },
  getRpaScriptsDir: { request: 'rpa-get-scripts-dir' },
  setRpaScriptsDir: { request: 'rpa-set-scripts-dir', args: 1 },
  pickRpaScriptsDir: { request: 'rpa-pick-scripts-dir' },
  onRpaEvent: { subscribe: 'rpa-recording-event' },
} satisfies MemberTable;
