// The graphs of the projects that were asked about lately. Threads read them, so that nobody has to stand still.
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { ProjectGraph } from './project-graph';

/** A project whose reading takes long is read less often. */
const freshFor = (readingMs: number) => Math.max(60_000, 10 * readingMs);
/** Until then an aged graph still serves those who can't wait. */
const USABLE_MS = 600_000;
const KEPT_PROJECTS = 4;

interface Survey {
  graph?: ProjectGraph;
  failure?: unknown;
  /** When the project is to be read again. */
  due: number;
  running?: Promise<void>;
}

const surveys = new Map<string, Survey>();

/** Answers at once and fails while there is no graph; asking has it made or renewed. */
export function latestGraph(root: string): ProjectGraph {
  const { graph, due, failure } = surveyOf(root);
  if (failure) throw failure;
  if (!graph || Date.now() > due + USABLE_MS) throw new Error('引用关系正在扫描，稍后再问');
  return graph;
}

/** Waits until the graph is up to date. What failed before is tried again: the folder may have come back. */
export async function freshGraph(root: string): Promise<ProjectGraph> {
  const known = surveys.get(root);
  if (known?.failure) known.due = 0;
  await surveyOf(root).running;
  return latestGraph(root);
}

function surveyOf(root: string): Survey {
  const survey = surveys.get(root) ?? { due: 0 };
  surveys.delete(root);
  surveys.set(root, survey);
  if (surveys.size > KEPT_PROJECTS) surveys.delete(surveys.keys().next().value!);
  if (Date.now() > survey.due) survey.running ??= renew(root, survey);
  return survey;
}

async function renew(root: string, survey: Survey): Promise<void> {
  const start = Date.now();
  try {
    survey.graph = await readInThread(root);
    survey.failure = undefined;
  } catch (error) {
    survey.failure = error;
  }
  survey.due = Date.now() + freshFor(Date.now() - start);
  survey.running = undefined;
}

const readInThread = (root: string) =>
  new Promise<ProjectGraph>((resolve, reject) => {
    const thread = new Worker(join(__dirname, 'graph-thread.js'), { workerData: root, execArgv: [] });
    thread.once('message', resolve);
    thread.once('error', reject);
    thread.once('exit', code => reject(new Error(`扫描线程没有结果（退出码 ${code}）`)));
  });
