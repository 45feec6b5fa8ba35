// The tool that tells whether the project is under version control, and what is not committed yet.
import type { ToolContext, ToolSchema } from '../../../common/tool-types';
import { findRepo } from '../brain/git/repository';
import { readGit } from '../brain/git/run-git';

const schema: ToolSchema = {
  name: 'git_status',
  description:
    '查当前项目的 Git 状态：是不是 git 仓库、当前分支、有多少未提交改动、最近几次提交。**开始一个任务前先调它** —— 知道有没有版本控制，才能判断"改崩了能不能回滚"。纯读取，不改任何东西。',
  parameters: {
    type: 'object',
    properties: {
      log_limit: { type: 'number', description: '（可选）返回最近几次提交，默认 5，最多 20。' },
    },
  },
};

const TIMEOUT_MS = 15_000;
const LISTED_CHANGES = 15;

async function run({ log_limit }: { log_limit?: unknown } = {}, ctx: Partial<ToolContext> = {}) {
  const rootPath = (ctx.workspaceDir ?? '').trim();
  if (!rootPath) {
    return { success: false, error: '拿不到工作区目录。请先在左下角「产物目录」选一个文件夹。' };
  }
  const read = async (...args: string[]) => (await readGit(rootPath, args, TIMEOUT_MS)) ?? '';
  const linesOf = (listing: string) => listing.split(/\r?\n/).filter(line => line.trim());

  const { isRepo, problem } = await findRepo(rootPath);
  if (problem) return { success: false, error: `读不到 Git 状态：${problem}` };
  if (!isRepo) {
    return {
      success: true,
      output: [`📍 项目：${rootPath}`, '', ...NO_REPOSITORY].join('\n'),
      isRepo: false,
      rootPath,
    };
  }
  const limit = Math.min(Math.max(Math.trunc(Number(log_limit)) || 5, 1), 20);
  const branch = (await read('rev-parse', '--abbrev-ref', 'HEAD')).trim() || '(未知)';
  const listing = await readGit(rootPath, ['status', '--porcelain'], TIMEOUT_MS);
  const changes = linesOf(listing ?? '');
  const commits = linesOf(await read('log', '--oneline', '-n', String(limit)));
  const output = [
    `📍 项目：${rootPath}`,
    `⎇ 分支：**${branch}**`,
    listing === null
      ? '📝 未提交改动：**读不到**（git status 失败或超时）—— **不代表没有改动**'
      : `📝 未提交改动：**${changes.length} 个文件**${changes.length ? '' : '（干净）'}`,
    ...list(changes),
    ...(changes.some(isUnmerged) ? ['', IN_CONFLICT] : []),
    '',
    ...(commits.length ? ['**最近提交**：', ...commits.map(indent)] : ['（还没有任何提交）\n']),
  ].join('\n');
  const changedCount = listing === null ? null : changes.length;
  return { success: true, output, isRepo: true, rootPath, branch, changedCount };
}

export default { schema, run };

const NO_REPOSITORY = [
  '⚠️ **这个项目还不是 Git 仓库** —— 意味着：',
  '· 改坏了**没法回滚**',
  '· 第 11 站「闸门提交」走不了（流水线会卡在倒数第二站）',
  '',
  '👉 **下一步**：先问用户「要不要帮你把项目建进 Git？」，同意后调 `git_init(confirmed:true)`。',
];

const isUnmerged = (line: string) => /^(?:DD|AA|U.|.U) /.test(line);
const IN_CONFLICT =
  '⚠️ **有冲突还没解决**（上面标 UU、AA 等的文件）：先改好内容、删掉 <<<<<<< 这类标记，再提交。要放弃就用 `git merge --abort`（变基用 `git rebase --abort`）。';

const indent = (line: string) => `  ${line}`;

function list(changes: string[]): string[] {
  if (changes.length === 0) return [];
  const more = changes.length - LISTED_CHANGES;
  return ['', ...changes.slice(0, LISTED_CHANGES).map(indent), ...(more > 0 ? [`  …还有 ${more} 个`] : [])];
}
