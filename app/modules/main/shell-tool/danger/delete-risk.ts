// Grades how much a writing command line can damage, by the places that it names.
import { readdirSync, statSync } from 'node:fs';
import { win32 } from 'node:path';
import { DELETE_RE } from './danger-rules';

export const RISK_LOW = 'low';
export const RISK_MEDIUM = 'medium';
export const RISK_HIGH = 'high';

/** So many files deserve a notice, more than so many a question. */
const SMART_DELETE_MEDIUM = 3;
const SMART_DELETE_HIGH = 10;

/** Stands among the targets of a line with a wildcard. */
const WILDCARD = '__WILDCARD__';

export interface Grading {
  risk: typeof RISK_LOW | typeof RISK_MEDIUM | typeof RISK_HIGH;
  reason: string;
  detail: { count: number; outside?: string };
}

export const _isDeleteOp = (line: string) => DELETE_RE.test(line);

/** Windows paths and whatever begins with a slash: switches of cmd and tails of relative paths as well. */
export function _extractTargets(line: string): string[] {
  const paths = line.match(/[a-z]:\\[^\s"';|&<>]+|\/[^\s"';|&<>]+/gi) ?? [];
  return /[*?]/.test(line) ? [...paths, WILDCARD] : paths;
}

interface Count {
  count: number;
  uncountable?: boolean;
  isFolder?: boolean;
}

/** Direct entries only: that a folder has entries is enough to judge the risk. */
export function _countTargets(target: string): Count {
  if (!target || target === WILDCARD) return { count: 0, uncountable: true };
  try {
    if (!statSync(target).isDirectory()) return { count: 1 };
    return { count: readdirSync(target).length, isFolder: true };
  } catch {
    return { count: 0, uncountable: true };
  }
}

const canonical = (path: string) => win32.resolve(path).toLowerCase();

/** Judges by the rules of Windows paths on every system. */
export function _isInsideWorkspace(target: string, workspaceDir: string): boolean {
  if (!target || !workspaceDir) return false;
  const root = canonical(workspaceDir).replace(/[\\/]+$/, '');
  const path = canonical(target);
  return path === root || path.startsWith(`${root}\\`);
}

export function _smartRisk(line: string, workspaceDir: string): Grading {
  const targets = _extractTargets(line);
  const outside = targets.find(target => target !== WILDCARD && !_isInsideWorkspace(target, workspaceDir));
  if (!_isDeleteOp(line)) {
    return outside
      ? { risk: RISK_HIGH, reason: '往工作区外写文件', detail: { count: 0, outside } }
      : { risk: RISK_LOW, reason: '', detail: { count: 0 } };
  }

  const counts = targets.map(_countTargets);
  const count = Math.max(0, ...counts.map(target => target.count));
  if (outside) return { risk: RISK_HIGH, reason: '删除工作区外的文件', detail: { count, outside } };
  if (counts.some(target => target.uncountable)) {
    const reason = '删除范围数不出来（可能是通配符或路径不存在），按多个文件处理';
    return { risk: RISK_HIGH, reason, detail: { count: 0 } };
  }
  const unit = counts.some(target => target.isFolder) ? '项目' : '文件';
  if (count > SMART_DELETE_HIGH) {
    return { risk: RISK_HIGH, reason: `要删除 ${count} 个${unit}（超过 10 个）`, detail: { count } };
  }
  if (count >= SMART_DELETE_MEDIUM) {
    return { risk: RISK_MEDIUM, reason: `要删除 ${count} 个${unit}`, detail: { count } };
  }
  return { risk: RISK_LOW, reason: '', detail: { count } };
}
