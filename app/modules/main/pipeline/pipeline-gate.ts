// Decides whether a tool may change the project before the first stations of the programming pipeline are done.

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
