// Watches for the model: a step leaves it to the page to look out for an element and tell the model when it shows up.
// The page replays the script for that in short batches, and the one that sees the element answers what to tell.
import { messageOf } from '../../../../common/error-text';
import type { NotifyAttach } from '../../../../common/recorded-script';
import type { Point } from '../anchor';
import { _captureRegion } from '../capture';
import type { Outcome, Picture, Run, Step, WatchArm } from '../records';
import { _replayDebugLog } from '../shared';
import { asPicture, readPicture } from './picture';
import type { Watched } from './places';

const USUAL_PROMPT = '值守的目标元素出现了，请按预设流程处理。';

const ATTACHED: Record<NotifyAttach, string> = { none: '不带', ocr: '区域文字识别', image: '区域截图' };
const SENT: Record<NotifyAttach, string> = { none: '只发指令', ocr: '带区域文字', image: '带区域截图' };

function orderOf({ notifyPrompt, notifyAttach, notifyStop }: Step): Omit<WatchArm, 'scriptName'> {
  const prompt = (typeof notifyPrompt === 'string' && notifyPrompt.trim()) || USUAL_PROMPT;
  const attach = notifyAttach === 'ocr' || notifyAttach === 'image' ? notifyAttach : 'none';
  return { prompt, attach, stopOnNotify: notifyStop !== false };
}

/** Hands the watch over to the page, without a look at the screen. */
export function armWatch(step: Step, run: Run): Outcome {
  const order = orderOf(step);
  const { prompt, attach, stopOnNotify } = order;
  const end = stopOnNotify ? '守到就停' : '持续守';
  _replayDebugLog(`STEP ${run.step} wait_element 布防(通知AI·${attach}·${end})：${prompt.slice(0, 40)}`);
  const lines = [
    `👀 元素值守已布防：守着「${step.windowTitle || ''}」的目标区域，元素出现后会自动通知你（本步到此结束，无需再操作）。`,
    `通知内容：${prompt}`,
    `附带现场：${ATTACHED[attach]} · ${stopOnNotify ? '守到一次即停（由流程最后一步重新布防形成循环）' : '持续值守（每次出现都通知，每分钟最多一次）'}`,
  ];
  return {
    result: { status: 'ok', method: 'wait_element_watch_arm' },
    text: { text: lines.join('\n') },
    watchArm: { scriptName: run.script.__fileName ?? '', ...order },
    isLast: true,
  };
}

export async function notify(
  step: Step,
  watched: Watched,
  { x, y }: Point,
  seen: string,
  run: Run,
): Promise<Outcome> {
  const { prompt, attach, stopOnNotify } = orderOf(step);
  const { text, picture } = await takeEvidence(attach, watched, run);
  _replayDebugLog(`STEP ${run.step} wait_element 守到${seen} → 通知AI(${SENT[attach]})`);
  return {
    result: {
      status: 'ok',
      method: 'wait_element_notify',
      absX: x,
      absY: y,
      notifyPrompt: prompt,
      notifyAttach: attach,
      notifyStop: stopOnNotify,
      text,
      imageBase64: picture?.imageBase64 ?? null,
      imageMime: picture?.imageMime ?? null,
    },
    text: { text: text ? `${prompt}\n【现场文字】\n${text}` : prompt, ...picture },
    isLast: true,
  };
}

interface Evidence {
  text: string | null;
  picture?: Picture;
}

/** The watched part of the window as it is now. Without it the model is told all the same. */
async function takeEvidence(attach: NotifyAttach, watched: Watched, run: Run): Promise<Evidence> {
  if (attach === 'none') return { text: null };
  const { window, region } = watched;
  try {
    const { x, y, width, height } = region;
    const png = await _captureRegion(window.left + x, window.top + y, width, height);
    if (attach === 'image') return { text: null, picture: await asPicture(png) };
    run.showLife();
    const answer = await readPicture(png, `vqr-watch-${Date.now()}.png`);
    return { text: (answer.success && answer.text.trim()) || null };
  } catch (error) {
    _replayDebugLog(`STEP ${run.step} 通知AI现场采集失败(不阻断): ${messageOf(error)}`);
    return { text: null };
  }
}
