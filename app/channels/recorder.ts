// The workspace recorder.
export interface RequestChannels {
  // Workspace recorder
  'rpa-open-panel': () => unknown;
  'rpa-close-panel': () => unknown;
  'rpa-start-recording': (name?: unknown) => unknown;
  'rpa-stop-recording': () => unknown;
  'rpa-get-session': () => unknown;
  'rpa-delete-session-step': (index?: unknown) => unknown;
  'rpa-insert-session-step': (step?: unknown) => unknown;
  'rpa-edit-session-step': (index?: unknown, patch?: unknown) => unknown;
  'rpa-move-session-step': (index?: unknown, dir?: unknown) => unknown;
  'rpa-save-session': (name?: unknown, folder?: unknown, description?: unknown) => unknown;
  'rpa-list-folders': () => unknown;
  'rpa-test-run-session': () => unknown;
  'rpa-cancel-session': () => unknown;
  'rpa-edit-session': (file?: unknown) => unknown;
  'rpa-input-submit': (text?: unknown) => unknown;
  'rpa-input-cancel': () => unknown;
  'rpa-list-scripts': () => unknown;
  'rpa-rename': (oldName?: unknown, newName?: unknown) => unknown;
  'rpa-delete': (name?: unknown) => unknown;
  'rpa-get-scripts-dir': () => unknown;
  'rpa-set-scripts-dir': (dir?: unknown) => unknown;
  'rpa-pick-scripts-dir': () => unknown;
}

export interface PushChannels {
  // Workspace recorder
  'rpa-recording-event': (payload?: unknown) => void;
}
