// What a whole replay came to, and what the model is to make of it.
import { isRecord } from '../../../common/is-record';
import {
  type FinishedReplay,
  isStepMember,
  type Overrides,
  type ReplayScript,
  type StepResult,
  type TextEntry,
  type WatchArm,
} from './records';

interface Aside {
  watchArm?: WatchArm;
  overrides?: Overrides | null;
}

/** With the way out, which stands at the end. */
const REASON_LENGTH = 160;

export function summaryOf(
  { name, steps: { length: total }, __watchPoll }: ReplayScript,
  steps: StepResult[],
  texts: TextEntry[],
  { watchArm, overrides }: Aside = {},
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
    hint:
      hintOf({ name, total, ok }, failures, withStatus('skipped'), steps.filter(hasWaitedInVain)) +
      unusedHint(unusedIn(overrides, total)),
    ...(watchArm && { watchArm }),
  };
}

const hasWaitedInVain = ({ method }: StepResult) => method === 'wait_image_timeout';

/** What the caller meant to change, and didn't. */
function unusedIn(overrides: Overrides | null | undefined, total: number): string[] {
  return Object.entries(overrides ?? {}).flatMap(([name, changes]) => {
    if (changes == null) return [];
    const number = Number(/^step([1-9]\d*)$/.exec(name)?.[1]);
    if (!(number <= total) || !isRecord(changes)) return name;
    return Object.keys(changes).flatMap(member => (isStepMember(member) ? [] : `${name}.${member}`));
  });
}

const unusedHint = (unused: string[]) =>
  unused.length > 0
    ? ` **overrides 里的 ${unused.join('、')} 对不上任何步骤或字段，没有生效，用的是录制时的内容**：要写成 {"step2":{"text":"新内容"}}。`
    : '';

interface Counts {
  name?: string;
  total: number;
  ok: number;
}

function hintOf(
  { name, total, ok }: Counts,
  failures: StepResult[],
  skipped: StepResult[],
  inVain: StepResult[],
): string {
  if (failures.length > 0) {
    const counts = `共 ${total} 步，成功 ${ok} 步，失败 ${failures.length} 步。失败的是：${listOf(failures)}。`;
    if (ok === 0) return `【回放失败】${counts}先按这里说的原因处理好，再重新回放。`;
    return `【回放部分失败】${counts}**用其他工具（workspace_click、workspace_type 等）把没做成的步骤做完**，别整段重放（已成功的步会重复执行，可能造成重复发送等副作用）。`;
  }
  if (ok === total && inVain.length > 0) {
    return `【回放结束】共 ${total} 步都执行了，但等待的图片没有出现：${listOf(inVain)}。**先确认后面的步骤做在了对的画面上**，不要整段重放（脚本 ${name}）。`;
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
