// The recording that isn't saved yet, as the main process holds it, and the buttons and words that depend on it.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId } from '../elements';
import { state } from './state';
import { showSteps } from './step-list';

/**
 * Fetches the unsaved recording into the shared state and keeps the status line and the buttons in
 * step with it. fetchSession fills the state, the save form and the list, and then sets the status
 * if nothing is running. Testing and saving are allowed only while there are steps and no
 * recording runs.
 */
declare const recorder: RecorderChannels<'panel'>;

type Look = 'recording' | 'finished';

export function setStatus(text: string, look: Look): void {
  byId('status').textContent = text;
  byId('status').className = look;
}

/** How a recording stands when nothing runs. */
export const showRest = (): void =>
  setStatus(state.session?.editing ? '✏️ 编辑模式' : '✓ 录制完成', 'finished');

export function allowRunAndSave(allowed: boolean): void {
  for (const id of ['test', 'save']) byId<HTMLButtonElement>(id).disabled = !allowed;
}

export function showRecording(recording: boolean): void {
  state.recording = recording;
  document.body.classList.toggle('recording', recording);
  byId('start').hidden = recording;
  byId('stop').hidden = !recording;
  allowRunAndSave(!recording && state.steps.length > 0);
}

export async function fetchSession(): Promise<void> {
  const session = await recorder.invoke('rpa-get-session');
  // Without a session, the panel stays as it is.
  if (!session?.success) return;
  state.session = session;
  if (session.name) {
    const path = session.name.replace(/\.json$/i, '');
    const end = path.lastIndexOf('/');
    // For work/login.json, end is 4, which gives folder work and name login. Without a slash end
    // is -1: the folder becomes empty and slice(0) keeps the whole name.
    state._sessFolder = path.slice(0, Math.max(end, 0));
    byId<HTMLInputElement>('name').value = path.slice(end + 1);
  }
  if (session.description) byId<HTMLInputElement>('description').value = session.description;
  showSteps(session.steps ?? []);
  // Looked at after the request, because a recording or a test may have begun meanwhile, and its
  // status must not be overwritten.
  if (state.recording || state.testRunning) return;
  showRest();
  allowRunAndSave(state.steps.length > 0);
}
