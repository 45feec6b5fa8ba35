// Judges a command with much output on a thread of its own: decoding and searching megabytes would hold up the windows.
import { parentPort, workerData } from 'node:worker_threads';
import { judgeOutput, type RawEnd } from './judge-output';

parentPort?.postMessage(judgeOutput(workerData as RawEnd));
