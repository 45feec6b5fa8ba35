// Reads a project's graph beside the main process, which only takes the result.
import { parentPort, workerData } from 'node:worker_threads';
import { readGraph } from './project-graph';

const graph = readGraph(workerData as string);
parentPort!.postMessage(graph, [graph.links.buffer as ArrayBuffer]);
