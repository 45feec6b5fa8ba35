// What a replay works on and what it answers. Places are in physical pixels of the virtual desktop.
import type { ImageAnchor, NotifyAttach, RecordedScript, ScriptStep } from '../../../common/recorded-script';
import type { EndTurn } from '../gui/turns';

export type Anchor = Partial<ImageAnchor>;

/** People write scripts and replace members of steps, so any of them may be missing. */
export type Step = { [Name in Exclude<keyof ScriptStep, 'anchor'>]?: ScriptStep[Name] | null } & {
  anchor?: Anchor | null;
};

const STEP_MEMBERS: Record<keyof Step, true> = {
  action: true,
  windowTitle: true,
  windowHwnd: true,
  element: true,
  absX: true,
  absY: true,
  relX: true,
  relY: true,
  windowRect: true,
  delayBefore: true,
  text: true,
  awaited: true,
  combo: true,
  ms: true,
  anchor: true,
  tray: true,
  customAnchor: true,
  dialogSort: true,
  sendImage: true,
  scrollDir: true,
  scrollAmount: true,
  scrollFindStep: true,
  scrollFindMax: true,
  scrollAmtMin: true,
  scrollAmtMax: true,
  scrollGapMin: true,
  scrollGapMax: true,
  regionOffX: true,
  regionOffY: true,
  regionW: true,
  regionH: true,
  waitRegion: true,
  waitAct: true,
  appearAct: true,
  notifyPrompt: true,
  notifyAttach: true,
  notifyStop: true,
  id: true,
  label: true,
  method: true,
};

export const isStepMember = (name: string) => Object.hasOwn(STEP_MEMBERS, name);

export interface ReplayScript extends Partial<Omit<RecordedScript, 'steps'>> {
  steps: readonly Step[];
  /** The name under which the caller asked for it. */
  __fileName?: string;
  /** A watch for an element looks at the screen for a while, instead of leaving that to the page. */
  __watchPoll?: boolean;
}

/** Members of steps to be replaced, by `step1`, `step2` ... */
export type Overrides = Record<string, unknown>;

export interface Picture {
  imageBase64: string;
  imageMime: 'image/jpeg';
}

export interface StepResult {
  /** From 1. */
  step: number;
  label?: string;
  status: 'ok' | 'failed' | 'skipped';
  /** The road that the step took. */
  method?: string;
  reason?: string;
  error?: string | null;
  absX?: number | null;
  absY?: number | null;
  findMethod?: FindMethod;
  /** How often the window was scrolled in search of the target. */
  scrolled?: number;
  text?: string | null;
  /** The pressed keys. */
  keys?: string;
  notifyPrompt?: string;
  notifyAttach?: NotifyAttach;
  notifyStop?: boolean;
  imageBase64?: string | null;
  imageMime?: string | null;
}

/** How the window of a click was asked for, if there was one. */
export type FindMethod = 'hwnd' | 'title' | 'none';

/** What a step has read, for the model and for people. */
export interface TextEntry extends Partial<Picture> {
  step: number;
  label?: string;
  text: string;
  /** The text as the lines of a chat. */
  dialog?: string;
  looksLikeDialog?: boolean;
}

/** A watch that the page is to keep. */
export interface WatchArm {
  scriptName: string;
  prompt: string;
  attach: NotifyAttach;
  stopOnNotify: boolean;
}

interface Progress {
  success: boolean;
  script?: string;
  total: number;
  ok: number;
  failed: number;
  steps: StepResult[];
  texts: TextEntry[];
}

export interface FinishedReplay extends Progress {
  cancelled?: undefined;
  effect_verified: boolean;
  effect_method: 'step-aggregate';
  hint: string;
  watchArm?: WatchArm;
}

export interface CancelledReplay extends Progress {
  cancelled: true;
  error: string;
}

export type ReplayResult = FinishedReplay | CancelledReplay;

/** What a step of one kind came to. */
export interface Outcome {
  result: Omit<StepResult, 'step' | 'label'>;
  text?: Omit<TextEntry, 'step' | 'label'>;
  watchArm?: WatchArm;
  /** No further step runs. */
  isLast?: boolean;
  /** Of a step that broke off: whether that was before it did anything, because of its window. */
  isOutOfReach?: boolean;
}

/** What a running step knows beside itself. */
export interface Run {
  /** From 1. */
  step: number;
  script: ReplayScript;
  /** Processes whose controls are none of the user's programs. */
  excludePids: readonly number[];
  /** The latest step whose target wasn't there, until another one has reached its own. */
  missed: Step | undefined;
  /** From then on others may use mouse and keyboard. */
  endTurn: EndTurn;
  /** Tells the page that the replay isn't stuck, before something that may take long. */
  showLife(): void;
  /** Whoever asks shows life, too. */
  isCancelled(): boolean;
  /** Ends early after a cancel. */
  pause(ms: number): Promise<void>;
}

export type StepKindHandler = (step: Step, run: Run) => Outcome | Promise<Outcome>;
