// The tool that replays a recorded script.
import { run, runSteps } from '../replay/engine';
import { defineTool } from './tool-sdk';

const tool = defineTool({
  name: 'workspace_replay',
  description: 'Replay a recorded script: anchor-pixel match, then relative coords.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      scriptName: { type: 'string', description: 'Script filename (no path), e.g. "auto_reply.json"' },
      overrides: {
        type: 'object',
        description: 'Override step parameters, e.g. { "step2": { "text": "new content" } }',
      },
    },
    required: ['scriptName'],
  },
  // The page that keeps a watch also sends `watchPoll`, which the model needn't know.
  run,
});

export default Object.assign(tool, { runSteps });
