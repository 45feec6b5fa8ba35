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

/** By graph, file and symbol. */
const usersOfSymbols = new WeakMap<ProjectGraph, Map<string, Set<string>>>();

/** Waits for what `impactShallow` needs for its answer. */
export async function prepareImpact(root: string, file: string, { symbol = '' }: ImpactQuestion = {}) {
  const graph = await freshGraph(root);
  const changed = placesOf(graph, root, file);
  if (!symbol || changed.length !== 1) return;
  const users = usersOfSymbols.get(graph) ?? new Map<string, Set<string>>();
  usersOfSymbols.set(graph, users);
  const key = `${changed[0]} ${symbol}`;
  if (users.has(key)) return;
  const referring = referringTo(graph, new Set(changed)).map(({ from }) => graph.files[from]!);
  users.set(key, await symbolUsers(root, graph.files[changed[0]!]!, referring, symbol));
}

/**
 * The files that refer to a file, code that requires it first. The file is a path from the root or a bare name. Answers
 * at once; fails while the project, or who uses the symbol, is still being looked at.
 */
export function impactShallow(root: string, file: string, question: ImpactQuestion = {}): Impact {
  const { depth = 1, maxItems = 500, symbol = '' } = question;
  const graph = latestGraph(root);
  const changed = placesOf(graph, root, file);
  if (changed.length > 1) {
    const places = changed.map(index => graph.files[index]).join('、');
    return {
      ok: false,
      error: `有 ${changed.length} 个文件叫「${file}」，请写出相对路径：${places}`,
      items: [],
    };
  }
  const users = symbol ? usersOfSymbols.get(graph)?.get(`${changed[0]} ${symbol}`) : undefined;
  if (symbol && changed.length > 0 && !users) throw new Error(`还没查过谁在用 ${symbol}`);

  const known = new Set(changed);
  const items: Impact['items'] = [];
  let reached = new Set(changed);
  for (let step = 1; step <= depth && reached.size > 0; step++) {
    const links = referringTo(graph, reached).filter(
      ({ from, kind }) =>
        !known.has(from) && (step === 1 ? !users || users.has(graph.files[from]!) : kind === 'require'),
    );
    reached = new Set();
    for (const { from, kind } of links) {
      if (known.has(from)) continue;
      known.add(from);
      items.push({ file: graph.files[from]!, kind });
      // Whoever needs a file that merely names the changed one is not affected.
      if (kind === 'require') reached.add(from);
    }
  }
  if (items.length === 0 && graph.isCut) {
    return {
      ok: false,
      error: `项目太大，只看了靠近顶层的 ${graph.files.length} 个文件，没找到引用方`,
      items,
    };
  }
  return { ok: true, items: items.slice(0, maxItems) };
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
