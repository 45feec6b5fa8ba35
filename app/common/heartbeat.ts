// Signs of life of long tool work: the tool hub gives up a step that is silent for three minutes.
import type { ProgressEvent, ToolContext } from './tool-types';

export const HEARTBEAT_MS = 10_000;

export const heartbeat = (tool: string, note: string): ProgressEvent => ({
  tool,
  phase: 'heartbeat',
  note,
  progressNote: note,
});

export function endIfCancelled(ctx?: Partial<ToolContext>): void {
  if (ctx?.isCancelled?.()) throw new Error('已取消');
}

/** To be called at every step of the work: now and then tells the page how far it is, and ends it after a cancel. */
export function stepsOf(tool: string, ctx?: Partial<ToolContext>) {
  let lastBeat = performance.now();
  return (note: () => string): void => {
    endIfCancelled(ctx);
    if (performance.now() - lastBeat < HEARTBEAT_MS) return;
    lastBeat = performance.now();
    ctx?.progress?.(heartbeat(tool, note()));
  };
}

const CANCEL_TEST_MS = 250;

/** For work that waits for others: a cancel, or giving the step up, aborts it within moments. */
export async function abortable<Result>(
  ctx: Partial<ToolContext> | undefined,
  work: (ending: AbortController) => Promise<Result>,
): Promise<Result> {
  const ending = new AbortController();
  const watch = setInterval(() => ctx?.isCancelled?.() && ending.abort(new Error('已取消')), CANCEL_TEST_MS);
  try {
    return await work(ending);
  } finally {
    clearInterval(watch);
  }
}
