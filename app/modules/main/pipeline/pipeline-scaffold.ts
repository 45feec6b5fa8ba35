// Lays down what a project needs for coding tasks: the brain's files to be filled, the commit gate and the git hook that
// runs it. What the user has is never overwritten, and no failure stops the conversation.
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { findKitFile, inEveryRoot } from '../brain/kit';
import type * as brainTemplates from '../brain/templates/brain-templates';
import { chosenUserBrainDir } from '../brain/user-brain';
import { makeFolder } from '../files/make-folder';
import { replaceFileSync } from '../files/replace-file';
import { repositoryAbove } from '../files/repository-above';

export interface HookResult {
  ok: boolean;
  status?: 'no-git' | 'installed' | 'updated' | 'conflict';
  note?: string;
  error?: string;
}

export interface Scaffolded {
  ok: boolean;
  /** What was written, skipped because it was there, and not managed: for people to read. */
  created: string[];
  skipped: string[];
  errors: string[];
  /** None when nothing was laid down at all. */
  hook: HookResult | null;
  note?: string;
}

const PROJECT_FILES = [
  { path: '.vqr/preflight.md', template: 'PREFLIGHT_TPL', heading: '# 本项目预案' },
  { path: '.vqr/selfcheck.md', template: 'SELFCHECK_TPL', heading: '# 本项目自检' },
  { path: '.vqr/assertions/README.md', template: 'ASSERTIONS_README_TPL', heading: '# 断言说明' },
  { path: '.vqr/memory/L3-project.md', template: 'MEMORY_TPL', heading: '# 项目记忆' },
  { path: '.vqr/memory/L4-rules.md', template: 'RULES_TPL', heading: '# 项目铁律' },
] as const;

const GATE = '.vqr/gate/precommit-check.py';
export const hasGate = (root: string): boolean => existsSync(join(root, GATE));

export function scaffold(root: string): Scaffolded {
  const result: Scaffolded = { ok: true, created: [], skipped: [], errors: [], hook: null };
  if (!root) return { ...result, ok: false, errors: ['拿不到项目目录'] };
  // The templates are files of their own, which a damaged installation may lack.
  const templates = attempt(
    () => require('../brain/templates/brain-templates') as Partial<typeof brainTemplates>,
  );
  if (!templates) return { ...result, ok: false, errors: ['模板文件不可用（安装包不完整）'] };
  try {
    layUserFiles(templates, result);
    for (const { path, template, heading } of PROJECT_FILES) {
      writeIfAbsent(join(root, path), templates[template] ?? `${heading}\n\n`, `🏗 ${path}`, result);
    }
    layGate(root, result);
    result.hook = installHook(root);
  } catch (error) {
    result.errors.push(`铺骨架异常: ${messageOf(error)}`);
  }
  return { ...result, ok: result.errors.length === 0 };
}

function layUserFiles({ USER_GLOBAL_TPL = {} }: Partial<typeof brainTemplates>, result: Scaffolded): void {
  const folder = chosenUserBrainDir();
  if (!folder) {
    result.note = '用户全局层目录不可用（非桌面环境），已跳过 G-*.md';
    return;
  }
  for (const [name, text] of Object.entries(USER_GLOBAL_TPL)) {
    writeIfAbsent(join(folder, name), text, `🌐 ${name}`, result);
  }
}

function writeIfAbsent(file: string, text: string, label: string, { created, skipped, errors }: Scaffolded) {
  if (existsSync(file)) {
    skipped.push(label);
    return;
  }
  try {
    write(file, text);
    created.push(label);
  } catch (error) {
    errors.push(`${label}: ${messageOf(error, '写入失败')}`);
  }
}

function write(file: string, content: string | Buffer): void {
  makeFolder(dirname(file));
  replaceFileSync(file, content);
}

/** Unlike the brain's files, the gate belongs to the program: the project's copy follows it. */
function layGate(root: string, { created, skipped, errors }: Scaffolded): void {
  const source = findKitFile('precommit-check.py', inEveryRoot('ai/brain-kit'));
  if (!source) {
    errors.push('找不到 ai/brain-kit/precommit-check.py（闸门本体缺失）');
    return;
  }
  try {
    const copy = join(root, GATE);
    const isNew = !existsSync(copy);
    const script = readFileSync(source);
    if (attempt(() => readFileSync(copy))?.equals(script)) {
      skipped.push(`🏗 ${GATE}`);
      return;
    }
    write(copy, script);
    created.push(isNew ? `🏗 ${GATE}` : `🏗 ${GATE}（已升级）`);
  } catch (error) {
    errors.push(`闸门本体: ${messageOf(error)}`);
  }
}

const MARKER = 'VQR 编程模式 · 提交闸门';

/** It names itself below the first line. Further down, users have taken its commands over into a hook of theirs. */
const isOwnHook = (text: string) => text.split('\n')[1]?.includes(MARKER) === true;

/** In words of the shell; Git's own takes forward slashes on Windows, too. */
function userBrainLine(): string {
  const folder = chosenUserBrainDir()?.replaceAll(sep, '/').replaceAll("'", "'\\''");
  return folder ? `\n# 你的全局断言（G-assertions.md）\nexport VQR_USER_BRAIN='${folder}'\n` : '';
}

const hookScript = () => `#!/bin/sh
# 🍞 ${MARKER}（自动生成，请勿手改）
# 检查脚本：${GATE}
# 写入模块：pipeline-scaffold

# 中文 Windows 的控制台不是 UTF-8：不设这一项，闸门一输出 emoji 就会报错。
PYTHONIOENCODING=utf-8
export PYTHONIOENCODING
${userBrainLine()}
if [ ! -f ${GATE} ]; then
  echo "[闸门] 找不到 ${GATE}，跳过检查（放行）"
  exit 0
fi

# Windows 的 python 可能只是应用商店的占位程序：真能运行、且是 Python 3 的才算。
for python in python python3 py; do
  if "$python" -c "import sys; sys.exit(sys.version_info[0] < 3)" >/dev/null 2>&1; then
    "$python" ${GATE}
    exit $?
  fi
done

echo "[闸门] 找不到 python，跳过检查（放行）"
exit 0
`;

/** The repository's own hooks, and those that git runs: other tools lead it to theirs, and it runs no others then. */
function hookFolders(root: string): { own: string; used: string } {
  const args = ['-C', root, 'rev-parse', '--git-common-dir', '--git-path', 'hooks'];
  const { status, stdout } = spawnSync('git', args, { encoding: 'utf8', timeout: 5000, windowsHide: true });
  // Linked work trees share the folder of their repository, and a submodule's lies in the outer one.
  const [common, hooks] = status === 0 ? stdout.split(/\r?\n/) : [];
  const own = resolve(root, common || '.git', 'hooks');
  return { own, used: hooks ? resolve(root, hooks) : own };
}

const elsewhere = (hooks: string) =>
  `这个项目的 Git 只运行 ${hooks} 里的钩子（core.hooksPath，常见于 husky），闸门没有生效。`;
const foreign = '这个项目已有自己的 pre-commit 钩子，没有覆盖它。';

export function installHook(root: string): HookResult {
  try {
    if (!existsSync(join(root, '.git'))) {
      const top = repositoryAbove(root);
      return { ok: true, status: 'no-git', note: top ? belowTop(top) : NO_REPOSITORY };
    }
    const { own, used } = hookFolders(root);
    mkdirSync(own, { recursive: true });
    const file = join(own, 'pre-commit');
    if (used !== own) return layBeside(root, file, elsewhere(used));
    if (!existsSync(file)) {
      replaceFileSync(file, hookScript());
      attempt(() => chmodSync(file, 0o755));
      return { ok: true, status: 'installed' };
    }
    if (isOwnHook(attempt(() => readFileSync(file, 'utf8'), ''))) {
      replaceFileSync(file, hookScript());
      return { ok: true, status: 'updated' };
    }
    return layBeside(root, file, foreign);
  } catch (error) {
    return { ok: false, error: `装钩子失败: ${messageOf(error)}` };
  }
}

const NO_REPOSITORY = '还没建 Git 仓库，钩子未装（建库后再调一次即可）';
const belowTop = (top: string) =>
  `这个项目在 Git 仓库 ${top} 的子文件夹里，钩子未装：Git 只在仓库顶层运行钩子。用 \`git_commit\` 提交时断言照样检查。`;

/** For the user to take over: what is there stays in force. */
function layBeside(root: string, hook: string, reason: string): HookResult {
  const copy = `${hook}.vqr`;
  replaceFileSync(copy, hookScript());
  const inside = relative(root, copy).replaceAll(sep, '/');
  const place = inside.startsWith('.git/') ? inside : copy;
  const note = `${reason}已另存为 ${place} —— 需要的话手动把里面的命令合并进去。`;
  return { ok: true, status: 'conflict', note };
}
