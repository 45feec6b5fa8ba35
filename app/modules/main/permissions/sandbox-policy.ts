// Judges whether a file tool may change a path in the user's permission mode. It words no refusals of its own
// accord and never asks the user.
import { isAbsolute, join, resolve, sep } from 'node:path';
import type { Category } from '../../../channels/tool-hub';

export const MODES = {
  READ_ONLY: 'read-only',
  WORKSPACE_WRITE: 'workspace-write',
  FULL_ACCESS: 'danger-full-access',
} as const;
export type Mode = (typeof MODES)[keyof typeof MODES];

export const DEFAULT_MODE = MODES.WORKSPACE_WRITE;

export interface PolicyVerdict {
  allowed: boolean;
  code?: 'PERMISSION_READ_ONLY' | 'NO_WORKSPACE' | 'NO_TARGET' | 'OUTSIDE_WORKSPACE';
  reason?: string;
  /** The user's memory let the operation through, not the mode. */
  viaMemory?: true;
}

const MODE_NAMES = new Map<string, Mode>([
  ['read-only', MODES.READ_ONLY],
  ['readonly', MODES.READ_ONLY],
  ['workspace-write', MODES.WORKSPACE_WRITE],
  ['workspace', MODES.WORKSPACE_WRITE],
  ['write', MODES.WORKSPACE_WRITE],
  ['danger-full-access', MODES.FULL_ACCESS],
  ['full', MODES.FULL_ACCESS],
  ['danger', MODES.FULL_ACCESS],
]);

const trimmed = (value: unknown) => String(value ?? '').trim();

export const normalizeMode = (level: unknown): Mode =>
  MODE_NAMES.get(trimmed(level).toLowerCase()) ?? DEFAULT_MODE;

/** The form in which paths are compared; Windows doesn't tell upper case from lower case. */
export function _canon(path: unknown): string {
  const text = trimmed(path);
  return (
    text &&
    resolve(text)
      .replace(/[\\/]+$/, '')
      .toLowerCase()
  );
}

/** Whether the target is the root or lies below it, as the paths are written: links are not followed. */
export function isInside(target: unknown, root: unknown): boolean {
  const inner = _canon(target);
  const outer = _canon(root);
  if (!inner || !outer) return false;
  return inner === outer || inner.startsWith(outer + sep) || inner.startsWith(`${outer}/`);
}

export function check({
  mode,
  workspaceRoot,
  targetPath,
  action = 'write',
  allowedCategories,
}: {
  mode?: unknown;
  workspaceRoot?: unknown;
  targetPath?: unknown;
  action?: 'write' | 'edit' | 'copy' | 'move' | 'delete';
  allowedCategories?: unknown;
}): PolicyVerdict {
  const level = normalizeMode(mode);
  if (level === MODES.FULL_ACCESS) return { allowed: true };
  if (level === MODES.READ_ONLY) {
    return refuse('PERMISSION_READ_ONLY', '当前权限是「仅可查看」，不允许任何写/删/改操作');
  }
  const root = trimmed(workspaceRoot);
  if (!root) {
    return refuse(
      'NO_WORKSPACE',
      '当前权限是「工作区内修改」，但这个对话还没有设置工作区（产物目录），没有可写范围',
    );
  }
  const named = trimmed(targetPath);
  if (!named) return refuse('NO_TARGET', '缺少目标路径');

  const target = isAbsolute(named) ? named : resolve(root, named);
  if (isInside(target, root)) return { allowed: true };

  const category: Category = action === 'delete' ? 'delete-many' : 'write-outside';
  if (Array.isArray(allowedCategories) && allowedCategories.includes(category)) {
    return { allowed: true, viaMemory: true, reason: `用户此前已允许「${category}」这一类操作` };
  }
  return refuse('OUTSIDE_WORKSPACE', `目标路径在工作区之外（工作区 = ${root}，目标 = ${target}）`);
}

const refuse = (code: PolicyVerdict['code'], reason: string): PolicyVerdict => ({
  allowed: false,
  code,
  reason,
});

/** A user who chose read-only is never asked to allow a change. */
export const isUnapprovable = (verdict: PolicyVerdict) => verdict.code === 'PERMISSION_READ_ONLY';

/** What the model is told when a tool refuses without asking the user. */
export function denyHint(
  verdict: PolicyVerdict,
  { mode, workspaceRoot }: { mode?: unknown; workspaceRoot?: unknown } = {},
): string {
  switch (verdict.code) {
    case 'PERMISSION_READ_ONLY':
      return '🔴 **被权限拦住**：当前是「仅可查看」，不能写/删/改任何文件。要么只做读取和回答，要么**告诉用户在右下角把权限调成「工作区内修改」**再继续。';
    case 'NO_WORKSPACE':
      return '🔴 **被权限拦住**：当前是「工作区内修改」，但这个对话还没设工作区（产物目录），没有可写范围。**告诉用户在输入框下方点「📁 产物目录」选一个文件夹**，然后重试即可。';
    case 'OUTSIDE_WORKSPACE':
      return `🔴 **被权限拦住**：目标是工作区之外的路径，而当前权限只允许改工作区内。工作区是 \`${trimmed(workspaceRoot)}\`。**下一步这样做**：① 把产物写到工作区内（\`write\` 请用绝对路径，如 \`${join(trimmed(workspaceRoot), '报告.md')}\`）；要用外面已有的文件，就用 \`copy\` 复制进来；② 如果确实要改外面那个位置，**先告诉用户**，由用户把权限调成「完全访问」再重试。**不要换个写法绕过**（比如先写到工作区再 move 出去，那也会被拦）。`;
    default:
      return `🔴 **被权限拦住**（${verdict.reason || '未知原因'}）。当前模式：${normalizeMode(mode)}。`;
  }
}
