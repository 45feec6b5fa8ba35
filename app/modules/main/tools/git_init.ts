// The tool that puts a project under version control, once the user has agreed.
import { messageOf } from '../../../common/error-text';
import type { ToolContext, ToolSchema } from '../../../common/tool-types';
import { type Created, findGit, initRepo } from '../brain/git/brain-git-guard';
import { findRepo, NO_GIT } from '../brain/git/repository';
import { hasGate, installHook } from '../pipeline/pipeline-scaffold';

const schema: ToolSchema = {
  name: 'git_init',
  description:
    '给当前项目建 Git 仓库（当 `git_status` 显示"不是仓库"时需要）。**必须先问用户同意再调**（传 confirmed:true），因为会往项目里写 .gitignore 并做首次提交。',
  parameters: {
    type: 'object',
    properties: {
      confirmed: { type: 'boolean', description: '必须是 true —— 代表你已经问过用户并得到同意。' },
    },
    required: ['confirmed'],
  },
};

async function run({ confirmed }: { confirmed?: unknown } = {}, ctx: Partial<ToolContext> = {}) {
  const fail = (error: string) => ({ success: false, error });
  if (confirmed !== true) return fail(NOT_AGREED);
  const root = (ctx.workspaceDir ?? '').trim();
  if (!root) return fail('拿不到工作区目录，没法建库。请先在左下角「产物目录」选文件夹。');
  try {
    const gitCmd = await findGit();
    if (!gitCmd) return fail(`没有建库：${NO_GIT}`);
    const { isRepo, problem } = await findRepo(root, gitCmd);
    if (problem) return fail(`没有建库：${problem}`);
    if (isRepo) {
      const output = '这个项目已经是 Git 仓库了，不用重复建。用 `git_status` 看当前状态。';
      return { success: true, output, alreadyRepo: true };
    }
    const result = await initRepo(root, gitCmd);
    if (!result.ok) return fail('建库失败: init-failed');
    // The project got its gate while it had no repository to put the hook in.
    if (hasGate(root)) installHook(root);
    return { success: true, output: wordCreated(result), initialized: true };
  } catch (error) {
    return fail(`建库异常: ${messageOf(error)}`);
  }
}

export default { schema, run };

const NOT_AGREED =
  '🔴 建仓会往项目里写 `.gitignore` 并做首次提交 —— **必须先问用户同意**，得到同意后传 `confirmed:true` 再调。';
const wordCreated = ({ committed, commitError }: Created) =>
  `✅ **已建好 Git 仓库**（含 \`.gitignore\`${committed ? ' 与首次提交' : `；⚠️ 首次提交没有完成：${commitError}`}）
现在可以用 \`git_status\` 看状态，改完之后 \`git_commit\` 提交。`;
