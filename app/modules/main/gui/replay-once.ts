// A replay helper for a single command, where none is running.
import { outputOf, spawnReplay } from './native-host';

const LIMIT_MS = 15_000;

/** Completes with the last line that the helper has written, or with null when it can't be asked. Never fails. */
export async function askReplayOnce(command: string): Promise<string | null> {
  const child = spawnReplay();
  child.stdin.on('error', () => child.kill('SIGKILL'));
  child.stdin.end(`${command}\n`);
  const { code, output } = await outputOf(child, LIMIT_MS);
  if (code === null) return null;
  const lines = output.split('\n').map(line => line.trim());
  return lines.findLast(Boolean) ?? '';
}
