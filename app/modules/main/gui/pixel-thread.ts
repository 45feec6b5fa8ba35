// The thread that searches pictures, one after the other. It answers in the order in which it is asked.
import { parentPort } from 'node:worker_threads';
import { measureElements } from './rpa_measure';
import { matchTemplate } from './rpa_template_match';

const searches = { matchTemplate, measureElements };
export type Searches = typeof searches;

export interface SearchRequest {
  name: keyof Searches;
  args: unknown[];
}

parentPort?.on('message', ({ name, args }: SearchRequest) => {
  const search = searches[name] as (...args: unknown[]) => unknown;
  parentPort!.postMessage(search(...args));
});
