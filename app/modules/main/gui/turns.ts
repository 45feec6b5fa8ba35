// Mouse and keyboard are one for the whole desktop, and so is the window in front: who uses them waits until those
// before are done, and nobody does while a person records.
import { heartbeat, stepsOf } from '../../../common/heartbeat';
import { sleep } from '../../../common/sleep';
import type { ToolContext } from '../../../common/tool-types';

type Context = Partial<ToolContext>;
export type EndTurn = () => void;

const LOOK_MS = 100;
const WAITING = '鼠标和键盘正在做另一件事，排队等待';

export const WHILE_RECORDING =
  '用户正在录制操作：录制结束之前，重放和使用鼠标、键盘的工具都不动手，请等录制结束后再继续。';

const queue: symbol[] = [];
let recorder = { isRecording: () => false };

/** The recorder says whether a person records. */
export function obey(answers: typeof recorder): void {
  recorder = answers;
}

export const isPersonRecording = () => recorder.isRecording();
export const isDesktopTaken = () => queue.length > 0;

/**
 * Completes with what ends the turn, which may be called twice. Who has patience only for some time gets nothing after
 * it, but also waits for the end of a recording, where others fail.
 */
export async function takeDesktop(tool: string, ctx?: Context, patienceMs?: number): Promise<EndTurn | null> {
  const turn = Symbol(tool);
  const end = () => {
    if (queue.includes(turn)) queue.splice(queue.indexOf(turn), 1);
  };
  const isOurs = () => {
    if (isPersonRecording() && patienceMs === undefined) throw new Error(WHILE_RECORDING);
    return queue[0] === turn && !isPersonRecording();
  };
  queue.push(turn);
  try {
    if (isOurs()) return end;
    const deadline = performance.now() + (patienceMs ?? Number.POSITIVE_INFINITY);
    const goOn = stepsOf(tool, ctx);
    if (patienceMs !== 0) ctx?.progress?.(heartbeat(tool, WAITING));
    while (performance.now() < deadline) {
      goOn(() => WAITING);
      await sleep(LOOK_MS);
      if (isOurs()) return end;
    }
  } catch (error) {
    end();
    throw error;
  }
  end();
  return null;
}

/** Work that a recording ends as a cancel does. */
export async function withDesktop<Result>(
  tool: string,
  ctx: Context | undefined,
  work: (ctx: Context) => Result | Promise<Result>,
): Promise<Result> {
  const endTurn = await takeDesktop(tool, ctx);
  const isCancelled = () => isPersonRecording() || (ctx?.isCancelled?.() ?? false);
  try {
    return await work({ ...ctx, isCancelled });
  } catch (error) {
    throw isPersonRecording() ? new Error(WHILE_RECORDING) : error;
  } finally {
    endTurn?.();
  }
}
