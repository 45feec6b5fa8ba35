// How a finished step reaches the workspace panel.
import type { StepResult } from '../../../app/common/tool-types';

export interface FinishedStep {
  type: string;
  params: Record<string, unknown>;
  raw: StepResult;
}

/** Told to the whole page, since the panel is a script of its own. */
export const STEP_EVENT = 'step-finished';
