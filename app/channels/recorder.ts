// The workspace recorder: what the cloud's page and the recorder's own windows ask it, and what it tells them. Numbers
// of steps begin at 1.
import type {
  AppearAct,
  Area,
  ClickKind,
  NotifyAttach,
  Region,
  StepKind,
  StepNumbers,
  UiaElement,
} from '../common/recorded-script';
import type { Answer, Failure, FolderReply, SuccessReply } from './replies';

/** What a person reads of a wait action. */
export interface WaitActView {
  type: 'scroll' | 'click' | 'anchor' | 'none';
  action?: ClickKind;
  dir?: 'up' | 'down';
  amount?: number;
}

interface WaitSettings {
  waitAct?: WaitActView | null;
  appearAct?: AppearAct | null;
  notifyPrompt?: string;
  notifyAttach?: NotifyAttach;
  notifyStop?: boolean;
}

/** What a person can set on a step. */
export interface StepPatch extends Omit<StepNumbers, `region${string}`> {
  text?: string;
  combo?: string;
  ms?: number;
  delayBefore?: number;
  absX?: number;
  absY?: number;
  dialogSort?: boolean;
  sendImage?: boolean;
}

export interface StepView extends StepPatch, WaitSettings {
  index: number;
  action: StepKind;
  tray?: boolean;
  windowTitle?: string;
  element?: Pick<UiaElement, 'name' | 'controlType'> | null;
  relX?: number | null;
  relY?: number | null;
  anchorBase64?: string | null;
  anchorW?: number;
  anchorH?: number;
  customAnchor?: boolean;
  scrollDir?: 'up' | 'down';
  scrollAmount?: number;
  waitRegion?: Region | null;
}

/** A recording that is neither running nor saved. */
export interface PendingView {
  success: true;
  name: string;
  createdAt: string;
  editing: boolean;
  originalName: string | null;
  description: string;
  steps: StepView[];
}

/** A step as it is announced when it has been recorded. */
export interface NewStep extends WaitSettings, Omit<StepPatch, 'absX' | 'absY' | 'dialogSort' | 'sendImage'> {
  index: number;
  action: StepKind;
  tray: boolean;
  total: number;
  x: number;
  y: number;
  windowTitle: string;
  element?: UiaElement | null;
  inserted?: boolean;
  customAnchor?: boolean;
  scrollDir?: 'up' | 'down';
  scrollAmount?: number;
}

export interface RecordingEvents {
  started: { name: string; version: string; baseIndex: number };
  step: NewStep;
  'step-anchor': { index: number; anchorBase64: string | null; windowTitle: string };
  'step-updated': { index: number; step: StepPatch & { action: StepKind } };
  stopped: { name: string; count: number };
  loaded: { name: string; count: number };
  /** Of the markup only bold runs and line breaks count. Empty text takes the tip away. */
  'custom-tip': { html: string };
}
export type RecordingEvent = {
  [E in keyof RecordingEvents]: { event: E; data: RecordingEvents[E] };
}[keyof RecordingEvents];

export interface ReplayText {
  label?: string;
  text?: string | null;
  dialog?: string;
  imageBase64?: string;
  imageMime?: string;
}
export type TestRunReply = {
  success: boolean;
  ok?: number;
  total?: number;
  texts?: ReplayText[];
  error?: string;
};

/** Keys for the menu, which the application below doesn't get meanwhile. */
export type MenuKey = 'ArrowLeft' | 'ArrowUp' | 'ArrowRight' | 'ArrowDown' | 'Enter' | 'Escape' | 'Ctrl';

/** The primary display as a PNG, and where it lies in physical pixels. */
export interface FrozenScreen {
  base64: string;
  capX: number;
  capY: number;
  capW: number;
  capH: number;
}

export interface ListedScript {
  /** How everybody names the script: its folder, if any, and its file. */
  name: string;
  label: string;
  steps: number;
  createdAt: string;
  folder: string;
  description: string;
}

export interface RequestChannels {
  // Workspace recorder
  'rpa-open-panel': () => Answer<{ alreadyRecording?: true; alreadyOpen?: true }>;
  'rpa-close-panel': () => SuccessReply;
  'rpa-start-recording': (name?: unknown) => Answer<{ name: string }>;
  'rpa-stop-recording': () => Answer<{ name: string; count: number }>;
  'rpa-get-session': () => PendingView | Failure;
  'rpa-delete-session-step': (index?: unknown) => PendingView | Failure;
  'rpa-insert-session-step': (step?: unknown) => Answer<{ index: number }>;
  'rpa-edit-session-step': (index?: unknown, patch?: unknown) => Answer<{ index: number }>;
  'rpa-move-session-step': (index?: unknown, dir?: unknown) => PendingView | Failure;
  'rpa-save-session': (
    name?: unknown,
    folder?: unknown,
    description?: unknown,
  ) => Answer<{ scriptName: string; count: number; path: string }>;
  'rpa-list-folders': () => Answer<{ folders: string[] }>;
  'rpa-test-run-session': () => TestRunReply;
  'rpa-cancel-session': () => { success: true };
  'rpa-edit-session': (file?: unknown) => Answer<{ name: string; count: number }>;
  'rpa-input-submit': (text?: unknown) => SuccessReply;
  'rpa-input-cancel': () => SuccessReply;
  'rpa-list-scripts': () => Answer<{ scripts: ListedScript[] }>;
  'rpa-rename': (oldName?: unknown, newName?: unknown) => Answer<{ newName: string; renamedAnchors: number }>;
  'rpa-delete': (name?: unknown) => Answer<{ deletedAnchors: number }>;
  'rpa-get-scripts-dir': () => FolderReply;
  'rpa-set-scripts-dir': (dir?: unknown) => FolderReply;
  'rpa-pick-scripts-dir': () => FolderReply;

  // The recorder's own windows
  'rpa-get-code-version': () => string | null;
  'rpa-adhoc-step': (step?: unknown) => Answer<{ index: number }>;
  'rpa-adhoc-region': () => SuccessReply;
  'rpa-ctrl-menu-pick': (action?: unknown) => SuccessReply;
  'rpa-ctrl-menu-action': (action?: unknown) => SuccessReply;
  'rpa-ctrl-menu-anchoract': (action?: unknown) => SuccessReply;
  'rpa-ctrl-menu-waitact': (action?: unknown) => SuccessReply;
  'rpa-ctrl-menu-waitappear': (action?: unknown) => SuccessReply;
  'rpa-ctrl-menu-scrollcfg': (settings?: unknown) => SuccessReply;
  'rpa-ctrl-menu-notifycfg': (settings?: unknown) => SuccessReply;
  'rpa-ctrl-menu-back': () => SuccessReply;
  'rpa-keycap-open': () => SuccessReply;
  'rpa-keycap-submit': (combo?: unknown) => SuccessReply;
  'rpa-keycap-cancel': () => SuccessReply;
  /** In pixels of the picker's window. */
  'rpa-region-picked': (frame?: Area) => SuccessReply;
  'rpa-region-cancel': () => SuccessReply;
}

export interface PushChannels {
  // Workspace recorder
  'rpa-recording-event': (event: RecordingEvent) => void;

  // The recorder's own windows
  'rpa-ctrl-menu-key': (key: MenuKey) => void;
  'rpa-hl': (label: { name?: string; controlType?: string; locked?: boolean }) => void;
  'rpa-region-ctrl': (down: boolean) => void;
  'rpa-region-freeze': (screen: FrozenScreen) => void;
}
