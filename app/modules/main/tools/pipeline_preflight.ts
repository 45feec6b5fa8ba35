// The tool that lists, before a change, which files depend on the one to be changed: those that an interface change
// breaks in full, looser links in part, mere mentions as a number.
import { messageOf } from '../../../common/error-text';
import type { ToolContext } from '../../../common/tool-types';
import {
  CODE_EXT,
  fileOf,
  findScanner,
  type ImpactItem,
  itemsOf,
  kindOf as linkKindOf,
} from '../brain/impact-scanner';
import { workspaceFault } from '../permissions/workspace-fault';

const MAX_ITEMS = 500;
const MAX_COUPLED = 15;

const schema = {
  name: 'pipeline_preflight',
  description:
    '【改代码前必查】改这个文件/这个函数会影响谁？返回引用方清单（按危险程度排序）。每次改代码之前先跑它 —— 这是防止“改一处炸多处”的唯一防线。只读，不改任何状态。',
  parameters: {
    type: 'object',
    properties: {
      file: { type: 'string', description: '要改的文件（相对工作区的路径，或只写文件名）' },
      symbol: { type: 'string', description: '要改的函数/类名（可选）。给了就只列跟它有关的引用方' },
      depth: { type: 'number', description: '往外追几层间接引用，1～3，默认 1（只看直接引用方）' },
    },
    required: ['file'],
  },
} as const;

interface Params {
  file?: unknown;
  symbol?: unknown;
  depth?: unknown;
}

async function run(params: Params, ctx?: Partial<ToolContext>) {
  const root = textOf(ctx?.workspaceDir);
  if (!root) return failure('拿不到工作区目录，没法扫描。请先在左下角「产物目录」选文件夹。');
  const fault = workspaceFault(root);
  if (fault) return failure(fault);
  const file = textOf(params.file);
  if (!file) return failure('必须给 file 参数（要改哪个文件）');
  const scanner = findScanner();
  if (!scanner) return failure('影响面扫描器不可用（ai/server/anomaly-scanner 找不到）');

  const symbol = textOf(params.symbol);
  const question = { depth: depthOf(params.depth), maxItems: MAX_ITEMS, symbol };
  try {
    await scanner.prepare(root, file, question);
    const answer = scanner.ask(root, file, question);
    const { ok, error, reason } = (answer ?? {}) as { ok?: unknown; error?: unknown; reason?: unknown };
    if (ok === false) return failure(`影响面扫描失败: ${error || reason || '未知'}`);
    return report(file, symbol, itemsOf(answer));
  } catch (error) {
    return failure(`影响面扫描失败: ${messageOf(error)}`);
  }
}

export default { schema, run };

const textOf = (value: unknown) => String(value ?? '').trim();
const failure = (error: string) => ({ success: false as const, error });

const depthOf = (value: unknown) => Math.min(3, Math.max(1, Number(value) || 1));

type Bucket = 'require' | 'coupled' | 'log';

function report(file: string, symbol: string, items: readonly (ImpactItem | string)[]) {
  if (items.length === 0) {
    const reason = symbol ? '别的文件没有用到它' : '可能是入口文件、新文件，或只被动态加载';
    const subject = symbol ? `「${file}」里的 ${symbol} ` : `「${file}」`;
    const output = `${subject}**没有找到引用方**（${reason}）。\n可以继续，但改完仍要自己验证。`;
    return { success: true as const, output, count: 0 };
  }
  const buckets: Record<Bucket, string[]> = { require: [], coupled: [], log: [] };
  for (const item of items)
    buckets[kindOf(item)].push((typeof item === 'string' ? item : fileOf(item)) || '?');

  const { require, coupled, log } = buckets;
  const shown = require.length + Math.min(coupled.length, MAX_COUPLED);
  const refs = [...require, ...coupled].map(path => path.replaceAll('\\', '/'));
  return {
    success: true as const,
    output: [
      `**「${file}」的影响面：共 ${items.length} 处**${symbol ? `（已按符号 ${symbol} 收敛）` : ''}`,
      `其中真正要看的 **${shown} 处**，其余 ${log.length} 处是文档提及（已省略）`,
      '',
      ...sections(buckets),
      '',
      '👉 **重点确认 🔴 那几条**：改接口/改函数签名，它们会不会因此坏掉？',
    ].join('\n'),
    count: items.length,
    refs: [...new Set(refs)],
    breakdown: { require: require.length, coupled: coupled.length, log: log.length, shown },
  };
}

/** How dangerous a change is for the file. Documents and settings only count, whatever links them. */
function kindOf(item: ImpactItem | string): Bucket {
  if (typeof item === 'string') return CODE_EXT.test(item) ? 'require' : 'log';
  const kind = linkKindOf(item);
  if (/coupl|link/.test(kind)) return 'coupled';
  if (!CODE_EXT.test(fileOf(item))) return 'log';
  return /require|import|depends/.test(kind) ? 'require' : 'coupled';
}

function* sections({ require, coupled, log }: Record<Bucket, string[]>) {
  const listed = (path: string) => `  · ${path}`;
  if (require.length > 0) {
    yield `### 🔴 代码依赖 ${require.length} 处**（改接口/函数签名必炸，逐个确认）**`;
    yield* require.map(listed);
  }
  if (coupled.length > 0) {
    yield '';
    yield `### 🟡 面包屑声明的联动 ${coupled.length} 处（可能需同步，看一眼）`;
    yield* coupled.slice(0, MAX_COUPLED).map(listed);
    if (coupled.length > MAX_COUPLED) yield `  …另有 ${coupled.length - MAX_COUPLED} 处未列`;
  }
  if (log.length > 0) {
    yield '';
    yield `### ⚪ 另有 ${log.length} 处**文档/日志提及**（跟本次改动无直接关系，已省略）`;
    yield '  （如果需要看具体哪些文件，传 `depth:2` 或直接 grep）';
  }
}
