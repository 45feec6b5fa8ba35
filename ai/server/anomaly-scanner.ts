// The impact scanner: which files of a project refer to which, and so who is affected when one of them changes.
import { relative, resolve } from 'node:path';
import { freshGraph, latestGraph } from './impact/latest-graph';
import { LINK_KINDS, type ProjectGraph, readGraph } from './impact/project-graph';
import { symbolUsers } from './impact/symbol-users';

type LinkKind = (typeof LINK_KINDS)[number];

interface Link {
  from: number;
  to: number;
  kind: LinkKind;
}

/** The whole graph at once, for a process that has the time. */
export function scanFileGraph(root: string) {
  const graph = readGraph(root);
  const fileAt = (index: number) => graph.files[index]!;
  return {
    nodes: graph.files.map(id => ({ id, name: id.slice(id.lastIndexOf('/') + 1) })),
    links: linksIn(graph).map(({ from, to, kind }) => ({ source: fileAt(from), target: fileAt(to), kind })),
  };
}

export interface ImpactQuestion {
  /** How many steps away a file may be: 1 for those that refer to the changed one themselves. */
  depth?: number;
  maxItems?: number;
  /** Only files that can mean this function or class. */
  symbol?: string;
}

export interface Impact {
  ok: boolean;
  error?: string;
  items: { file: string; kind: LinkKind }[];
}

/** The files that can mean a symbol, by its name and the place of the file that defines it. */
const usersOfSymbols = new WeakMap<ProjectGraph, Map<string, ReadonlySet<string>>>();

/** Waits for what `impactShallow` needs for its answer. */
export async function prepareImpact(
  root: string,
  file: string,
  question: ImpactQuestion = {},
): Promise<void> {
  const { symbol } = question;
  const graph = await freshGraph(root);
  const [changed, ...others] = placesOf(graph, root, file);
  if (!symbol || changed === undefined || others.length > 0) return;
  const users = usersOfSymbols.get(graph) ?? new Map<string, ReadonlySet<string>>();
  usersOfSymbols.set(graph, users);
  const key = `${changed} ${symbol}`;
  if (users.has(key)) return;
  const referring = referringTo(graph, new Set([changed])).map(({ from }) => graph.files[from]!);
  users.set(key, await symbolUsers(root, graph.files[changed]!, referring, symbol));
  // Somebody else's question may have had the project read again meanwhile.
  if (latestGraph(root) !== graph) await prepareImpact(root, file, question);
}

/**
 * The files that refer to a file, code that requires it first. The file is a path from the root or a bare name. Answers
 * at once; fails while the project, or who uses the symbol, is still being looked at.
 */
export function impactShallow(root: string, file: string, question: ImpactQuestion = {}): Impact {
  const { depth = 1, maxItems = 500, symbol } = question;
  const graph = latestGraph(root);
  const [changed, ...others] = placesOf(graph, root, file);
  if (changed === undefined) return answer(graph, []);
  if (others.length > 0) {
    const places = [changed, ...others].slice(0, 10).map(place => graph.files[place]);
    return failure(`有 ${others.length + 1} 个文件叫「${file}」，请写出相对路径，如 ${places.join('、')}`);
  }
  const users = symbol ? usersOfSymbols.get(graph)?.get(`${changed} ${symbol}`) : undefined;
  if (symbol && !users) throw new Error(`还没查过谁在用 ${symbol}`);
  return answer(graph, affectedBy(graph, changed, depth, users).slice(0, maxItems));
}

const failure = (error: string): Impact => ({ ok: false, error, items: [] });

function answer({ isCut, files }: ProjectGraph, items: Impact['items']): Impact {
  if (items.length > 0 || !isCut) return { ok: true, items };
  return failure(`项目太大，只看了靠近顶层的 ${files.length} 个文件，没找到引用方`);
}

/** Step by step outwards. Whoever needs a file that merely names the changed one is not affected. */
function affectedBy(graph: ProjectGraph, changed: number, depth: number, users?: ReadonlySet<string>) {
  const found = new Map<number, LinkKind>();
  let reached = new Set([changed]);
  for (let step = 1; step <= depth && reached.size > 0; step++) {
    const next = new Set<number>();
    for (const { from, kind } of referringTo(graph, reached)) {
      const isAffected = step === 1 ? (users?.has(graph.files[from]!) ?? true) : kind === 'require';
      if (!isAffected || found.has(from) || from === changed) continue;
      found.set(from, kind);
      if (kind === 'require') next.add(from);
    }
    reached = next;
  }
  return [...found].map(([index, kind]) => ({ file: graph.files[index]!, kind }));
}

/** None for a file that the graph doesn't know, such as a new one. */
function placesOf({ files }: ProjectGraph, root: string, file: string): number[] {
  const path = relative(root, resolve(root, file.replaceAll('\\', '/'))).replaceAll('\\', '/');
  const exact = files.indexOf(path);
  if (exact !== -1) return [exact];
  const ending = `/${path}`.toLowerCase();
  return files.flatMap((known, index) => (`/${known}`.toLowerCase().endsWith(ending) ? [index] : []));
}

function linksIn({ links }: ProjectGraph, isWanted: (to: number) => boolean = () => true): Link[] {
  const found: Link[] = [];
  for (let place = 0; place < links.length; place += 3) {
    const to = links[place + 1]!;
    if (isWanted(to)) found.push({ from: links[place]!, to, kind: LINK_KINDS[links[place + 2]!]! });
  }
  return found;
}

/** The strongest links first. */
const referringTo = (graph: ProjectGraph, files: ReadonlySet<number>): Link[] =>
  linksIn(graph, to => files.has(to)).sort(
    (one, other) => LINK_KINDS.indexOf(one.kind) - LINK_KINDS.indexOf(other.kind),
  );
