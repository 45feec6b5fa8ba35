// The agent's tool steps: shown, run on the desktop, and reported to the cloud.

interface ToolRun {
  execute_id: string;
  instructions: { steps: { id: string; type: string; params: Record<string, unknown> }[] };
}

const BEAT_MS = 15_000;
const RUNNING = '⏳';

/** Where the user wants tools to work, if anywhere. */
const workFolder = () => (typeof _getActiveSandbox !== 'undefined' && _getActiveSandbox()?.path) || '';

function showToolStep(type: string, params: Record<string, unknown>, mark: string, target: HTMLElement) {
  const step = document.createElement('div');
  step.className = 'tool-step';
  const subject = Object.values(params).find(value => typeof value === 'string') ?? '';
  const show = (state: string) => {
    step.textContent = `${state} ${type} · ${subject}`;
    // The program puts its questions there, and only there.
    if (state === RUNNING) step.textContent += '（要确认时在主窗口问你）';
  };
  show(mark);
  target.append(step);
  return show;
}

async function runTools({ execute_id, instructions }: ToolRun, sessionId: string): Promise<void> {
  const desktop = window.vqrDesktop;
  if (!desktop) return;
  const { steps } = instructions;
  const target = placeOf(sessionId) ?? document.createElement('div');
  const shown = steps.map(({ type, params }) => showToolStep(type, params, RUNNING, target));
  smartScrollToBottom(target);
  const beat = setInterval(() => desktop.heartbeat(API, token, execute_id), BEAT_MS);
  try {
    const { results } = await desktop.executeTool({
      execute_id,
      session_id: sessionId,
      convKey: sessionId,
      permission_level: 'workspace-write',
      workspace_dir: workFolder(),
      instructions,
    });
    const tool_results = results.map((raw, index) => {
      shown[index]!(raw.success === false ? '✕' : '✓');
      return { tool_call_id: steps[index]!.id, tool_name: raw.type, raw };
    });
    await desktop.reportResult(API, token, { execute_id, session_id: sessionId, tool_results });
  } finally {
    clearInterval(beat);
  }
}
