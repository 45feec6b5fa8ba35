// Long calculations on a thread of their own: on the main one they would hold up the windows.
import { once } from 'node:events';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

/** Calls an exported function of the module at this path. Neither may need Electron, which threads don't have. */
export async function onThread<Given extends unknown[], Result>(
  path: string,
  work: (...args: Given) => Result,
  ...args: Given
): Promise<Result> {
  const worker = new Worker(join(__dirname, 'thread.js'), { workerData: { path, work: work.name, args } });
  const [result] = await once(worker, 'message');
  return result;
}
