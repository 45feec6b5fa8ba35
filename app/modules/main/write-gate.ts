// Asks the programming pipeline whether a tool may change the project yet. A gate that fails lets the call through.
import { messageOf } from './error-text';
import type { ToolInstruction } from './tool-types';
import { resolveName } from './vqr-engine';

interface GateVerdict {
  blocked: boolean;
  code?: string;
  /** Keys of the stations still to be done. */
  missing?: string[];
  retryable?: boolean;
  /** For the model. */
  reason?: string;
}

interface PipelineGate {
  checkGate(
    toolName: string,
    params: Record<string, unknown>,
    ctx: { workspaceDir: string; sessionId: string; presetId: string; fastMode: boolean },
  ): GateVerdict;
}

const OPEN_GATE: PipelineGate = { checkGate: () => ({ blocked: false }) };

const warn = (error: unknown) => console.warn(`[PIPELINE-GATE] 检查异常（放行）: ${messageOf(error)}`);

let gate: PipelineGate | undefined;

function loadGate(): PipelineGate {
  try {
    return require('./tools/pipeline-gate') as PipelineGate;
  } catch (error) {
    warn(error);
    return OPEN_GATE;
  }
}

/** What a refused step answers; nothing when it may run. */
export function gateRefusal(tool: string, params: Record<string, unknown>, instruction: ToolInstruction) {
  gate ??= loadGate();
  const { workspace_dir, session_id, task_id, preset, fast_mode } = instruction;
  try {
    // The gate knows tools by their own names only.
    const verdict = gate.checkGate(resolveName(tool) ?? tool, params, {
      workspaceDir: workspace_dir || '',
      sessionId: String(session_id || task_id || ''),
      presetId: preset || '',
      fastMode: fast_mode === true,
    });
    if (!verdict.blocked) return undefined;
    const { code = 'PIPELINE_PRECONDITION', reason = '', missing = [], retryable } = verdict;
    return {
      success: false,
      error: {
        code,
        message: '被编程流水线拦住：前 4 站没走完',
        hint: reason,
        retryable: retryable !== false,
      },
      output: reason,
      missing,
    };
  } catch (error) {
    warn(error);
    return undefined;
  }
}
