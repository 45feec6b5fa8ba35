// Draws the conversations that work on a project as lanes of station lights.
import type * as brainLock from '../../../../ai/tools/brain-lock';
import type * as brainTicket from '../../../../ai/tools/brain-ticket';
import type { MergedLane, Sessions, TicketLane } from '../../../channels/cockpit';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import type { Ticket } from '../../../common/pipeline-ticket';
import { findKitModule } from './kit';

/** Tickets of other versions of the program may hold more. */
interface SeenTicket extends Ticket {
  task?: string;
  session?: { tool?: string; name?: string };
  closed_at?: string;
}

/** The kit's versions differ in what they offer. */
type Tickets = Pick<typeof brainTicket, 'STEPS' | 'progress'> &
  Partial<Pick<typeof brainTicket, 'listAll'>> & {
    listOpen?(root: string): Ticket[];
    blockedStep?(ticket: Ticket): { key: string; name: string; blocks?: { reason?: string }[] } | null;
  };

const RECENT_MAX = 4;
const FINISHED_MAX = 5;
const TOOLS = ['resources/ai/tools', 'base/ai/tools'] as const;

/** With a conversation's id, its own lane alone, and that among the running ones even when its task is done. */
export function snapshot(root: string, sessionId: string): Sessions {
  const nothing = { available: false, tickets: [], locks: [], steps: [] };
  try {
    const tickets: Tickets | undefined = findKitModule('brain-ticket', TOOLS);
    if (!tickets) return { ...nothing, reason: '工具未随客户端分发' };
    const all = newestFirst(tickets.listAll?.(root) ?? tickets.listOpen?.(root) ?? []);
    const wanted = sessionId.trim();
    const own = wanted && all.filter(({ task_id }) => String(task_id) === wanted).slice(0, 1);
    const running = own || all.filter(({ status }) => status !== 'closed').slice(0, RECENT_MAX);
    const finished = own ? [] : all.filter(({ status }) => status === 'closed').slice(0, FINISHED_MAX);

    const lanes = running.map(ticket => ({ ...laneOf(tickets, ticket), finished: false }));
    const locks = attempt(() => findKitModule('brain-lock', TOOLS)?.status(root).locks) ?? [];
    return {
      available: true,
      steps: tickets.STEPS.map(({ k, i, n, by, phase }) => ({ k, i, n, by, phase: phase || '' })),
      tickets: lanes,
      finishedTickets: finished.map(ticket => laneOf(tickets, ticket)),
      locks,
      sessions: mergeLocks(tickets, lanes, locks),
    };
  } catch (error) {
    return { ...nothing, error: messageOf(error), sessions: [] };
  }
}

function newestFirst(tickets: SeenTicket[]): SeenTicket[] {
  const opened = (ticket: SeenTicket) => ticket.opened_at ?? '';
  return tickets
    .filter(ticket => ticket && ticket.status !== 'voided')
    .sort((one, other) => Number(opened(one) < opened(other)) - Number(opened(one) > opened(other)));
}

function laneOf(tickets: Tickets, ticket: SeenTicket): TicketLane {
  const { task_id, title, task, session, opened_at, closed_at, status } = ticket;
  const steps = isRecord(ticket.steps_map) ? ticket.steps_map : ticket.steps;
  const { done, total, current } = tickets.progress({ ...ticket, steps });
  const blocked = tickets.blockedStep?.({ ...ticket, steps });
  const station = tickets.STEPS.find(({ k }) => k === current);
  return {
    task_id,
    session: session?.tool ? session : { tool: 'vqr', name: title || task || String(task_id) },
    task: task || title || String(task_id ?? ''),
    title: title || task || '',
    opened_at,
    closed_at: closed_at ?? null,
    finished: status === 'closed',
    done,
    total,
    // A later station may be done already: the blocked one is what the task waits for.
    current: blocked?.key ?? station?.k ?? null,
    current_name: blocked?.name ?? station?.n ?? '已完成',
    blocked: blocked
      ? { key: blocked.key, name: blocked.name, reason: blocked.blocks?.at(-1)?.reason ?? '' }
      : null,
    steps,
  };
}

function mergeLocks({ STEPS }: Tickets, lanes: TicketLane[], locks: brainLock.LockEntry[]): MergedLane[] {
  const holding = locks.map(({ task_id, session, task, opened_at, files }): MergedLane => {
    const lane = lanes.find(candidate => candidate.task_id === task_id);
    if (lane) return { ...lane, locked: true, files };
    return {
      task_id,
      session: session ?? {},
      task: task || '',
      opened_at,
      done: 0,
      total: STEPS.length,
      current: STEPS[0]?.k ?? '',
      current_name: STEPS[0]?.n ?? '',
      steps: {},
      locked: true,
      files,
      noTicket: true,
    };
  });
  const others = lanes.filter(lane => !holding.some(({ task_id }) => task_id === lane.task_id));
  return [...holding, ...others.map(lane => ({ ...lane, locked: false, files: [] }))];
}
