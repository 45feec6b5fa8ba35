// A pipe between a program and whoever has started it: when the starter is gone, however that came, the program ends too.
import { Socket } from 'node:net';

/** Holds the pipe's number. Other programs that this one starts don't get the pipe. */
export const LIFELINE = 'STANDIN_LIFELINE';

/** Hanging pages don't keep a program alive that nobody waits for. */
const QUIT_MS = 10_000;

export const lifeline = Number(process.env[LIFELINE]) || undefined;
delete process.env[LIFELINE];

if (lifeline) {
  const pipe = new Socket({ fd: lifeline }).on('error', () => {});
  pipe.on('close', () => {
    process.kill(process.pid, 'SIGTERM');
    setTimeout(() => process.exit(1), QUIT_MS).unref();
  });
  pipe.resume().unref();
}
