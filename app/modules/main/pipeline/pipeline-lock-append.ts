// A file that the agent has just created counts as declared: nobody can name every new file beforehand.
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { ToolContext } from '../../../common/tool-types';
import { wayInside } from '../files/way-inside';
import { findLocks } from './pipeline-lifecycle';
import { ensureTicket, ticketIdOf, writeTicket } from './pipeline-store';

type Refusal = 'no-workspace' | 'not-new' | 'no-path' | 'outside-workspace' | 'error';
/** What was added is relative to the workspace. */
export type Appended = { ok: true; added: string } | { ok: false; reason: Refusal };

const refuse = (reason: Refusal): Appended => ({ ok: false, reason });

/** Adds the file to the conversation's ticket and renews its lock, in every mode. */
export function appendToLock(ctx: Partial<ToolContext> = {}, absPath: string, isNew: boolean): Appended {
  try {
    const workspace = (ctx.workspaceDir ?? '').trim();
    if (!workspace) return refuse('no-workspace');
    if (!isNew) return refuse('not-new');
    if (!absPath) return refuse('no-path');
    const added = wayInside(workspace, absPath)?.replaceAll('\\', '/');
    if (!added) return refuse('outside-workspace');
    declare(workspace, ticketIdOf(ctx), added);
    return { ok: true, added };
  } catch (error) {
    console.warn(`[pipeline-lock-append] 追加锁失败: ${messageOf(error)}`);
    return refuse('error');
  }
}

function declare(workspace: string, task_id: string, added: string): void {
  const ticket = ensureTicket(workspace, task_id);
  const files = ticket.files ?? [];
  if (!files.includes(added)) {
    files.push(added);
    Object.assign(ticket, { files, updated_at: new Date().toISOString() });
    if (!writeTicket(workspace, task_id, ticket)) throw new Error('凭证写不进去');
  }
  const { title } = ticket;
  const session = { tool: 'vqr', name: (title || `编程-${task_id}`).slice(0, 40) };
  // Another conversation may hold the file: the write has happened all the same.
  attempt(() =>
    findLocks()?.claim?.(workspace, {
      task_id,
      files,
      task: title || 'VQR 编程模式任务',
      session,
    }),
  );
}
