// What the cockpit shows of a project, and of the brain that the user has for all of them.
import type { LockEntry } from '../../ai/tools/brain-lock';
import type { Station, Ticket } from '../common/pipeline-ticket';

export interface ChangedFile {
  flag: string;
  file: string;
}

/** Nothing where there is no telling yet. */
export interface PipelineSignals {
  day: string;
  voucher: boolean;
  changelog: boolean;
  commit: boolean;
  last_commit_msg: string | null;
  skills: boolean;
  quality: boolean | null;
  gate?: boolean;
  selfcheck: boolean;
  docs: boolean;
  memory: boolean;
  deploy?: boolean;
}

export interface GateVerdict {
  pass: boolean;
  score: unknown;
  total: unknown;
  reasons: unknown[];
  time: unknown;
}

export interface Warning {
  /** Code changes, and the day has no plan. */
  skipWarn: boolean;
  skipFiles: string[];
}

export interface MemoryRecord {
  /** As people call it. */
  layer: string;
  file: string;
  text: string;
  source: string;
  /** Both name the entry when the page wants it changed. Old memory files can't be changed that way. */
  idx?: number;
  key?: string;
}

/** A line of the project's log as its writer made it. */
export type TelemetryEvent = Partial<Record<'ts' | 'tool' | 'event' | 'detail', string>>;

export interface Growth {
  ok: boolean;
  date: string;
  total: number;
  /** By where the experience went. */
  byTo: Record<string, number>;
  items: { exp: string; to: string }[];
}

export interface StalePlugs {
  stale: true;
  files: { file: string; found: string | null; current: string; reason: string }[];
  current: string;
}

export interface Lane {
  task_id?: string;
  session: { tool?: string; name?: string };
  task: string;
  opened_at?: string;
  done: number;
  total: number;
  /** The station that is worked on. */
  current: string | null;
  current_name: string;
  steps: Ticket['steps'];
}

export interface TicketLane extends Lane {
  title: string;
  closed_at: string | null;
  finished: boolean;
  blocked: { key: string; name: string; reason: string } | null;
}

export type MergedLane =
  | (TicketLane & { locked: boolean; files: string[] })
  | (Lane & { locked: true; files: string[]; noTicket: true });

/** The conversations that work on the project. */
export interface Sessions {
  available: boolean;
  steps: Pick<Station, 'k' | 'i' | 'n' | 'by' | 'phase'>[];
  tickets: TicketLane[];
  finishedTickets?: TicketLane[];
  locks: LockEntry[];
  /** Those who hold files first, then the others. */
  sessions?: MergedLane[];
  reason?: string;
  error?: string;
}

export interface StaleRuntime {
  stale: boolean;
  newerFiles: string[];
  startedAt: number;
  hint: string | null;
}

/** A file of the brain as the cockpit lists it. */
export interface BrainFileItem {
  key: string;
  title: string;
  desc: string;
  path: string;
  /** Somebody has written something into it. */
  filled: boolean;
  items: number;
  preview: string;
  /** Of assertions, every list line; `items` are those that the commit gate can check. */
  total?: number;
  readonly?: boolean;
}

export interface UserFilesView {
  available: boolean;
  dir?: string;
  files: BrainFileItem[];
}

export interface AssertionCount {
  total: number;
  /** Those that the commit gate can really check. */
  judgeable: number;
  files: number;
  sources: { label: string; total: number; judgeable: number }[];
}

export interface GateStats {
  available: boolean;
  lite: { file: string; checks: number; kb: number } | null;
  /** Only the product's own repository has this one. */
  mother: {
    file: string;
    kb: number;
    targeted: number;
    forbidden: number;
    total: number;
    files: number;
  } | null;
  asserts: AssertionCount;
  summary: string;
}

export interface ProjectFileItem extends BrainFileItem {
  exists: boolean;
  /** Stands for the commit gate, of which only figures are shown. */
  gate?: true;
  summary?: string;
  detail?: GateStats;
}

export interface ProjectFilesView {
  available: boolean;
  root: string;
  files: ProjectFileItem[];
}

/** Whether the rules of the cloud service can be reached. */
export interface CloudStatus {
  state: 'connected' | 'offline' | 'needLogin';
  hasToken: boolean;
  configured: boolean;
  loggedIn: boolean;
  base?: string | null;
  fetched?: { ok: boolean; version: string | null; bytes: number } | null;
  lastError: string | null;
}

export interface Cockpit extends Warning {
  ok: true;
  rootPath: string;
  day: string;
  /** Coding agents, and whether each finds the brain in the project. */
  plugs: { name: string; installed: boolean }[];
  git: {
    is_repo: boolean;
    branch: string | null;
    changes: { all: ChangedFile[]; total: number; shown: ChangedFile[] } | null;
  };
  pipeline: PipelineSignals;
  gate?: GateVerdict;
  /** The same entries as `memoriesV2`, short enough for a list. */
  memory: string[];
  memoriesV2: MemoryRecord[];
  /** Changes that no lock covered. */
  unauthorized: { total: number; files: number; latest: Record<string, unknown> | null; available: boolean };
  gitHint: string | null;
  /** Newest first. */
  telemetry: TelemetryEvent[];
  blocked: TelemetryEvent[];
  growth: Growth;
  plugStale: StalePlugs | null;
  sessions: Sessions;
  /** Empty: other programs no longer announce themselves. */
  connections: [];
  legacyHint: string | null;
  runtimeStale: StaleRuntime;
  userGlobal: UserFilesView;
  projectFiles: ProjectFilesView;
  cloudStatus: CloudStatus;
}
