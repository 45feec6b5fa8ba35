// What the git console is told of a project's repository.
import type { Refusal } from './replies';

export interface StatusEntry {
  /** From the top of the repository; a renamed file has its new one. */
  path: string;
  /** The states in index and work tree, a character each. */
  code: string;
  staged: boolean;
  untracked: boolean;
}

export interface Status {
  ok: boolean;
  isRepo: boolean;
  files: StatusEntry[];
  total: number;
  stagedCount: number;
  error?: string;
}

export interface Commit {
  hash: string;
  hashFull: string;
  date: string;
  author: string;
  subject: string;
  by: 'ai' | 'user' | 'init';
}

export interface Log {
  ok: boolean;
  isRepo: boolean;
  commits: Commit[];
  total?: number;
  error?: string;
}

export interface Diff {
  ok: boolean;
  diff: string;
  truncated: boolean;
  lines: number;
  note?: string;
}

export interface Overview {
  ok: boolean;
  isRepo: boolean;
  branch: string;
  status: Status | null;
  log: Log | null;
  error?: string;
}

/** Asks the user; the same request with `confirm` acts. */
export type Unconfirmed = Refusal & { needConfirm: true; willRevert?: number };

export interface Committed {
  ok: true;
  hash: string;
  /** Empty where the commit is on none, as during a rebase. */
  branch: string;
  committed: number;
  message: string;
  /** It concluded a merge that somebody had begun. */
  endsMerge?: true;
}

export interface Discarded {
  ok: true;
  action: 'deleted' | 'restored';
  detail: string;
}

export interface AllDiscarded {
  ok: true;
  discarded: number;
  detail: string;
}

export interface RolledBack {
  ok: true;
  reverted: number;
  hash: string;
  detail: string;
}

export type ChangeReply = Committed | Discarded | AllDiscarded | RolledBack | Unconfirmed | Refusal;
