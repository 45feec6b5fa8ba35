// Runs short checks without blocking the event loop, for callers that judge by the exit code.
import { type ChildRun, runChild } from './run-child';

export interface CollectedRun {
  /** -1 when the program could not be run; missing when the time-out ended it. */
  status?: number;
  stdout: string;
  stderr: string;
  error?: ChildRun['error'];
}

/** The time-out ends the program alone: what it has started, a service perhaps, may go on. */
export async function spawnAsyncCollect(
  cmd: string,
  args: readonly string[],
  opts: { timeout?: number; env?: NodeJS.ProcessEnv } = {},
): Promise<CollectedRun> {
  const { code, stdout, stderr, error } = await runChild(cmd, args, {
    env: opts.env,
    timeoutMs: opts.timeout || 15_000,
    stop: child => child.kill(),
    utf8: true,
  });
  if (error) return { status: -1, stdout, stderr, error };
  return { status: code ?? undefined, stdout, stderr };
}
