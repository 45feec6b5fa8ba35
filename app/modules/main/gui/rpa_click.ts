// Clicks, drags and scrolls like a hand. Places are physical pixels of the virtual desktop, used as they are.
import { stepsOf } from '../../../common/heartbeat';
import { pause, sleep } from '../../../common/sleep';
import type { ToolContext } from '../../../common/tool-types';
import { failureOf, runChild } from '../processes/run-child';
import { logStep } from './debug-log';
import { noteScroll } from './element-cache';
import { inputLibrary } from './input-library';
import { findReplayExe, scriptArguments, useNative } from './native-host';
import { askReplayOnce } from './replay-once';
import * as replayHost from './rpa_replay_host';

type Coordinate = number | null | undefined;

/** One use of the mouse, for each of the three roads that may lead to it. */
interface Action {
  /** How the log tells of it. */
  what: string;
  resident(): Promise<boolean>;
  command: string;
  scriptArgs: (string | number)[];
}

/** What the log says on the way. */
interface Texts {
  resident: string;
  residentResult: string;
  helperDone: string;
  helperFailed(what: string): string;
  script: string;
  scriptDone: string;
  scriptFailed(what: string, error: string, stderr: string): string;
}

const CLICK: Texts = {
  resident: '走常驻助手点击',
  residentResult: '常驻助手点击结果',
  helperDone: '执行成功(exe)',
  helperFailed: what => `exe 点击失败，回退 ps1: ${what}`,
  script: '准备执行(回退进程)',
  scriptDone: '执行成功',
  scriptFailed: (what, error, stderr) => `执行失败: ${what} error=${error} stderr=${stderr}`,
};

const DRAG: Texts = {
  resident: '走常驻助手拖拽',
  residentResult: '常驻助手拖拽结果',
  helperDone: '拖拽执行成功(exe)',
  helperFailed: () => 'exe 拖拽失败，回退 ps1',
  script: '准备执行拖拽(回退进程)',
  scriptDone: '拖拽执行成功',
  scriptFailed: (what, error) => `拖拽执行失败: ${what} error=${error}`,
};

/** Any other action is a left click. */
const BUTTONS: Record<string, string> = { doubleclick: 'double', rightclick: 'right', move: 'move' };
const SCRIPT_MS = 8000;

const log = (text: string) => logStep(` [CLICK] ${text}`);
const isPlace = (coordinates: Coordinate[]): coordinates is number[] => coordinates.every(Number.isFinite);

/**
 * True when it was clicked. False when the place is none or the resident helper didn't confirm it; the failure of the
 * last road, the script, is thrown.
 */
export async function physicalClick(lx: Coordinate, ly: Coordinate, action?: string): Promise<boolean> {
  const place = [lx, ly];
  if (!isPlace(place)) {
    log(`拒绝点击：坐标非法 lx=${lx} ly=${ly} action=${action}（上游窗口/坐标缺失，已跳过防乱点）`);
    return false;
  }
  const [px, py] = place.map(Math.round) as [number, number];
  const button = BUTTONS[action ?? ''] ?? 'left';
  return carryOut(CLICK, {
    what: `px=${px} py=${py} btn=${button}`,
    resident: () => replayHost.click(px, py, button),
    command: `CLICK|${px}|${py}|${button}`,
    scriptArgs: [px, py, button],
  });
}

/** Any button but the right one is the left. Answers like a click. */
export async function physicalDrag(
  x1: Coordinate,
  y1: Coordinate,
  x2: Coordinate,
  y2: Coordinate,
  button?: string,
): Promise<boolean> {
  const places = [x1, y1, x2, y2];
  const way = `x1=${x1} y1=${y1} x2=${x2} y2=${y2}`;
  if (!isPlace(places)) {
    log(`拒绝拖拽：坐标非法 ${way}（已跳过防乱拖）`);
    return false;
  }
  const [left, top, right, bottom] = places.map(Math.round) as [number, number, number, number];
  const held = button === 'right' ? 'right' : 'left';
  const mode = held === 'right' ? 'dragright' : 'drag';
  return carryOut(DRAG, {
    what: `${way} btn=${mode}`,
    resident: () => replayHost.drag(left, top, right, bottom, held),
    command: `DRAG|${left}|${top}|${right}|${bottom}|${held}`,
    scriptArgs: [left, top, mode, right, bottom],
  });
}

async function carryOut(texts: Texts, { what, resident, command, scriptArgs }: Action): Promise<boolean> {
  if (replayHost.isRunning()) {
    log(`${texts.resident}: ${what}`);
    const isDone = await resident();
    log(`${texts.residentResult}: ${isDone}`);
    return isDone;
  }
  if (findReplayExe() && useNative()) {
    const reply = await askReplayOnce(command);
    if (reply !== null) log(`${texts.helperDone}: ${what} resp=${reply}`);
    if (reply === 'OK') return true;
    log(texts.helperFailed(what));
  }
  await runClickScript(texts, what, scriptArgs.map(String));
  return true;
}

async function runClickScript(texts: Texts, what: string, values: string[]): Promise<void> {
  const args = [...scriptArguments('rpa_click.ps1'), ...values];
  const commandLine = args.map(arg => (arg.endsWith('.ps1') ? `"${arg}"` : arg)).join(' ');
  log(`${texts.script}: powershell ${commandLine}`);
  const run = await runChild('powershell', args, { timeoutMs: SCRIPT_MS });
  const [stdout, stderr] = [run.stdout.trim(), run.stderr.trim()];
  const error = failureOf(run);
  if (!error) {
    log(`${texts.scriptDone}: ${what} stdout=${stdout}`);
    return;
  }
  log(texts.scriptFailed(what, error, stderr));
  throw new Error(`鼠标操作失败: ${error}${stderr && ` ${stderr}`}`);
}

export interface ScrollOptions {
  /** Few large turns for a search, instead of many small ones like a hand's. */
  fast?: boolean;
  /** How many passes, each of `amtMin` to `amtMax` notches, with `gapMin` to `gapMax` ms between them. */
  times?: number;
  amtMin?: number;
  amtMax?: number;
  gapMin?: number;
  gapMax?: number;
  ctx?: Partial<ToolContext>;
}

/** What Windows counts for one notch of a wheel. */
const NOTCH = 120;
/** Programs read a larger single turn wrongly. */
const MOST_NOTCHES = 10;

const between = (low: number, high: number) => low + Math.floor(Math.random() * (high - low + 1));

function turnWheel(amount: number): void {
  noteScroll();
  inputLibrary().scrollMouse(0, amount);
}

/** Turns the wheel over the window under the pointer, by notches: up for a positive total, else down. */
export async function humanizedScroll(total: number, options: ScrollOptions = {}): Promise<void> {
  const direction = total >= 0 ? 1 : -1;
  const isCancelled = watch(options.ctx);
  if (Number.isFinite(options.times)) return scrollInPasses(direction, options, isCancelled);
  const notches = Math.max(1, Math.abs(Math.round(total)));
  if (options.fast) return turn(direction, notches, MOST_NOTCHES);
  for (let left = notches; left > 0; left--) {
    if (isCancelled()) return;
    turnWheel(direction * NOTCH);
    if (left > 1) await sleep(between(40, 120));
  }
}

/** Answers at every turn whether there was a cancel, and tells of life now and then. */
function watch(ctx: ScrollOptions['ctx']): () => boolean {
  const showLife = stepsOf('workspace_scroll', { progress: event => ctx?.progress?.(event) });
  return () => {
    showLife(() => '正在滚动');
    return ctx?.isCancelled?.() ?? false;
  };
}

async function scrollInPasses(
  direction: number,
  { times = 1, amtMin, amtMax, gapMin, gapMax, fast }: ScrollOptions,
  isCancelled: () => boolean,
): Promise<void> {
  const passes = Math.max(1, Math.round(times));
  // In halves of a notch.
  const low = Math.max(1, Math.round(2 * (amtMin || 1)));
  const high = Math.max(low, Math.round(amtMax ? 2 * amtMax : low));
  const shortest = Math.max(0, Math.round(gapMin ?? 40));
  const longest = Math.max(shortest, Math.round(gapMax ?? 120));
  for (let pass = 1; pass <= passes && !isCancelled(); pass++) {
    await turn(
      direction,
      between(low, high) / 2,
      fast ? MOST_NOTCHES : Number.POSITIVE_INFINITY,
      isCancelled,
    );
    if (pass < passes) await pause(between(shortest, longest), isCancelled);
  }
}

/** A half notch goes alone: programs scale an uneven turn as they like. */
async function turn(
  direction: number,
  notches: number,
  most: number,
  isCancelled = () => false,
): Promise<void> {
  for (let left = notches; left > 0 && !isCancelled(); ) {
    const part = left >= 1 ? Math.min(Math.floor(left), most) : left;
    turnWheel(direction * NOTCH * part);
    left -= part;
    if (left > 0) await sleep(between(5, 15));
  }
}
