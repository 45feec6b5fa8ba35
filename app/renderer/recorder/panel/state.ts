// What the panel shows. The recording itself belongs to the main process.
import type { PendingView, StepView } from '../../../channels/recorder';
import type { Editor } from './editors';

interface PanelState {
  recording: boolean;
  testRunning: boolean;
  /** The recording that isn't saved yet, as it was last fetched. */
  session: PendingView | null;
  steps: StepView[];
  /** The one open form, and the number of its step. */
  editing: (Editor & { index: number }) | null;
  _sessFolder: string;
}

export const state: PanelState = {
  recording: false,
  testRunning: false,
  session: null,
  steps: [],
  editing: null,
  _sessFolder: '',
};
