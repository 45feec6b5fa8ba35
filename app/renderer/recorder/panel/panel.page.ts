// The recorder's control panel: starts and stops a recording, shows its steps as they come, and lets them be changed,
// tried and saved.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId } from '../elements';
import { icon } from '../icons';
import { toast, worked } from './notices';
import { follow } from './recording-events';
import { openForm } from './save-form';
import { fetchSession } from './session';
import { state } from './state';
import { changeStep } from './step-changes';
import { renderList, type StepAction } from './step-list';
import { testRun } from './test-run';

/**
 * Connects the panel's buttons, the clicks in its step list and the messages of the main process
 * with the functions that handle them. The handlers here send a request and at most report how it
 * went; they don't change the shared state themselves. On loading, the list is drawn from the
 * initial state, then the messages are subscribed to, and last the unsaved recording and the
 * version are fetched.
 */
declare const recorder: RecorderChannels<'panel'>;

async function start(): Promise<void> {
  // state.recording isn't set here; that happens when the 'started' event arrives.
  if (!state.recording) worked(await recorder.invoke('rpa-start-recording'), '录制启动失败');
}

async function stop(): Promise<void> {
  if (state.recording) await recorder.invoke('rpa-stop-recording');
}

async function insertWait(): Promise<void> {
  const reply = await recorder.invoke('rpa-adhoc-step', { action: 'wait', ms: 1000 });
  if (worked(reply, '插入失败')) toast('⏱ 已插入延时 1 秒');
}

async function insertKeys(): Promise<void> {
  worked(await recorder.invoke('rpa-keycap-open'), '打开键盘捕获失败');
}

async function close(): Promise<void> {
  // A failed cancel is swallowed, so that the panel can still be closed.
  await recorder.invoke('rpa-cancel-session').catch(() => {});
  await recorder.invoke('rpa-close-panel');
}

async function showVersion(): Promise<void> {
  const version = await recorder.invoke('rpa-get-code-version').catch(() => null);
  byId('version').textContent = `代码版本: ${version || '未知(旧进程)'}`;
}

/**
 * The names are the ids of the buttons in the page, so the two have to agree.
 */
const BUTTONS = { start, stop, test: testRun, save: openForm, wait: insertWait, keys: insertKeys, close };
for (const [id, press] of Object.entries(BUTTONS)) byId(id).addEventListener('click', () => press());

// One listener serves the whole list, so rows can be redrawn without attaching new ones. closest
// finds the button even if the click hits an icon inside it.
byId('steps').addEventListener('click', ({ target }) => {
  const button = (target as Element).closest('button');
  const row = button?.closest('li');
  // The button's value names the action, the row's value is the number of the step.
  if (button && row) void changeStep[button.value as StepAction](row.value);
});

byId('wait').prepend(icon('⏱'));
byId('keys').prepend(icon('⌨'));
renderList();
recorder.on('rpa-recording-event', follow);
void fetchSession();
void showVersion();
