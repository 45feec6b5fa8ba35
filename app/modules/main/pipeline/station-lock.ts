// Keeps a conversation's lock on its files alive: every station that it completes claims them anew.
import type { ClaimAnswer, Declaration } from '../../../../ai/tools/brain-lock';
import { messageOf } from '../../../common/error-text';
import type { Station, Ticket } from '../../../common/pipeline-ticket';
import { clearSoft, findLocks } from './pipeline-lifecycle';
import { machineOf, placeOf } from './pipeline-store';

/** Answers a warning for the agent when another conversation holds one of the files at the first claim. */
export function keepLock(root: string, task_id: string, ticket: Ticket, station: Station): string {
  if (!ticket.files?.length) return '';
  const isFirst = station.k === '1_lock';
  try {
    const locks = findLocks();
    if (!locks) throw new Error('brain-lock 找不到');
    const answer: ClaimAnswer | undefined = locks.claim
      ? locks.claim(root, declarationOf(task_id, ticket, station))
      : locks.heartbeat?.(root, { task_id });
    clearSoft({ rootPath: root, sessionId: task_id });
    if (isFirst && !answer?.ok) return wordConflict(answer?.human || answer?.error || '写 locks.json 失败');
  } catch (error) {
    if (isFirst) console.warn(`[pipeline_step_done] 写 locks.json 失败: ${messageOf(error)}`);
  }
  return '';
}

const wordConflict = (reason: string) =>
  `\n\n⚠️ **注意**（不影响本次记录）：${reason}\n   —— 这通常意味着**另一个会话正在改同一个文件**，改之前先确认一下。`;

function declarationOf(task_id: string, ticket: Ticket, station: Station): Declaration {
  const task = (ticket.title || `编程-${task_id}`).slice(0, 40);
  const { done, total } = machineOf(ticket);
  const step = `第 ${placeOf(station)} 站 ${station.n}`;
  return {
    task_id,
    files: [...(ticket.files ?? [])],
    task,
    session: { tool: 'vqr', name: task, step, progress: `${done}/${total}` },
  };
}
