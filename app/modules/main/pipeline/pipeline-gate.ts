// Decides whether a tool may change the project before the first stations of the programming pipeline are done. It
// asks which stations are done, never which file is written.
import { isFolder } from '../files/file-kind';
import { pathOf } from '../permissions/resolve-write-path';
import { doneSet, readTicket, ticketIdOf } from './pipeline-store';

type Params = Record<string, unknown>;

/** Where each tool takes the path that the gate judges; what else a call carries means nothing to the tool. */
const FILE_TOOLS = new Map<string, (params: Params) => unknown>([
  ['write', pathOf],
  ['edit', pathOf],
  ['delete', ({ path }) => path],
  // Where the file comes from.
  ['move', ({ from }) => from],
  ['copy', ({ from }) => from],
]);

/** These stand between the agent and every change of the project, in their order. */
export const PRE_STEPS = ['2_skill', '3_memory', '4_preflight', '1_lock'] as const;

const STEP_CN = {
  '2_skill': '技能加载',
  '3_memory': '读记忆',
  '4_preflight': '侦察+预案',
  '1_lock': '开工锁',
};

const SEE_PROGRESS = '调 `pipeline_status` 看进度（这一步同时点亮第 1、2 站）';
const STEP_HINT = {
  '2_skill': SEE_PROGRESS,
  '3_memory': SEE_PROGRESS,
  '4_preflight':
    '调 `pipeline_preflight(file:"要改的文件", symbol:"要改的函数")` 查影响面 → 在对话里写三问九项 → 写进 `.3qa.md` → 调 `pipeline_step_done(step:"4_preflight", evidence:"...")`',
  '1_lock': '调 `pipeline_step_done(step:"1_lock", files:["要改的文件"], evidence:"...")` 声明改动范围',
};

/** Plans and the day's change log are written on the way through the stations. */
const PIPELINE_ARTIFACT_RE = /(?:\.3qa|(?:^|[\\/])(?:变更日志-)?\d{4}-\d\d-\d\d)\.md$/i;

export interface GateVerdict {
  blocked: boolean;
  /** Why the call may pass. */
  notProgramming?: true;
  fastMode?: true;
  noWorkspace?: true;
  artifact?: true;
  pwshReadonly?: true;
  /** Which rule took the command for a reading one. */
  why?: string;
  code?: string;
  /** Keys of the stations still to be done. */
  missing?: string[];
  retryable?: boolean;
  /** For the model. */
  reason?: string;
}

interface Call {
  workspaceDir: string;
  sessionId: string;
  taskId?: string;
  presetId: string;
  fastMode: boolean;
}

/** The conversations in which the agent writes programs. */
const PROGRAMMING = 'minimal';

export function checkGate(toolName: string, params: Params, ctx: Call): GateVerdict {
  const isShell = toolName === 'pwsh';
  const targetOf = FILE_TOOLS.get(toolName);
  if (!isShell && !targetOf) return { blocked: false };
  if (ctx.presetId.trim() !== PROGRAMMING) return { blocked: false, notProgramming: true };
  if (ctx.fastMode) return { blocked: false, fastMode: true };
  const root = ctx.workspaceDir.trim();
  // One that was renamed away has no ticket: the tools themselves say what is wrong.
  if (!isFolder(root)) return { blocked: false, noWorkspace: true };

  let action = '改文件';
  if (!targetOf) {
    const { writes, reason, word } = _pwshWrites(String(params['command'] || params['cmd'] || ''));
    if (!writes) return { blocked: false, pwshReadonly: true, why: reason };
    action = `用 pwsh 写文件（命令里的「${word}」算写操作）`;
  } else if (PIPELINE_ARTIFACT_RE.test(String(targetOf(params) ?? '')))
    return { blocked: false, artifact: true };

  const done = doneSet(readTicket(root, ticketIdOf(ctx)));
  const missing = PRE_STEPS.filter(key => !done.has(key));
  if (missing.length === 0) return { blocked: false };
  return {
    blocked: true,
    code: 'PIPELINE_PRECONDITION',
    missing,
    retryable: true,
    reason: wordRefusal(action, missing),
  };
}

const wordRefusal = (action: string, missing: readonly (keyof typeof STEP_CN)[]) =>
  `🔴 **被编程流水线拦住**：前 4 站没走完，不能现在就${action}。

**还缺这几站**：
${missing.map(key => `· 「${STEP_CN[key]}」 → ${STEP_HINT[key]}`).join('\n')}

**注意**：用 \`pwsh\` 写文件同样被拦（\`Set-Content\` / \`>\` 重定向 / \`New-Item\` 都算写操作）——**不要换工具绕过**，照流程把站补完。`;

/** Nothing may follow that the command could feed or start. */
const READING =
  /^(?!.*[;&|>\r\n])\s*(?:git\s+(?:status|diff|log|show|branch|remote|rev-parse|ls-files)|ls|dir|cat|type|head|tail|grep|findstr|Select-String|Get-ChildItem|Test-Path|Resolve-Path|Get-Content|node\s+--check|python\s+-c\s*["'][^"']*\b(?:print|json\.loads))\b/is;

/** The first that fits decides. They would rather refuse a command that only reads: the agent then rewords it. */
const COMMAND_RULES = [
  { reason: 'readonly-cmd', writes: false, pattern: READING },
  { reason: 'redirect', writes: true, pattern: /(?<!\d)>{1,2}\s*["']?[.\p{L}\d_\\/]/u },
  {
    reason: 'write-cmdlet',
    writes: true,
    pattern:
      /\b(?:(?:Set|Add)-Content|Out-File|(?:New|Remove|Move|Copy|Rename)-Item|(?:New|Set)-ItemProperty|Export-Csv|tee|touch|mkdir|md|rmdir|del|erase|copy|xcopy|robocopy|mv|cp|rm)\b/i,
  },
  {
    reason: 'git-write',
    writes: true,
    pattern:
      /git\s+(?:commit|push|add|reset|checkout|merge|rebase|revert|restore|switch|clean|stash(?!\s+(?:list|show)\b))\b/i,
  },
  { reason: 'pkg-install', writes: true, pattern: /(?:p?npm|yarn)\s+(?:i|install|add|remove|uninstall)\b/i },
];

/** Whether a command line writes, and by which of its words. A program that writes on its own is let through. */
export function _pwshWrites(command: string): { writes: boolean; reason: string; word?: string } {
  for (const { pattern, writes, reason } of COMMAND_RULES) {
    const [found] = pattern.exec(command) ?? [];
    if (found !== undefined) return { writes, reason, ...(writes && { word: found.trim() }) };
  }
  return { writes: false, reason: 'unknown-allow' };
}
