// Follows what the main process tells of a recording.
import type {
  NewStep,
  RecordingEvent,
  RecordingEvents,
  StepPatch,
  StepView,
} from '../../../channels/recorder';
import { byId, showMarkup } from '../elements';
import { fetchSession, setStatus, showRecording, showRest } from './session';
import { state } from './state';
import { addStep, renderList, renderStep, setEditing } from './step-list';

/** The members of a step that a change may bring. */
const CHANGEABLE: readonly (keyof StepPatch)[] = [
  'text',
  'combo',
  'ms',
  'delayBefore',
  'absX',
  'absY',
  'dialogSort',
  'sendImage',
  'scrollFindStep',
  'scrollFindMax',
  'scrollAmtMin',
  'scrollAmtMax',
  'scrollGapMin',
  'scrollGapMax',
];

/**
 * Positions arrive as x and y, but the panel keeps them as absX and absY, the names under which
 * later changes bring them too.
 */
const viewOf = ({ x, y, ...step }: NewStep): StepView => ({ ...step, absX: x, absY: y });

/**
 * The type demands a reaction for each event of RecordingEvents. They work on the shared state
 * first and then redraw what depends on it.
 */
const reactions: { [E in keyof RecordingEvents]: (data: RecordingEvents[E]) => void } = {
  'custom-tip'(tip) {
    // A missing or empty tip clears the text and hides the element.
    const html = tip?.html ?? '';
    showMarkup(byId('tip'), html);
    byId('tip').hidden = !html;
  },

  started({ version, baseIndex }) {
    // Steps stay in the list if a recording is being edited or baseIndex is above 0. With
    // baseIndex 3 and no editing they stay, but the session is dropped.
    const continues = state.session?.editing || baseIndex > 0;
    if (!continues) state.steps = [];
    if (!state.session?.editing) state.session = null;
    state.editing = null;
    showRecording(true);
    byId('form').hidden = true;
    setStatus(version ? '● 录制中… 物理坐标✓' : '● 录制中… (旧进程未重启)', 'recording');
    renderList();
  },

  step(step) {
    addStep(viewOf(step));
    if (state.recording) setStatus(`● 录制中… ${state.steps.length} 步`, 'recording');
  },

  'step-anchor'({ index, anchorBase64, windowTitle }) {
    // Events count steps from 1, so index 3 means steps[2].
    const step = state.steps[index - 1];
    if (!step) return;
    step.anchorBase64 = anchorBase64;
    if (windowTitle) step.windowTitle = windowTitle;
    renderStep(index);
  },

  'step-updated'({ index, step: changed }) {
    const step = state.steps[index - 1];
    // Members that are null or missing leave the step's value alone, while 0, false and empty
    // texts are taken over.
    const brought = CHANGEABLE.filter(name => changed[name] != null).map(name => [name, changed[name]]);
    if (step) Object.assign(step, Object.fromEntries(brought));
    setEditing(null);
    renderStep(index);
  },

  stopped() {
    // Has to come before fetchSession, which leaves the status and the buttons alone as long as
    // state.recording is true.
    showRecording(false);
    showRest();
    void fetchSession();
  },

  loaded() {
    setStatus('✏️ 编辑模式', 'finished');
    void fetchSession();
  },
};

export function follow(message: RecordingEvent): void {
  // Unknown events are ignored; hasOwn also keeps out inherited names such as toString. The cast
  // is needed because the compiler can't tie the data to the event's name.
  if (message && Object.hasOwn(reactions, message.event)) reactions[message.event](message.data as never);
}
