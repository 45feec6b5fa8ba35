// The tool that commits a coding task's work: the only commit that the pipeline's station for it accepts.
import { messageOf } from '../../../common/error-text';
import type { ToolContext, ToolSchema } from '../../../common/tool-types';
import { commit } from '../brain/git/brain-git-ops';
import { findRepo } from '../brain/git/repository';
import { BEFORE_COMMIT } from '../pipeline/commit-check';
import { doneSet, ensureTicket, readTicket, ticketIdOf, writeTicket } from '../pipeline/pipeline-store';

const schema: ToolSchema = {
  name: 'git_commit',
  description:
    '提交当前改动（第 11 站「闸门提交」用它）。**提交前必须先完成第 7 站「自检」和第 8 站「变更日志」**，否则会被直接拒绝。这不是建议——是硬闸门，绕不过去（用 pwsh 跑 git commit 不算数，流水线不认）。',
  parameters: {
    type: 'object',
    properties: {
      message: {
        type: 'string',
        description: '提交信息。写清这次改了什么、为什么改。不要写"更新"这种废话。',
      },
      files: {
        type: 'array',
        items: { type: 'string' },
        description: '（可选）只提交这些文件（相对路径）。不传 = 提交全部改动。',
      },
    },
    required: ['message'],
  },
};

interface Params {
  message?: unknown;
  files?: unknown;
}

const fail = (error: string, more = {}) => ({ success: false, error, ...more });

async function run(params: Params = {}, ctx: Partial<ToolContext> = {}) {
  const message = String(params.message ?? '').trim();
  if (message.length < 4) return fail(`提交信息太短（"${message}"）。要写清这次改了什么。`);
  const root = (ctx.workspaceDir ?? '').trim();
  if (!root) return fail('拿不到工作区目录，没法提交。请先在左下角「产物目录」选文件夹。');
  const sessionId = ticketIdOf(ctx);
  const done = doneSet(readTicket(root, sessionId));
  const missing = BEFORE_COMMIT.filter(({ key }) => !done.has(key));
  if (missing.length > 0) return refuse(missing);
  try {
    const { isRepo, problem = NO_REPOSITORY } = await findRepo(root);
    if (!isRepo) return fail(problem);
    const options = { manual: false, asksGate: true, isCancelled: ctx.isCancelled };
    const result = await commit(root, { message, files: params.files, ...options });
    if (!result.ok) return fail(`提交失败: ${result.error || '未知原因'}`);

    const sha = result.hash.slice(0, 8);
    const _last_git_commit = { sha: sha || '(unknown)', message, at: new Date().toISOString() };
    writeTicket(root, sessionId, Object.assign(ensureTicket(root, sessionId), { _last_git_commit }));
    // The last line of git's statistics is their sum.
    return success(sha, message, result.committed - 1);
  } catch (error) {
    return fail(`提交异常: ${messageOf(error)}`);
  }
}

export default { schema, run };

function refuse(missing: typeof BEFORE_COMMIT) {
  const [next] = missing;
  const error = [
    '🔴 **被提交闸门拦住**：还差这几站没做，不能提交。',
    '',
    ...missing.map(({ name, hint }) => `· 「${name}」 —— ${hint}`),
    '',
    `做完后调 \`pipeline_step_done\`(step:"${next!.key}", evidence:"...") 再回来提交。`,
    '⚠️ **用 pwsh 直接跑 git commit 不算数** —— 流水线不认，第 11 站仍然空着。',
  ].join('\n');
  return fail(error, { gateBlocked: true, missingSteps: missing.map(({ key }) => key) });
}

const NO_REPOSITORY = `🔴 这个项目不是 Git 仓库，没法提交。
先调 \`git_init(confirmed:true)\` 建库（记得先问用户同意）。`;

function success(sha: string, message: string, files: number) {
  const output = [
    `✅ **已提交**${sha && ` \`${sha}\``}`,
    `信息：${message}`,
    ...(files > 0 ? [`文件：${files} 个`] : []),
    '',
    '👉 下一步：调 `pipeline_step_done`(step:"11_commit", evidence:"...") 标记第 11 站完成。',
  ].join('\n');
  return { success: true, output, committed: true, sha, message };
}
