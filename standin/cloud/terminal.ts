// What the agent's commands print, for the terminal in the workspace panel.
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { StepResult } from '../../app/common/tool-types';

const readers = new Set<ServerResponse>();

/** The browser sends no login with an event stream. Pages of other sites must not read along. */
export function openTerminal({ headers }: IncomingMessage, response: ServerResponse): void {
  if (headers['sec-fetch-site'] !== 'same-origin') {
    response.writeHead(403).end();
    return;
  }
  response.writeHead(200, {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-store',
  });
  response.write(':\n\n');
  readers.add(response);
  response.once('close', () => readers.delete(response));
}

export function printResults(report: unknown): void {
  const { tool_results = [] } = (report ?? {}) as { tool_results?: { raw?: Partial<StepResult> }[] };
  for (const { raw } of tool_results) {
    const { stdout: output, stderr: error }: Partial<StepResult> = raw ?? {};
    if (!output && !error) continue;
    for (const reader of readers) reader.write(`data: ${JSON.stringify({ output, error })}\n\n`);
  }
}
