// Grades how much a command line can damage, by the places that it deletes and writes.
import { existsSync, readdirSync, statSync } from 'node:fs';
import type { Actions, Target } from './scope';
import { _isInsideWorkspace } from './target';

export const RISK_LOW = 'low';
export const RISK_MEDIUM = 'medium';
export const RISK_HIGH = 'high';

/** So many files deserve a notice, more than so many a question. */
const SMART_DELETE_MEDIUM = 3;
const SMART_DELETE_HIGH = 10;

export interface Grading {
  risk: typeof RISK_LOW | typeof RISK_MEDIUM | typeof RISK_HIGH;
  kind: 'delete' | 'write';
  reason: string;
  detail: { count: number; outside?: string };
}

interface Count {
  count: number;
  uncountable?: boolean;
  isFolder?: boolean;
}

/** Direct entries only: that a folder has entries is enough to judge the risk. */
export function _countTargets({ path, isKnown, isMany }: Target): Count {
  if (!isKnown || isMany) return { count: 0, uncountable: true };
  try {
    if (!statSync(path).isDirectory()) return { count: 1 };
    return { count: readdirSync(path).length, isFolder: true };
  } catch {
    return { count: 0, uncountable: true };
  }
}

function isOutside(workspaceDir: string) {
  const isInside = _isInsideWorkspace(workspaceDir);
  return ({ isKnown, path }: Target) => !isKnown || !isInside(path);
}

export function _smartRisk({ deleted, written }: Actions, workspaceDir: string): Grading {
  const deletion = gradeDeletion(deleted, written, workspaceDir);
  if (deletion.risk === RISK_HIGH) return deletion;
  // Without a workspace there is nothing that other files would lie outside of.
  const outside = workspaceDir && written.find(isOutside(workspaceDir));
  if (!outside) return deletion;
  return {
    risk: RISK_HIGH,
    kind: 'write',
    reason: '往工作区外写文件',
    detail: { count: 0, outside: outside.path },
  };
}

/** A look at another machine would hold up the program, and show that machine who the user is. */
const isOnThisMachine = ({ path }: Target) => !path.startsWith('\\\\');

/** What a line names by its own folder in the workspace is ordinary work, whatever it holds. */
const isCounted = ({ isRelative, isMany }: Target) => isMany || !isRelative;

/** What isn't there yet and is made by the line itself is nobody's loss. */
const isOwn = ({ path, isKnown, isMany }: Target, written: Target[]) =>
  isKnown && !isMany && written.some(made => made.path === path) && !existsSync(path);

function gradeDeletion(deleted: Target[], written: Target[], workspaceDir: string): Grading {
  const grade = (risk: Grading['risk'], reason: string, detail: Grading['detail']): Grading => ({
    risk,
    kind: 'delete',
    reason,
    detail,
  });
  const outside = deleted.find(isOutside(workspaceDir));
  const counted = outside
    ? deleted.filter(isOnThisMachine)
    : deleted.filter(target => isCounted(target) && !isOwn(target, written));
  const counts = counted.map(_countTargets);
  const count = Math.max(0, ...counts.map(target => target.count));
  if (outside) return grade(RISK_HIGH, '删除工作区外的文件', { count, outside: outside.path });
  if (counts.some(target => target.uncountable)) {
    const reason = '删除范围数不出来（可能是通配符或路径不存在），按多个文件处理';
    return grade(RISK_HIGH, reason, { count: 0 });
  }
  const unit = counts.some(target => target.isFolder) ? '项目' : '文件';
  if (count > SMART_DELETE_HIGH) {
    return grade(RISK_HIGH, `要删除 ${count} 个${unit}（超过 10 个）`, { count });
  }
  if (count >= SMART_DELETE_MEDIUM) return grade(RISK_MEDIUM, `要删除 ${count} 个${unit}`, { count });
  return grade(RISK_LOW, '', { count });
}
