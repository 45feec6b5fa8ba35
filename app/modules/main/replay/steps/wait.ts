// The step that waits.
import type { StepKindHandler } from '../records';

const USUAL_MS = 1000;

export const wait: StepKindHandler = async ({ ms }, run) => {
  await run.pause(ms ?? USUAL_MS);
  return { result: { status: 'ok', method: 'wait' } };
};
