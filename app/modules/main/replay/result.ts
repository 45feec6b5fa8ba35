// What a whole replay came to, and what the model is to make of it.
import type { FinishedReplay, ReplayScript, StepResult, TextEntry, WatchArm } from './records';

/** With the way out, which stands at the end. */
const REASON_LENGTH = 160;

export function summaryOf(
  { name, steps: { length: total }, __watchPoll }: ReplayScript,
  steps: StepResult[],
  texts: TextEntry[],
  watchArm?: WatchArm,
): FinishedReplay {
  const withStatus = (status: StepResult['status']) => steps.filter(step => step.status === status);
  const ok = withStatus('ok').length;
  const failures = withStatus('failed');
  // A watch ends the replay where it stands; what comes after it has nothing to do with its success.
  const isWatch = watchArm !== undefined || __watchPoll === true;
  return {
    success: ok === (isWatch ? steps.length : total),
    script: name,
    total,
    ok,
    failed: failures.length,
    steps,
    texts,
    effect_verified: failures.length === 0,
    effect_method: 'step-aggregate',
    hint: hintOf({ name, total, ok }, failures, withStatus('skipped')),
    ...(watchArm && { watchArm }),
  };
}

interface Counts {
  name?: string;
  total: number;
  ok: number;
}

function hintOf({ name, total, ok }: Counts, failures: StepResult[], skipped: StepResult[]): string {
  if (failures.length > 0) {
    const counts = `共 ${total} 步，成功 ${ok} 步，失败 ${failures.length} 步。失败的是：${listOf(failures)}。`;
    if (ok === 0) return `【回放失败】${counts}先按这里说的原因处理好，再重新回放。`;
    return `【回放部分失败】${counts}**先看失败那一步的参数对不对**（可用 overrides 覆盖它重试），别整段重放（已成功的步会重复执行，可能造成重复发送等副作用）。`;
  }
  if (ok === total) {
    return `【回放完成】${total} 步全部执行成功（脚本 ${name}）。本步工作已完成，**不用截图确认**，直接进行后续步骤。`;
  }
  const reason = skipped.length > 0 ? `跳过的是：${listOf(skipped)}。` : '';
  return `【回放结束】共 ${total} 步，成功 ${ok} 步，其余 ${total - ok} 步没有执行（脚本 ${name}）。${reason}已执行的步都成功了，**不要整段重放**。`;
}

const listOf = (steps: StepResult[]) =>
  steps
    .map(({ step, label = '', error, reason }) => {
      const why = (error || reason || '').slice(0, REASON_LENGTH);
      return `第${step}步「${label}」(${why})`;
    })
    .join('；');
