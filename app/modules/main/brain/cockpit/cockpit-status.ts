// Gathers all that the cockpit shows of a project. A source that fails leaves its own field empty.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Cockpit, Warning } from '../../../../channels/cockpit';
import type { Refusal } from '../../../../channels/replies';
import { attempt } from '../../../../common/attempt';
import { messageOf } from '../../../../common/error-text';
import { localDate } from '../../../../common/logger';
import { memoryEntries, memoryEntriesV2 } from '../brain-panel-memory';
import * as projectFiles from '../brain-project-files';
import { check as checkRuntime } from '../brain-runtime';
import { snapshot } from '../brain-sessions';
import * as userGlobal from '../brain-user-global';
import * as projectWatch from '../brain-watch';
import { legacyGitHint } from '../git/brain-git-guard';
import { findKitModule, kitRoots, ownKitTool } from '../kit';
import { growthSummary } from './growth';
import { gateVerdict, pipelineSignals } from './pipeline-signals';
import { plugsIn, stalePlugs } from './plugs';
import { type ProjectGit, readProject, recentChanges } from './project-git';
import { look } from './sentinel';
import { telemetryTail } from './telemetry';

export interface PollHint extends userGlobal.AuthHint {
  /** The conversation whose lane is wanted. */
  sessionId?: string;
}

export async function cockpitStatus(rootPath: string, hint: PollHint): Promise<Cockpit | Refusal> {
  if (!rootPath || !existsSync(rootPath)) return { ok: false, error: `目录不存在: ${rootPath}` };
  try {
    const { day, git, warning } = await observe(rootPath);
    const gate = gateVerdict(rootPath);
    const memories = attempt(() => memoryEntriesV2(rootPath), []);
    const telemetry = await telemetryTail(rootPath);
    return {
      ok: true,
      rootPath,
      day,
      plugs: plugsIn(rootPath),
      git: { is_repo: git.isRepo, changes: recentChanges(git), branch: git.branch },
      pipeline: await pipelineSignals(rootPath, day, git, gate),
      gate,
      ...warning,
      memory: memoryEntries(memories),
      memoriesV2: memories,
      unauthorized: countUnauthorized(rootPath),
      gitHint: await legacyGitHint(rootPath, git.isRepo).catch(() => null),
      telemetry: telemetry.events,
      blocked: telemetry.blocked,
      growth: growthSummary(rootPath),
      plugStale: stalePlugs(rootPath),
      sessions: snapshot(rootPath, hint.sessionId ?? ''),
      // Other programs no longer announce themselves.
      connections: [],
      legacyHint: legacyHint(rootPath),
      runtimeStale: checkRuntime(kitRoots.base),
      userGlobal: userGlobal.view(),
      projectFiles: projectFiles.view(rootPath),
      cloudStatus: await userGlobal.cloudStatus(hint, undefined, rootPath),
    };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

interface Observation {
  day: string;
  git: ProjectGit;
  warning: Warning;
}

const running = new Map<string, Promise<Observation>>();

/** Polls of a project that overlap share one look, or everything that happened would be logged twice. */
function observe(root: string): Promise<Observation> {
  const current = running.get(root);
  if (current) return current;
  const observation = lookAt(root).finally(() => running.delete(root));
  running.set(root, observation);
  return observation;
}

async function lookAt(root: string): Promise<Observation> {
  projectWatch.start(root);
  sweepSometimes(root);
  const day = localDate('-');
  const git = await readProject(root);
  return { day, git, warning: await look(root, day, git) };
}

const SWEEP_EVERY_MS = 30 * 60_000;
let sweptAt = Number.NEGATIVE_INFINITY;

/** A sweep that fails waits as long as any other. */
function sweepSometimes(root: string): void {
  if (Date.now() - sweptAt <= SWEEP_EVERY_MS) return;
  sweptAt = Date.now();
  attempt(() => ownKitTool('brain-lifecycle')?.sweepAll(root));
}

function countUnauthorized(root: string) {
  const found = attempt(() => ownKitTool('brain-unauthorized')?.count(root));
  const { total = 0, files = 0, latest = null } = found ?? {};
  return { total, files, latest, available: found !== undefined };
}

/** Advice for a project whose brain lies where older versions put it. The product's own repository keeps it there. */
function legacyHint(root: string): string | null {
  if (existsSync(join(root, 'VQR-AGENT-MEMORY.md'))) return null;
  const paths = findKitModule('brain-paths', ['resources/ai/tools', 'base/ai/tools']);
  return attempt(() => paths?.legacyHint(root)) ?? null;
}
