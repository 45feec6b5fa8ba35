// The user's conversations, in memory: every window of the program shows the same, also after its page was left.
import type { StepResult } from '../../app/common/tool-types';
import type { Answer, ReceivedRequest } from './server';

/** A run that has come to its end. */
export interface FinishedRun {
  id: string;
  type: string;
  params: Record<string, unknown>;
  /** What it printed while it ran. */
  output: string;
  ms: number;
  result: StepResult;
}

export interface Conversation {
  id: string;
  type: 'teacher' | 'task';
  name: string;
  runs: FinishedRun[];
}

const conversations = new Map<string, Conversation>();

/** `/api/conversations`, `/api/conversations/<id>` and `/api/conversations/<id>/runs`; undefined for every other call. */
export function answerConversationCall({ method, path, body }: ReceivedRequest): Answer | undefined {
  if (path === '/api/conversations') return [200, [...conversations.values()]];
  const [, id] = /^\/api\/conversations\/([^/]+)/.exec(path) ?? [];
  if (!id) return undefined;
  if (method === 'PUT') conversations.set(id, { ...(body as Conversation), id, runs: [] });
  if (method === 'POST') conversations.get(id)?.runs.push(body as FinishedRun);
  const conversation = conversations.get(id);
  if (method === 'DELETE') conversations.delete(id);
  return conversation ? [200, conversation] : [404, { error: '没有这个对话' }];
}
