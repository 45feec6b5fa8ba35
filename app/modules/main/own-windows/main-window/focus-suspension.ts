// Holds the focus guard back for a while. One state for the whole program: there is one main window.

/** A suspension that nobody ends must not switch the guard off for good. */
const MAX_SUSPEND_MS = 180_000;

let suspension: { reason: string; since: number } | undefined;

export function suspend(reason?: string): void {
  suspension = { reason: reason ?? '', since: Date.now() };
  console.log(`[focus-guard] ⏸ 已挂起（${suspension.reason}）—— GUI 工具执行期间不再抢焦点`);
}

export function resume(): void {
  if (!suspension) return;
  const length = Date.now() - suspension.since;
  suspension = undefined;
  console.log(`[focus-guard] ▶ 已恢复（挂起 ${length}ms）`);
}

export function isSuspended(): boolean {
  if (!suspension) return false;
  if (Date.now() - suspension.since <= MAX_SUSPEND_MS) return true;
  suspension = undefined;
  console.warn(`[focus-guard] ⏱ 挂起超时（>${MAX_SUSPEND_MS}ms）已自动恢复 —— 防止守护永久失效`);
  return false;
}
