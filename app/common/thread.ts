// What runs on a thread: one call, whose result goes back.
import { parentPort, workerData } from 'node:worker_threads';

const { path, work, args } = workerData;
parentPort?.postMessage(require(path)[work](...args));
