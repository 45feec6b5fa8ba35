// Searches pictures beside the main process, whose windows would stand still meanwhile. The thread starts with the
// first search and stays, for a search takes less time than its start.
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { Searches, SearchRequest } from './pixel-thread';

interface Waiting {
  resolve(answer: unknown): void;
  reject(reason: unknown): void;
}

interface PixelThread {
  worker: Worker;
  /** The oldest request comes first. */
  waiting: Waiting[];
}

let thread: PixelThread | undefined;

export const matchTemplateAside = (...args: Parameters<Searches['matchTemplate']>) =>
  ask({ name: 'matchTemplate', args }) as Promise<ReturnType<Searches['matchTemplate']>>;

export const measureElementsAside = (...args: Parameters<Searches['measureElements']>) =>
  ask({ name: 'measureElements', args }) as Promise<ReturnType<Searches['measureElements']>>;

function ask(request: SearchRequest): Promise<unknown> {
  thread ??= startThread();
  const { worker, waiting } = thread;
  return new Promise((resolve, reject) => {
    worker.postMessage(request);
    worker.ref();
    waiting.push({ resolve, reject });
  });
}

function startThread(): PixelThread {
  const worker = new Worker(join(__dirname, 'pixel-thread.js'));
  const waiting: Waiting[] = [];
  worker.on('message', answer => {
    waiting.shift()?.resolve(answer);
    // An idle thread keeps no program from ending.
    if (waiting.length === 0) worker.unref();
  });
  const end = (reason: unknown) => {
    if (thread?.worker === worker) thread = undefined;
    for (const { reject } of waiting.splice(0)) reject(reason);
  };
  worker.once('error', end);
  worker.once('exit', code => end(new Error(`像素分析线程已退出（退出码 ${code}）`)));
  return { worker, waiting };
}
