// The pipeline ticket: how far a conversation has come on its way through the stations, in a file of the project.
import { join } from 'node:path';
import { isRecord } from './is-record';

/** A row of the station table. Its key doesn't follow its place. */
export interface Station {
  k: string;
  /** Name and symbol. */
  n: string;
  i: string;
  desc: string;
  /** Who marks it done: the system, a commit that was made, or the agent. */
  by: 'auto' | 'hook' | 'agent';
  fixHint: string;
  skills?: string[];
  phase: string;
}

export interface StationRecord {
  done: boolean;
  at: string;
  evidence: string;
  skipped?: boolean;
  skip_reason?: string;
  /** Marked by the system. */
  auto?: boolean;
}

export type StationMap = Record<string, StationRecord>;
export type StationList = (StationRecord & { k: string })[];

export interface Ticket {
  task_id?: string;
  created_at?: string;
  opened_at?: string;
  updated_at?: string;
  status?: 'open' | 'closed' | 'voided';
  void_reason?: string;
  voided_at?: string;
  title?: string;
  /** A map in the file, a list while it is being changed; old files hold the list, too. */
  steps?: StationMap | StationList;
  /** The map again, for readers that look for it here. */
  steps_map?: StationMap;
  _stepsArr?: StationList;
  /** Relative to the workspace. */
  files?: string[];
  locked_files?: string[];
  _status_checked?: boolean;
  _status_checked_at?: string;
  _scaffolded?: boolean;
  _scaffolded_at?: string;
  _growth_snapshot?: Record<string, string>;
  _growth_snapshot_at?: string;
  _last_git_commit?: { sha?: string; message?: string; at?: string };
}

/** A ticket at hand for changes. */
export type OpenTicket = Ticket & { steps: StationList };

export const ticketDir = (root: string) => join(root, '.vqr', 'tickets');

/** A conversation's id as part of a file name. */
export const safeId = (sessionId: string) => (sessionId || 'default').replace(/[^\w.-]/g, '_');

export const ticketFile = (root: string, sessionId: string) =>
  join(ticketDir(root), `.ticket-${safeId(sessionId)}.json`);

const SKIP_REASON_LENGTH = 300;

/** The known members alone, complete. */
function tidyRecord(record: Partial<StationRecord> | null | undefined): StationRecord {
  const { done, at, evidence, skipped, skip_reason, auto } = record ?? {};
  return {
    done: Boolean(done),
    at: at || '',
    evidence: evidence || '',
    ...(skipped && {
      skipped: true,
      skip_reason: String(skip_reason || evidence || '').slice(0, SKIP_REASON_LENGTH),
    }),
    ...(auto && { auto: true }),
  };
}

export function stationList(steps: Ticket['steps']): StationList {
  if (Array.isArray(steps)) return steps;
  return isRecord(steps) ? Object.entries(steps).map(([k, record]) => ({ k, ...tidyRecord(record) })) : [];
}

/** A later record of a station replaces an earlier one. */
export function stationMap(steps: Ticket['steps']): StationMap {
  if (!Array.isArray(steps)) return isRecord(steps) ? { ...steps } : {};
  return Object.fromEntries(steps.filter(record => record?.k).map(record => [record.k, tidyRecord(record)]));
}

/** Keys of the stations with a record that says done. */
export const doneKeys = ({ steps }: Ticket): string[] =>
  stationList(steps)
    .filter(record => record?.k && record.done === true)
    .map(({ k }) => k);
