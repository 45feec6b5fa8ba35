// The brain kit's scanner, which knows the files of a project that depend on one another. It may be missing.
import { join } from 'node:path';
import { programDir } from '../../../program';

type Scan = (root: string, file: string, options: { depth: number; maxItems: number }) => unknown;

let scan: Scan | undefined;

/** A scanner that was found stays loaded; a missing one is looked for again each time. */
export function findScan(): Scan | undefined {
  const places = [process.resourcesPath, join(programDir, '..'), programDir];
  for (const place of places)
    scan ??= place ? loadScan(join(place, 'ai', 'server', 'anomaly-scanner')) : undefined;
  return scan;
}

function loadScan(module: string): Scan | undefined {
  try {
    const scanner = require(module) as { impactShallow?: Scan; impactOf?: Scan };
    return (scanner.impactShallow ?? scanner.impactOf)?.bind(scanner);
  } catch {
    return undefined;
  }
}
