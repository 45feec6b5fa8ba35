// The recording that was stopped and isn't saved yet: a person looks at its steps, changes them and moves them about.
// While a recording runs, changes go to that one. Numbers of steps begin at 1.
import type { PendingView, StepPatch, StepView } from '../../../channels/recorder';
import type { Failure } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import type { StepKind } from '../../../common/recorded-script';
import { sleep } from '../../../common/sleep';
import { _getCursorPos } from '../gui/cursor';
import { closeMenu } from './ctrl-menu';
import { _destroyOverlayWindows } from './highlight';
import { stopProbe } from './point-probe';
import type { RecordingSession, StepRecord } from './records';
import { forgetPick } from './region-picks';
import * as customMode from './rpa-custom-mode';
import * as regionPicker from './rpa-region-picker';
import { _insertElementStep, addStep, recordingOf, type Written } from './session';
import { _debugLog, _emit, ANCHOR_H, ANCHOR_W, S } from './state';

/** The keys that end a recording are still held back from other programs until they are up. */
const LAST_KEYS_MS = 500;

const failure = (error: string): Failure => ({ success: false, error });
const NONE = '无待保存录制';
const NOWHERE = '当前无录制/预览会话';
const NO_STEP = '步骤不存在';

/** Lets go of everything that lies over the desktop or waits for its keys. */
export function letGo(): void {
  for (const end of [regionPicker.cancel, closeMenu, customMode.exit, forgetPick]) attempt(end);
  S._pendingWait = S._pendingScroll = S._pendingAnchorAct = null;
  S._ctrlDown = S._shiftNaked = S._ctrlNaked = false;
}

/** Nothing more is recorded. What was, is the caller's. */
export function endSession(): void {
  S._session = null;
  attempt(_destroyOverlayWindows);
  attempt(stopProbe);
  letGo();
  S._emptyStreak = 0;
}

/** What was recorded becomes the pending recording at once: steps may be added before the last keys are up. */
export async function stop(): Promise<{ success: true; name: string; count: number } | Failure> {
  const session = S._session;
  if (!session) return failure('未在录制');
  endSession();
  const pending = keep(session);
  S._stopping = true;
  await sleep(LAST_KEYS_MS);
  S._stopping = false;
  attempt(() => session.ps.kill());
  const { name, steps } = pending;
  _emit('stopped', { name, count: steps.length });
  return { success: true, name, count: steps.length };
}

function keep({ name, steps }: RecordingSession) {
  const before = S._editingAppend ? S._pendingSession : null;
  S._editingAppend = false;
  if (!before) {
    steps.sort((a, b) => a.order - b.order);
    S._pendingSession = { name, createdAt: new Date().toISOString(), steps };
    return S._pendingSession;
  }
  const last = Math.max(0, ...before.steps.map(step => step.order || 0));
  for (const step of steps) step.order += last;
  S._pendingSession = { ...before, steps: [...before.steps, ...steps] };
  return S._pendingSession;
}

export function getPendingSession(): PendingView | Failure {
  const pending = S._pendingSession;
  if (!pending) return failure(NONE);
  const { name, createdAt = '', editing = false, originalName = null, description = '', steps } = pending;
  return {
    success: true,
    name,
    createdAt,
    editing,
    originalName,
    description,
    steps: steps.map(viewOf),
  };
}

function viewOf(step: StepRecord, position: number): StepView {
  const { type, action, dir, amount } = step.waitAct ?? {};
  return {
    index: position + 1,
    action: step.action,
    tray: Boolean(step.tray),
    windowTitle: step.windowTitle || '',
    element: step.element ?? null,
    absX: step.absX,
    absY: step.absY,
    relX: step.relX,
    relY: step.relY,
    delayBefore: step.delayBefore || 0,
    text: step.text || '',
    combo: step.combo || '',
    ms: step.ms || 0,
    anchorBase64: step.anchorBase64 || null,
    anchorW: step.anchorW || ANCHOR_W,
    anchorH: step.anchorH || ANCHOR_H,
    customAnchor: Boolean(step.customAnchor),
    dialogSort: Boolean(step.dialogSort),
    sendImage: Boolean(step.sendImage),
    scrollDir: step.scrollDir,
    scrollAmount: step.scrollAmount,
    scrollFindStep: step.scrollFindStep,
    scrollFindMax: step.scrollFindMax,
    scrollAmtMin: step.scrollAmtMin,
    scrollAmtMax: step.scrollAmtMax,
    scrollGapMin: step.scrollGapMin,
    scrollGapMax: step.scrollGapMax,
    waitRegion: step.waitRegion ?? null,
    // Without the picture of a button, which only makes the view large.
    waitAct: type ? { type, action, dir, amount } : null,
    appearAct: step.appearAct ?? null,
    notifyPrompt: step.notifyPrompt,
    notifyAttach: step.notifyAttach,
    notifyStop: step.notifyStop,
  };
}

/** The steps' position of a number that a page sent; -1 for none. */
function positionIn(steps: StepRecord[], index: unknown): number {
  const position = Number(index) - 1;
  return Number.isInteger(position) && position >= 0 && position < steps.length ? position : -1;
}

export function deletePendingStep(index: unknown): PendingView | Failure {
  const steps = S._pendingSession?.steps;
  if (!steps) return failure(NONE);
  const position = positionIn(steps, index);
  if (position < 0) return failure(NO_STEP);
  steps.splice(position, 1);
  return getPendingSession();
}

const INSERTED: readonly unknown[] = ['move', 'type', 'key_combo', 'wait'] satisfies StepKind[];

const numberIn = (value: unknown, missing = 0): number => (value == null ? missing : Number(value) || 0);
const textIn = (value: unknown): string => (value == null ? '' : String(value));

export function insertSessionStep(given: unknown): Written | Failure {
  const recording = recordingOf();
  if (!recording) return failure(NOWHERE);
  const fields = isRecord(given) ? given : {};
  const action = fields['action'] as StepKind;
  if (!INSERTED.includes(action)) return failure(`不支持的步骤类型：${action}`);
  const place = { x: numberIn(fields['absX']), y: numberIn(fields['absY']) };
  const { x: absX, y: absY } = action === 'move' && !place.x && !place.y ? _getCursorPos() : place;
  const step = {
    action,
    tray: false,
    windowTitle: textIn(fields['windowTitle']),
    absX,
    absY,
    // None is no place in the window, and the corner would be one.
    relX: fields['relX'] == null ? null : numberIn(fields['relX']),
    relY: fields['relY'] == null ? null : numberIn(fields['relY']),
    delayBefore: numberIn(fields['delayBefore']),
    text: textIn(fields['text']),
    combo: textIn(fields['combo']),
    ms: numberIn(fields['ms'], action === 'wait' ? 1000 : 0),
    anchorBase64: null,
    anchorW: ANCHOR_W,
    anchorH: ANCHOR_H,
  };
  return addStep(recording, step, { inserted: true });
}

const between = (least: number, most: number, value: number) => Math.min(most, Math.max(least, value));
const milliseconds = (value: unknown) => numberIn(value);
const times = (value: unknown) => between(1, 50, Math.round(Number(value)) || 5);
/** Half a notch is the least that a wheel is turned. */
const halves = (value: unknown) => between(0.5, 50, Math.round(2 * Number(value)) / 2 || 1);
const gap = (value: unknown) => between(0, 60_000, Math.round(Number(value)) || 0);

/** How each member of a change is read. */
const READ: { [Name in keyof StepPatch]-?: (value: unknown) => StepPatch[Name] } = {
  text: String,
  combo: String,
  ms: milliseconds,
  delayBefore: milliseconds,
  absX: milliseconds,
  absY: milliseconds,
  dialogSort: Boolean,
  sendImage: Boolean,
  scrollFindStep: times,
  scrollFindMax: times,
  scrollAmtMin: halves,
  scrollAmtMax: halves,
  scrollGapMin: gap,
  scrollGapMax: gap,
};

export function editSessionStep(index: unknown, patch: unknown): { success: true; index: number } | Failure {
  const steps = recordingOf()?.steps;
  if (!steps) return failure(NOWHERE);
  const position = positionIn(steps, index);
  const step = steps[position];
  if (!step) return failure(NO_STEP);
  const changes = Object.entries(isRecord(patch) ? patch : {}).filter(
    ([name, value]) => Object.hasOwn(READ, name) && value != null,
  );
  const before = step.text.length;
  for (const [name, value] of changes) {
    Object.assign(step, { [name]: READ[name as keyof StepPatch](value) });
    // The new place counts, not the one in the window.
    if (name === 'absX') step.relX = null;
    if (name === 'absY') step.relY = null;
    // A text may be a password.
    if (name === 'text')
      _debugLog(`editSessionStep index=${index} oldText=${before}字 newText=${step.text.length}字`);
  }
  order(step, 'scrollAmtMin', 'scrollAmtMax');
  order(step, 'scrollGapMin', 'scrollGapMax');
  tellOfChange(position + 1, step);
  return { success: true, index: position + 1 };
}

type Limit = 'scrollAmtMin' | 'scrollAmtMax' | 'scrollGapMin' | 'scrollGapMax';

function order(step: StepRecord, least: Limit, most: Limit): void {
  const [low, high] = [step[least], step[most]];
  if (low === undefined || high === undefined || high >= low) return;
  step[least] = high;
  step[most] = low;
}

function tellOfChange(index: number, step: StepRecord): void {
  const names = Object.keys(READ) as (keyof StepPatch)[];
  const changed: StepPatch = Object.fromEntries(names.map(name => [name, step[name]]));
  const switches = { dialogSort: Boolean(step.dialogSort), sendImage: Boolean(step.sendImage) };
  _emit('step-updated', { index, step: { action: step.action, ...changed, ...switches } });
}

/** Up for a direction below 0, else down. */
export function moveSessionStep(index: unknown, direction: unknown): PendingView | Failure {
  const steps = recordingOf()?.steps;
  if (!steps) return failure(NOWHERE);
  const from = positionIn(steps, index);
  const to = from + (Number(direction) < 0 ? -1 : 1);
  const [step, neighbour] = [steps[from], steps[to]];
  if (!step) return failure(NO_STEP);
  if (!neighbour) return failure('已在最顶/最底，无法继续移动');
  steps[from] = neighbour;
  steps[to] = step;
  for (const [position, each] of steps.entries()) each.order = position;
  return getPendingSession();
}

/** The panel's own buttons. */
export function insertAdhocStep(options: unknown): Written | Failure {
  const { action, ms, combo } = isRecord(options) ? options : {};
  if (action === 'wait') return _insertElementStep({ action, ms: numberIn(ms, 1000) });
  if (action !== 'key_combo') return failure(`不支持的动作: ${action}`);
  const keys = textIn(combo).trim().toLowerCase();
  return keys ? _insertElementStep({ action, combo: keys }) : failure('组合键为空');
}

export function cancelPending(): { success: true } {
  S._pendingSession = null;
  return { success: true };
}
