// Reads who refers to whom in a project, in a process of its own: started with the project's folder, it answers one
// message and ends.
import type { FileGraph } from '../../../channels/brain';
import type { Refusal } from '../../../channels/replies';
import { messageOf } from '../../../common/error-text';
import { scanGraph } from './impact-scanner';

/** For the process that waits: a larger message would hold it up. */
const MAX_LENGTH = 20 * 1024 * 1024;

export type ScanAnswer = { ok: true; graph: FileGraph; ms: number } | Refusal;

function scan(root = ''): ScanAnswer {
  const start = Date.now();
  if (!root) return { ok: false, error: '缺少 rootPath' };
  try {
    const graph = scanGraph(root);
    const { length } = JSON.stringify(graph);
    if (length > MAX_LENGTH) {
      return { ok: false, error: `图太大（${Math.round(length / 1024 / 1024)}MB），超出上限 20MB` };
    }
    return { ok: true, graph, ms: Date.now() - start };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

const end = () => process.exit(0);
const answer = scan(process.argv[2]);
if (process.send) process.send(answer, end);
else end();
