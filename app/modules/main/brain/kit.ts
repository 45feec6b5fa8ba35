// The brain kit: modules and scripts in the folder `ai`, which other programs use as well. They are found by file name
// while the program runs, and every caller gets by without them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type * as assertionsRunner from '../../../../ai/brain-kit/assertions-runner';
import type * as anomalyScanner from '../../../../ai/server/anomaly-scanner';
import type * as brainLifecycle from '../../../../ai/tools/brain-lifecycle';
import type * as brainLock from '../../../../ai/tools/brain-lock';
import type * as brainMemory from '../../../../ai/tools/brain-memory';
import type * as brainPaths from '../../../../ai/tools/brain-paths';
import type * as brainTicket from '../../../../ai/tools/brain-ticket';
import type * as brainUnauthorized from '../../../../ai/tools/brain-unauthorized';
import type * as cloudBrain from '../../../../ai/tools/cloud-brain';
import type * as exfilMonitor from '../../../../ai/tools/exfil-monitor';
import type * as securityAudit from '../../../../ai/tools/security-audit';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { programDir } from '../../../program';

/** The modules by file name. */
interface KitModules {
  'anomaly-scanner': typeof anomalyScanner;
  'assertions-runner': typeof assertionsRunner;
  'brain-lifecycle': typeof brainLifecycle;
  'brain-lock': typeof brainLock;
  'brain-memory': typeof brainMemory;
  'brain-paths': typeof brainPaths;
  'brain-ticket': typeof brainTicket;
  'brain-unauthorized': typeof brainUnauthorized;
  'cloud-brain': typeof cloudBrain;
  'exfil-monitor': typeof exfilMonitor;
  'security-audit': typeof securityAudit;
}

/** The folders that may hold the kit. Tests put their own in place. */
export const kitRoots = {
  /** Of an installed program. */
  resources: process.resourcesPath as string | undefined,
  /** Holds the program folder. */
  base: join(programDir, '..'),
  application: programDir,
};

/** A folder to look in, such as `base/ai/tools`. */
export type KitFolder = `${keyof typeof kitRoots}/${string}`;

/** Most callers take what an installed program brings before what lies beside or in the program folder. */
export const inEveryRoot = (folder: string): KitFolder[] => [
  `resources/${folder}`,
  `base/${folder}`,
  `application/${folder}`,
];

const loaded = new Map<string, unknown>();

/**
 * The module from the first folder that has one that loads and fits. It stays loaded; a missing one is looked for again
 * at the next call.
 */
export function findKitModule<Name extends keyof KitModules>(
  name: Name,
  folders: readonly KitFolder[],
  fits: (module: KitModules[Name]) => boolean = () => true,
): KitModules[Name] | undefined {
  for (const path of pathsIn(folders, name)) {
    const module = load(path) as KitModules[Name] | undefined;
    if (module && fits(module)) return module;
  }
  return undefined;
}

/** A tool of the kit that came with this program, for the cockpit. */
export const ownKitTool = <Name extends keyof KitModules>(name: Name): KitModules[Name] | undefined =>
  findKitModule(name, ['base/ai/tools']);

/** Where the brain's files are: nothing about them can be shown without it. */
export function knownPaths(): typeof brainPaths {
  const paths = ownKitTool('brain-paths');
  if (!paths) throw new Error('找不到 ai/tools/brain-paths');
  return paths;
}

/** The path of a kit file that isn't loaded, such as a script. */
export const findKitFile = (name: string, folders: readonly KitFolder[]): string | undefined =>
  pathsIn(folders, name).find(path => existsSync(path));

function pathsIn(folders: readonly KitFolder[], name: string): string[] {
  return folders.flatMap(folder => {
    const [root, ...way] = folder.split('/');
    const path = kitRoots[root as keyof typeof kitRoots];
    return path ? [join(path, ...way, name)] : [];
  });
}

function load(path: string): unknown {
  if (loaded.has(path)) return loaded.get(path);
  const file = attempt(() => require.resolve(path));
  if (!file) return undefined;
  try {
    loaded.set(path, require(file));
  } catch (error) {
    console.warn(`[kit] ${file} can't be loaded: ${messageOf(error)}`);
    loaded.set(path, undefined);
  }
  return loaded.get(path);
}
