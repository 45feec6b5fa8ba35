// The tool that settles what the agent has learned: one line in the brain file where it belongs.
import { existsSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { chinaDate } from '../../../common/china-date';
import { messageOf } from '../../../common/error-text';
import type { ToolContext } from '../../../common/tool-types';
import { findKitModule, inEveryRoot } from '../brain/kit';
import { chosenUserBrainDir } from '../brain/user-brain';
import { makeFolder } from '../files/make-folder';
import { overwriteFileSync } from '../files/replace-file';
import { wayInside } from '../files/way-inside';
import { workspaceFault } from '../permissions/workspace-fault';
import {
  type Failure,
  LAYERS,
  listTargets,
  resolveTarget,
  type Target,
  TYPES,
} from '../pipeline/sediment-targets';

const schema = {
  name: 'sediment',
  description: [
    '把这次学到的东西**落到文件里**（第 10 站「规则生长」用）。调用前先问自己两个问题：',
    '① **换个项目还需要吗？** 需要 → layer:"user"；只有这个项目用 → layer:"project"。',
    '② **机器能判吗？** 能（如「改了 X 必须同步改 Y」）→ type:"assertion"，进闸门，以后违反就拦；不能（如「改配置前先备份」）→ type:"rule"，进记忆，软提醒。',
    '拿不准 → type:"observation"，先记进唯一的观察池，以后再整理。同样的内容不会重复写。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      type: {
        type: 'string',
        enum: TYPES,
        description:
          'rule=规矩/教训；assertion=机器能判的规矩（进闸门）；preflight=改之前要想到的；selfcheck=改完要检查的；observation=拿不准，先记着',
      },
      layer: {
        type: 'string',
        enum: LAYERS,
        description:
          'user=每个项目都适用，存进用户全局大脑；project=只适用于本项目。默认：observation 是 user，其余是 project（observation 不看这一项）',
      },
      content: {
        type: 'string',
        description:
          '要沉淀的那一句话，具体、可执行，至少 4 个字符。rule 写通顺的一句话就行；**assertion 必须用三种句式之一**：改了 `src/api/**` → 必须同步 `src/api/types.js`；`src/api/**.js` 必须含 `authRequired`；`src/**` 禁止出现 `eval(`',
      },
      source: { type: 'string', description: '来源（日期或任务名），只取前 20 个字符，默认「AI 沉淀」' },
    },
    required: ['type', 'content'],
  },
} as const;

interface Request {
  rootPath?: string;
  userRoot?: string;
  layer?: unknown;
  type?: unknown;
  content?: unknown;
  source?: unknown;
}

type Written = Target & { added: boolean; duplicated?: true };

function run(params: Omit<Request, 'rootPath' | 'userRoot'>, ctx?: Partial<ToolContext>) {
  const rootPath = ctx?.workspaceDir?.trim();
  if (!rootPath) {
    return { success: false, error: '拿不到工作区目录，没法沉淀。请先在左下角「产物目录」选文件夹。' };
  }
  const fault = workspaceFault(rootPath);
  if (fault) return { success: false, error: fault };
  const type = wordOf(params.type);
  const layer = params.layer || (type === 'observation' ? 'user' : 'project');
  const result = _write({ ...params, rootPath, type, layer });
  if (!result.ok) {
    const legal = result.legal ? `\n\n${result.legal}` : '';
    return { success: false, error: `🔴 沉淀失败：${result.error}${legal}` };
  }

  const { file, title, note, added } = result;
  const shown = wayInside(rootPath, file)?.replaceAll('\\', '/') ?? file;
  if (!added) {
    return { success: true, output: `✅ 这条已经记过了（${title}），没有重复写。\n文件：${shown}`, added };
  }
  const remark = note ? `\n💡 ${note}\n` : '';
  const warning = type === 'assertion' ? `\n${GATE_NOTE}` : '';
  return {
    success: true,
    output: `✅ 已沉淀到「${title}」\n文件：${shown}\n${remark}${warning}`,
    added,
    file,
  };
}

export default { schema, run };
export { LAYERS as _LAYERS, listTargets as _listTargets, resolveTarget as _resolveTarget, TYPES as _TYPES };

const GATE_NOTE = '🔒 这是一条**闸门断言** —— 以后提交时机器会自动检查，违反就拦。';

/**
 * An entry takes one line: whatever stood on a second one would be an entry that nobody has checked. A backslash before
 * a backtick comes along from the examples, as they are shown here.
 */
const lineOf = (value: unknown) =>
  String(value ?? '')
    .replaceAll('\\`', '`')
    .split(/[\r\n\u2028\u2029]+/)
    .map(part => part.trim())
    .join(' ')
    .trim();
const wordOf = (value: unknown) => lineOf(value).toLowerCase();

const ASSERT_HOWTO = `

**断言必须写成下面三种句式之一**（否则机器解析不出来 = 等于没写）：
① 文件联动：\`改了 \\\`src/api/**\\\` → 必须同步 \\\`src/api/types.js\\\`\`
② 必须含：  \`\\\`src/api/**.js\\\` 必须含 \\\`authRequired\\\`\`
③ 禁止出现：\`\\\`src/**\\\` 禁止出现 \\\`eval(\\\`\`
⚠️ **反引号和箭头都不能省** —— 机器靠它们切分「改什么」和「必须做什么」。`;

export function _write(request: Request): Written | Failure {
  const [layer, type] = [wordOf(request.layer), wordOf(request.type)];
  const [content, rootPath] = [lineOf(request.content), request.rootPath?.trim()];
  if (!content) return { ok: false, error: 'content 必填（要沉淀的内容不能为空）' };
  if (content.length < 4) return { ok: false, error: '内容太短（至少 4 个字符）' };
  if (!rootPath) return { ok: false, error: '拿不到项目目录（请先选工作区）' };
  if (type === 'assertion' && !isJudgeable(content)) {
    return { ok: false, error: `这条**机器读不懂**，写进去也是死的（不会拦任何提交）${ASSERT_HOWTO}` };
  }
  const target = resolveTarget(rootPath, request.userRoot || chosenUserBrainDir(), layer, type);
  if (!target.ok) return target;
  try {
    return addEntry(target, content, lineOf(request.source) || 'AI 沉淀');
  } catch (error) {
    return { ok: false, error: `写入失败：${messageOf(error)}`, file: target.file };
  }
}

let parseLine: ((line: string) => unknown) | null | undefined;

/** Without the runner every sentence passes. */
function isJudgeable(content: string): boolean {
  if (parseLine === undefined) {
    const runner = findKitModule('assertions-runner', inEveryRoot('ai/brain-kit'), module =>
      Boolean(module.parseLine),
    );
    parseLine = runner?.parseLine ?? null;
  }
  return parseLine === null || Boolean(parseLine(`- ${content}`));
}

function addEntry(target: Target, content: string, source: string): Written {
  const { file } = target;
  makeFolder(dirname(file));
  // As bytes, which stay what they are in whatever encoding. A file that can't be read fails: it isn't empty.
  const stored = existsSync(file) ? readFileSync(file) : Buffer.alloc(0);
  const text = stored.toString('utf8');
  const key = keyOf(content);
  if (key && existingKeys(text).has(key)) {
    return { ...target, added: false, duplicated: true, note: '这条已经记过了，没有重复写' };
  }
  const gap = text && !text.endsWith('\n') ? '\n' : '';
  // Readers find the end of the remark by its parenthesis.
  const remark = `（${chinaDate()}，${source.replaceAll('）', ')').slice(0, 20)}）`;
  overwriteFileSync(file, Buffer.concat([stored, Buffer.from(`${gap}- ${content}${remark}\n`)]));
  return { ...target, added: true };
}

const withoutMarks = (line: string) => line.replace(/^[\s\-*+>|#.]+/, '').trim();

/** What two entries must share to be the same. */
const keyOf = (content: string) => withoutMarks(content).slice(0, 60);

const existingKeys = (text: string) =>
  new Set(text.split(/\r?\n/).map(line => keyOf(line.replace(/（\d{4}-\d\d-\d\d[^）]*）\s*$/, ''))));
