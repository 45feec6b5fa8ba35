// The brain kit's scanner, which knows the files of a project that depend on one another. It may be missing, or be one
// of another version.
import type * as anomalyScanner from '../../../../ai/server/anomaly-scanner';
import type { FileGraph } from '../../../channels/brain';
import { findKitModule, inEveryRoot } from './kit';

/** Files of program code: only these can break when another one changes. */
export const CODE_EXT = /\.(js|cjs|mjs|jsx|ts|tsx|vue|py|go|rs|java|php|rb|cs|kt|swift)$/i;

type Ask = (root: string, file: string, question: anomalyScanner.ImpactQuestion) => unknown;

/** Answers at once, and fails while it knows too little of the project. */
export interface ImpactScanner {
  ask: Ask;
  /** Waits until it knows enough for this question. */
  prepare: (...question: Parameters<Ask>) => Promise<void>;
}

export function findScanner(): ImpactScanner | undefined {
  const scanner = findKitModule(
    'anomaly-scanner',
    inEveryRoot('ai/server'),
    module => askIn(module) !== undefined,
  );
  return scanner && { ask: askIn(scanner)!, prepare: scanner.prepareImpact ?? (async () => {}) };
}

const askIn = ({
  impactShallow,
  impactOf,
}: Partial<typeof anomalyScanner> & { impactOf?: Ask }): Ask | undefined => impactShallow ?? impactOf;

export interface ImpactItem
  extends Partial<Record<'file' | 'path' | 'target' | 'kind' | 'type' | 'via', string>> {
  srcs?: unknown;
}

/** The scanner's versions differ in the shape of their answer; some name a file with nothing beside it. */
export function itemsOf(answer: unknown): (ImpactItem | string)[] {
  const { items, direct, indirect } = (answer ?? {}) as Record<string, unknown>;
  return [items, answer].find(Array.isArray) ?? [direct, indirect].filter(Array.isArray).flat();
}

export const fileOf = ({ file, path, target }: ImpactItem): string => file || path || target || '';
export const kindOf = ({ kind, type, via }: ImpactItem): string =>
  String(kind || type || via || '').toLowerCase();

/** The whole map of a project, at once. */
export function scanGraph(root: string): FileGraph {
  const scanner = findKitModule('anomaly-scanner', ['base/ai/server']);
  if (!scanner) throw new Error('找不到 ai/server/anomaly-scanner');
  return scanner.scanFileGraph(root);
}
