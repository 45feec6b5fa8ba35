// Decides whether a tool may change the project before the first stations of the programming pipeline are done.

/** These stand between the agent and every change of the project, in their order. */
export const PRE_STEPS = ['2_skill', '3_memory', '4_preflight', '1_lock'] as const;

export interface GateVerdict {
  blocked: boolean;
  code?: string;
  /** Keys of the stations still to be done. */
  missing?: string[];
  retryable?: boolean;
  /** For the model. */
  reason?: string;
}

/** No station is asked for yet. */
export const checkGate = (
  _toolName: string,
  _params: Record<string, unknown>,
  _ctx: { workspaceDir: string; sessionId: string; presetId: string; fastMode: boolean },
): GateVerdict => ({ blocked: false });
