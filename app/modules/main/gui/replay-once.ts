// A replay helper for a single command, where none is running.
import { spawnReplay } from './native-host';

const LIMIT_MS = 15_000;

const lastLineOf = (output: string) =>
  output
    .split('\n')
    .map(line => line.trim())
    .findLast(Boolean) ?? '';

/** Completes with the last line that the helper has written, or with null when it can't be asked. Never fails. */
export function askReplayOnce(command: string, timeoutMs = LIMIT_MS): Promise<string | null> {
  return new Promise(resolve => {
    const child = spawnReplay();
    let output = '';
    const finish = (reply: string | null) => {
      clearTimeout(timer);
      resolve(reply);
    };
    const giveUp = () => {
      child.kill('SIGKILL');
      finish(null);
    };
    const timer = setTimeout(giveUp, timeoutMs);
    child.stdout.setEncoding('utf8').on('data', (piece: string) => {
      output += piece;
    });
    child.stderr.resume();
    child.on('error', () => finish(null));
    child.on('close', () => finish(lastLineOf(output)));
    child.stdin.on('error', giveUp);
    child.stdin.end(`${command}\n`);
  });
}
