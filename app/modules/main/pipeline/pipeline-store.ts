// Reads and writes the tickets of conversations, and words how far they have come. No failure here stops a task.
import { existsSync } from 'node:fs';
import { messageOf } from '../../../common/error-text';
import {
  doneKeys,
  type OpenTicket,
  type Station,
  stationList,
  stationMap,
  type Ticket,
  ticketFile,
} from '../../../common/pipeline-ticket';
import type { ToolContext } from '../../../common/tool-types';
import { excludeRunFiles } from '../brain/git/run-files';
import { findKitModule, inEveryRoot } from '../brain/kit';
import { readRecord, writeRecord } from '../files/json-file';
import { repositoryAbove } from '../files/repository-above';

/** Where the pipeline looks for modules of the kit. */
export const KIT_TOOLS = inEveryRoot('ai/tools');

let table: readonly Station[] | undefined;

/** The stations in their order; empty when the installation is damaged, and then for as long as the program runs. */
export function getSteps(): readonly Station[] {
  if (table) return table;
  const hasStations = ({ STEPS }: { STEPS?: unknown }) => Array.isArray(STEPS) && STEPS.length > 0;
  table = findKitModule('brain-ticket', KIT_TOOLS, hasStations)?.STEPS ?? [];
  if (table.length === 0) console.warn('[pipeline-store] 12 站定义加载失败（ai/tools/brain-ticket 找不到）');
  return table;
}

/** A station's number, counted from 1. */
export const placeOf = (station: Station) => getSteps().indexOf(station) + 1;

/** The conversation whose ticket a tool writes. */
export const ticketIdOf = ({ sessionId, taskId }: Partial<Pick<ToolContext, 'sessionId' | 'taskId'>>) =>
  sessionId || taskId || 'default';

/** The ticket as stored. One that is damaged or can't be read counts as none. */
export const readTicket = (root: string, sessionId: string): Ticket | null =>
  findTicket(root, sessionId).ticket ?? null;

function findTicket(root: string, sessionId: string): { ticket?: Ticket; isHeld?: boolean } {
  if (!root) return {};
  try {
    return { ticket: readRecord<Ticket>(ticketFile(root, sessionId)) };
  } catch (error) {
    console.warn(`[pipeline-store] 读凭证失败: ${messageOf(error)}`);
    return { isHeld: !(error instanceof SyntaxError) };
  }
}

/** New tickets in place of some that another program held: written, they would undo the whole way so far. */
const standIns = new WeakSet<Ticket>();

/** The stored ticket or a new one, at hand for changes; nothing is written yet. */
export function ensureTicket(root: string, sessionId: string): OpenTicket {
  const { ticket: stored, isHeld } = findTicket(root, sessionId);
  if (stored) return { ...stored, steps: stationList(stored.steps) };
  const created_at = new Date().toISOString();
  const ticket: OpenTicket = { task_id: sessionId || 'default', created_at, steps: [], files: [] };
  if (isHeld) standIns.add(ticket);
  return ticket;
}

/** Brings the ticket into the shape in which its other readers expect it: afterwards its stations are a map. */
export function normalizeForRace<T extends Ticket | null | undefined>(ticket: T, title?: string): T {
  if (!ticket) return ticket;
  const steps = stationMap(ticket.steps);
  if (Array.isArray(ticket.steps)) ticket._stepsArr = [...ticket.steps];
  ticket.opened_at ||= ticket.created_at || new Date().toISOString();
  ticket.steps = steps;
  ticket.steps_map = steps;
  const stations = getSteps();
  const isComplete = stations.length > 0 && stations.every(({ k }) => steps[k]?.done === true);
  ticket.status = isComplete ? 'closed' : 'open';
  if (Array.isArray(ticket.files) && ticket.files.length > 0) ticket.locked_files = [...ticket.files];
  else if (!Array.isArray(ticket.locked_files)) ticket.locked_files = [];
  if (title) ticket.title ||= title;
  return ticket;
}

/** Whether the ticket was written; its stations are a map afterwards in any case. */
export function writeTicket(root: string, sessionId: string, ticket: Ticket | null | undefined): boolean {
  if (!root || !ticket) return false;
  try {
    const complete = normalizeForRace(ticket);
    if (standIns.has(ticket)) throw new Error('原来的凭证读不出来，不能覆盖');
    const file = ticketFile(root, sessionId);
    const isNew = !existsSync(file);
    writeRecord(file, complete);
    // Before the user stages all: git goes on tracking what has been staged once.
    if (isNew && repositoryAbove(root)) excludeRunFiles(root).catch(() => {});
    return true;
  } catch (error) {
    console.warn(`[pipeline-store] 写凭证失败: ${messageOf(error)}`);
    return false;
  }
}

/** Both are done by asking for the progress. */
const LIT_BY_STATUS = ['2_skill', '3_memory'] as const;

export function doneSet(ticket: Ticket | null | undefined): Set<string> {
  return new Set([...(ticket ? doneKeys(ticket) : []), ...(ticket?._status_checked ? LIT_BY_STATUS : [])]);
}

/** The station that the model means by a key, a place in the table or a name; empty when there is none. */
export function resolveStepKey(given: unknown): string {
  const text = String(given ?? '').trim();
  if (!text) return '';
  const stations = getSteps();
  const station =
    stations.find(({ k, n }) => k === text || n === text) ??
    stations[Number.parseInt(/^\d+/.exec(text)?.[0] ?? '0', 10) - 1] ??
    stations.find(({ n }) => n.includes(text) || text.includes(n));
  return station?.k ?? '';
}

/** Lights the first two stations; a record that is there keeps its time. */
export function markStatusChecked(root: string, sessionId: string): void {
  const ticket = ensureTicket(root, sessionId);
  const at = new Date().toISOString();
  const dark = LIT_BY_STATUS.filter(key => !ticket.steps.some(record => record?.k === key));
  if (ticket._status_checked && dark.length === 0) return;
  if (!ticket._status_checked) Object.assign(ticket, { _status_checked: true, _status_checked_at: at });
  ticket.steps.push(...dark.map(k => ({ k, done: true, at, evidence: LIT_EVIDENCE[k], auto: true })));
  writeTicket(root, sessionId, ticket);
}

const LIT_EVIDENCE = {
  '2_skill': '调 pipeline_status 时自动点亮（技能加载）',
  '3_memory': '调 pipeline_status 时自动点亮（读记忆）',
};

/** What the page's progress bar shows. */
export function machineOf(ticket: Ticket | null | undefined) {
  const done = doneSet(ticket);
  const stations = getSteps();
  return {
    total: stations.length,
    done: done.size,
    /** The first open station, counted from 1. */
    next: stations.findIndex(({ k }) => !done.has(k)) + 1,
    items: stations.map(({ k, n, i }) => ({ k, n, i, done: done.has(k) })),
  };
}

const MARKED_BY: Record<string, string> = { auto: '（自动）', hook: '（Git钩子）' };

/** The progress for the model, with the page's copy in a comment at its end. */
export function renderProgress(ticket: Ticket | null | undefined, highlight?: string): string {
  const stations = getSteps();
  if (stations.length === 0) return '（12 站定义加载失败）';
  const done = doneSet(ticket);
  const machine = machineOf(ticket);
  const next = stations[machine.next - 1];
  const lineOf = ({ k, n, i, by }: Station, place: number) => {
    const mark = done.has(k) ? '✅' : k === highlight ? '👉' : '○';
    return `${place + 1}. ${mark} [${i} ${n}] ${n}${MARKED_BY[by] ?? ''}`;
  };
  return [
    `**12 站进度：已完成 ${machine.done} / ${machine.total}**`,
    next
      ? `👉 **下一步：第 ${machine.next} 站 [${next.i} ${next.n}]** —— ${next.desc}`
      : '🎉 **12 站全部完成**',
    '',
    ...stations.map(lineOf),
    '',
    `<!--VQR_PIPELINE:${JSON.stringify(machine)}-->`,
  ].join('\n');
}
