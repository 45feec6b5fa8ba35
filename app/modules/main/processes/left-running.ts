// Lets programs that the agent has started outlive this one: most of them end when nobody reads what they print.
import type { ChildProcess } from 'node:child_process';
import { startChild } from './run-child';

/** Children whose output somebody still holds open, be it a program that they have left behind. */
const printing = new Set<ChildProcess>();

export function mayOutlive(child: ChildProcess): void {
  printing.add(child);
  child.once('close', () => printing.delete(child));
}

/** Ends with the last of the outputs, which it gets behind the three usual streams. */
const READER =
  "for (let fd = 3; fd < process.argv[1]; fd++) new (require('net').Socket)({ fd }).on('error', () => {}).resume()";

/** For the end of the program. */
export function handOutputsOver(): void {
  const outputs = [...printing]
    .flatMap(({ stdout, stderr }) => [stdout, stderr])
    .filter(output => output?.destroyed === false);
  if (outputs.length === 0) return;
  startChild(process.execPath, ['-e', READER, String(outputs.length + 3)], {
    detached: true,
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
    stdio: ['ignore', 'ignore', 'ignore', ...outputs],
  }).unref();
}
