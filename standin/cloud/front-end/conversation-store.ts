// The user's conversations, in the program's own store: every window shows the same, also after a restart.
import type { DataReply } from '../../../app/channels/replies';
import type { ApprovalCard, UserAnswer } from '../../../app/channels/tool-hub';
import type { StepResult } from '../../../app/common/tool-types';
import { desktop, programStart } from './desktop';

export interface AskedQuestion {
  label: string;
  approval: ApprovalCard;
  /** Missing while it is open, and when it was taken back. */
  answer?: UserAnswer;
}

/** A tool step from its start. */
export interface BegunRun {
  id: string;
  type: string;
  params: Record<string, unknown>;
  startedAt: number;
  /** Which start of the program it belongs to: it didn't outlive that one. */
  programStart: string;
  /** What the user was asked meanwhile. */
  questions?: AskedQuestion[];
}

/** One that has come to its end. */
export interface FinishedRun extends BegunRun {
  /** What it printed while it ran. */
  output: string;
  /** Nobody knows it of a run that ended with the program. */
  ms: number | null;
  result: StepResult;
}

export type KeptRun = BegunRun | FinishedRun;

export const isFinished = (run: KeptRun): run is FinishedRun => 'result' in run;

export const isStale = (run: BegunRun) => run.programStart !== programStart;

export interface KeptConversation {
  id: string;
  type: 'teacher' | 'task';
  name: string;
}

/** Nothing when the store refused. */
async function dataOf<Data>(reply: Promise<DataReply<Data>>): Promise<Data | undefined> {
  const answer = await reply;
  return answer.ok ? answer.data : undefined;
}

/** The oldest first. */
export async function keptConversations(): Promise<KeptConversation[]> {
  const entries = (await dataOf(desktop.sessionList())) ?? [];
  return entries
    .sort((one, other) => one.created_at.localeCompare(other.created_at))
    .map(({ id, meta }) => ({ type: 'task', name: id, ...meta, id }));
}

/** As they stand now; nothing for a conversation that was closed. */
export async function keptRuns(conversation: string): Promise<KeptRun[] | undefined> {
  const kept = await dataOf(desktop.sessionLoad(conversation));
  const runs = kept?.events as KeptRun[] | undefined;
  return runs && [...new Map(runs.map(run => [run.id, run])).values()];
}

export const keepConversation = ({ id, type, name }: KeptConversation) =>
  desktop.sessionCreate(id, { type, name });

/** At its start, with each question and answer, and once more at its end. */
export const keepRun = (conversation: string, run: KeptRun) => desktop.sessionAppend(conversation, [run]);

/** Ends what still runs in it, in whichever window that began. */
export async function forgetConversation(id: string): Promise<void> {
  const runs = (await keptRuns(id)) ?? [];
  await Promise.all(
    runs.filter(run => !isFinished(run) && !isStale(run)).map(run => desktop.cancelExecuteTool(run.id)),
  );
  await desktop.sessionDelete(id);
}
