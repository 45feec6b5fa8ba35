// Replays the recording before it is saved.
import type { TestRunReply } from '../../../channels/recorder';
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId } from '../elements';
import { showReplayImages, toast } from './notices';
import { setStatus, showRest } from './session';
import { state } from './state';

declare const recorder: RecorderChannels<'panel'>;

const SHOWN_LENGTH = 200;
const TEXTS_MS = 3000;

function showRunning(running: boolean): void {
  const button = byId<HTMLButtonElement>('test');
  state.testRunning = running;
  button.textContent = running ? '⏳ 运行中…' : '▶ 试运行';
  button.disabled = running || state.recording || !state.steps.length;
  if (running) setStatus('▶ 试运行中，请看桌面…', 'recording');
  else if (!state.recording) showRest();
}

export async function testRun(): Promise<void> {
  if (state.testRunning) return;
  showRunning(true);
  toast('⏳ 试运行中…（主窗口会暂时最小化露出桌面）');
  let result: TestRunReply | undefined;
  let failure = '❌ 试运行失败';
  try {
    result = await recorder.invoke('rpa-test-run-session');
  } catch {
    failure = '❌ 试运行异常中断';
  }
  showRunning(false);
  if (result?.success) showSuccess(result);
  else toast(result ? `⚠️ 试运行 ${countSteps(result)} 步成功，有失败步` : failure);
}

const countSteps = ({ ok = 0, total = 0 }: TestRunReply) => `${ok}/${total}`;

function showSuccess(result: TestRunReply): void {
  const { texts = [] } = result;
  const done = `✅ 试运行完成 ${countSteps(result)} 步`;
  const lines = texts.map(({ dialog, text }) => `· ${(dialog || text || '').slice(0, SHOWN_LENGTH)}`);
  if (lines.length) toast([`${done}；读取文字 ${lines.length} 段：`, ...lines].join('\n'), TEXTS_MS);
  else toast(done);
  showReplayImages(texts);
}
