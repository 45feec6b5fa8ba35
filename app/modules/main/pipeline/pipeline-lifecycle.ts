// Closes a programming conversation down that ended half way, and lowers its lock while the agent waits for the user.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type * as brainLock from '../../../../ai/tools/brain-lock';
import type * as brainTicket from '../../../../ai/tools/brain-ticket';
import type { CleanupAnswer, SoftLockAnswer } from '../../../channels/brain';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { doneKeys, safeId, type Ticket, ticketDir, ticketFile } from '../../../common/pipeline-ticket';
import { findKitModule } from '../brain/kit';
import { writeRecord } from '../files/json-file';
import { makeFolder } from '../files/make-folder';
import { renameWhenFreeSync } from '../files/rename';
import { KIT_TOOLS } from './pipeline-store';

/**
 * A reason not listed here falls back to 中断 in `cleanup`, so the default 'unknown' gives 任务中断,
 * while 'error' gives 任务报错中断.
 */
const END_TEXTS = new Map([
  ['cancelled', '被用户取消'],
  ['error', '报错中断'],
  ['crashed', '异常终止'],
  ['deleted', '对话被删除'],
]);
/**
 * Fixed here and not read from the station table, so a change to the number of stations must be
 * made here as well.
 */
const STATIONS = 12;
const NO_ROOT = '缺少 rootPath';

interface Conversation {
  /** The workspace. */
  rootPath: string;
  /**
   * Left out, it becomes 'default'. An empty string does not: a destructuring default replaces
   * only undefined.
   */
  sessionId?: string;
}

/** Voids the unfinished ticket and frees its files. The reason only words the record. */
export function cleanup({
  rootPath,
  sessionId = 'default',
  reason = 'unknown',
  archive,
}: Conversation & { reason?: string; archive?: boolean }): CleanupAnswer {
  const root = rootPath.trim();
  if (!root) return { ok: false, error: NO_ROOT };
  try {
    // A ticket that can't be read counts as none: the count is then 0/12 and the lock is still
    // released.
    const ticket = attempt(() => findTickets()?.read?.(root, sessionId));
    const done = ticket ? doneKeys(ticket).length : 0;
    const count = `${done}/${STATIONS}`;
    // A finished conversation returns before anything is touched: its ticket is neither voided nor
    // archived, even with `archive` set, and its lock is not released here.
    if (done >= STATIONS) {
      const action = `已完成 ${count}，无需收尾`;
      return { ok: true, skipped: true, actions: [action], action };
    }
    const ending = `任务${END_TEXTS.get(reason) ?? '中断'}`;
    // Voiding must come before archiving, which moves the ticket's file away: the fallback in
    // `voidTicket` would otherwise write a new file in the old place. Each step turns its own
    // errors into text or undefined, so a failed one doesn't keep the next from running.
    const voided = voidTicket(root, sessionId, ending, count, ticket);
    const released = releaseLock(root, sessionId);
    const { archived, archiving } = archive === true ? archiveTicket(root, sessionId) : {};
    const actions = [voided, released, archiving].filter(action => action !== undefined);
    // A step that failed shows only in the texts; `ok` stays true. `archived` is present only when
    // the file was really moved.
    return { ok: true, actions, action: actions.join('；'), ...(archived && { archived }) };
  } catch (error) {
    return { ok: false, error: `收尾异常：${messageOf(error)}` };
  }
}

/**
 * Partial, because the kit's module may be absent or lack a function: callers test each one before
 * they call it.
 */
export const findTickets = (): Partial<typeof brainTicket> | undefined =>
  findKitModule('brain-ticket', KIT_TOOLS);
export const findLocks = (): Partial<typeof brainLock> | undefined => findKitModule('brain-lock', KIT_TOOLS);

/**
 * The kit's own function goes first, and when it throws, the failure is reported without trying
 * the fallback. The fallback rewrites the ticket that `cleanup` read through the same module, so
 * it runs only when the module can read but not void.
 */
function voidTicket(
  root: string,
  task_id: string,
  ending: string,
  count: string,
  ticket: Ticket | null | undefined,
): string | undefined {
  const tickets = findTickets();
  if (tickets?.voidTicket) {
    try {
      tickets.voidTicket(root, { task_id, reason: `${ending}（完成 ${count}）` });
      return `凭证已作废（完成 ${count}）`;
    } catch (error) {
      return `凭证作废失败：${messageOf(error)}`;
    }
  }
  if (!ticket) return '没有凭证需要收尾';
  return attempt(() => {
    const voided_at = new Date().toISOString();
    writeRecord(ticketFile(root, task_id), { ...ticket, status: 'voided', void_reason: ending, voided_at });
    return '凭证已标记作废（兜底方式）';
  });
}

/** By force: nobody will commit the files of an abandoned task. */
function releaseLock(root: string, task_id: string): string | undefined {
  try {
    const answer = findLocks()?.release?.(root, { task_id, force: true });
    if (answer?.ok) return '锁已强制释放';
    // Without a module or an answer this is undefined, and `cleanup` leaves the step out of its
    // report.
    return answer?.error && `锁释放：${answer.error}`;
  } catch (error) {
    return `锁释放失败：${messageOf(error)}`;
  }
}

/** A new conversation of the same id then starts from nothing, and the user can still look the old one up. */
function archiveTicket(root: string, sessionId: string): { archiving?: string; archived?: string } {
  const file = ticketFile(root, sessionId);
  if (!existsSync(file)) return { archiving: '无凭证可归档' };
  // Windows allows no colons in file names, so 2030-01-02T03:04:05.678Z becomes
  // 2030-01-02T03-04-05-678Z. The time in front keeps archives of the same id apart and in order.
  const name = `${new Date().toISOString().replace(/[:.]/g, '-')}-${safeId(sessionId)}.json`;
  const archive = join(ticketDir(root), 'archive');
  try {
    makeFolder(archive);
    renameWhenFreeSync(file, join(archive, name));
    return { archiving: `凭证已归档 → archive/${name}`, archived: join(archive, name) };
  } catch (error) {
    return { archiving: `归档失败：${messageOf(error)}` };
  }
}

const WAITING = 'AI 正在等用户回答，暂时不独占这些文件';
const SOFT_REASON_LENGTH = 120;

/** The holder keeps its files, and others may go ahead with them. */
export function softenLock({ reason, ...conversation }: Conversation & { reason?: string }): SoftLockAnswer {
  return changeLock(conversation, '降级失败', lock => {
    if (!lock) return '没有锁需要降级';
    lock.soft = true;
    // An empty reason gets the standard text too, hence `||` and not `??`.
    lock.soft_reason = (reason || WAITING).slice(0, SOFT_REASON_LENGTH);
    lock.soft_at = new Date().toISOString();
    return { done: '锁已降级为软锁（不阻止别人，但会提示）' };
  });
}

export function clearSoft(conversation: Conversation): SoftLockAnswer {
  return changeLock(conversation, '清除失败', lock => {
    if (!lock?.soft) return '无需清除';
    // `softenLock` sets these three together, so they go together.
    delete lock.soft;
    delete lock.soft_reason;
    delete lock.soft_at;
    return { done: '软锁标记已清除' };
  });
}

/** Stores the locks again when the change says that it has done something. */
function changeLock(
  { rootPath, sessionId = 'default' }: Conversation,
  failure: string,
  change: (lock: brainLock.LockEntry | undefined) => string | { done: string },
): SoftLockAnswer {
  const root = rootPath.trim();
  if (!root) return { ok: false, error: NO_ROOT };
  const { readLocks, writeLocks } = findLocks() ?? {};
  if (!readLocks || !writeLocks) return { ok: false, error: 'brain-lock 不可用' };
  try {
    const locks = readLocks(root);
    // The change gets the entry itself, not a copy: what it alters there is what `writeLocks`
    // stores below. A plain string as outcome means nothing was altered, and the write is skipped.
    const outcome = change(locks.find(({ task_id }) => task_id === sessionId));
    if (typeof outcome === 'string') return { ok: true, action: outcome };
    writeLocks(root, locks);
    return { ok: true, action: outcome.done };
  } catch (error) {
    return { ok: false, error: `${failure}：${messageOf(error)}` };
  }
}
