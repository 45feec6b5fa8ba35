// For developers: compares a tool before and after its move into the definition kit, to find what others may miss.
import { SDK_MARK } from './tool-sdk';

interface ToolLike {
  schema?: { parameters?: { properties?: object } };
  /** The text of the tool's module, attached by whoever compares. */
  __source?: string;
  [member: string]: unknown;
}

/** Fields of results that the cloud service or other modules read. */
const RESULT_KEYS = [
  'path',
  'content',
  'results',
  'entries',
  'files',
  'matches',
  'stdout',
  'stderr',
  'exitCode',
  'base64',
  'mime',
  'type',
  'status',
  'cwd',
  'sandboxDir',
  'bytes',
  'replaced',
  'note',
  'total',
  'capped',
  'truncated',
  'error',
];

const NOTE = '静态推断（扫源码），**请再用真调确认**：喂真参数跑一次，看消费方能否解析';

export function checkMigration(oldTool?: ToolLike, newTool?: ToolLike) {
  const before = featuresOf(oldTool);
  const after = featuresOf(newTool);
  const lost = (kind: 'params' | 'topKeys' | 'exports', text: (name: string) => string) =>
    before[kind].filter(name => !after[kind].includes(name)).map(text);
  const issues = [
    ...lost('params', name => `schema 参数丢了：${name}`),
    ...lost('topKeys', name => `run() 返回的顶层字段可能丢了：${name}（静态推断，请真调确认）`),
    ...lost('exports', name => `外露函数丢了：${name}（别的文件在 require 它）`),
  ];
  if (newTool && newTool[SDK_MARK] !== true) issues.push('新工具没有模具标记（可能没走 defineTool）');
  return {
    ok: issues.length === 0,
    issues,
    note: NOTE,
    oldParams: before.params,
    newParams: after.params,
    oldTopKeys: before.topKeys,
    newTopKeys: after.topKeys,
    oldExports: before.exports,
    newExports: after.exports,
  };
}

const OWN_MEMBERS = ['schema', 'run', SDK_MARK, '__source'];

const featuresOf = (tool: ToolLike = {}) => ({
  params: Object.keys(tool.schema?.parameters?.properties ?? {}),
  topKeys: resultKeys(tool.__source ?? ''),
  exports: Object.keys(tool).filter(name => !OWN_MEMBERS.includes(name)),
});

/** A record that is returned where it is written, up to its first closing brace. */
const RESULT_LITERAL = /(?:\breturn|\bresolve\s*\(|=>\s*\()\s*\{([^}]{0,600})/g;
/** The kit checks parameters itself, so what such a line answers isn't missed. */
const PARAMETER_CHECK = /if\s*\(\s*!|缺少|缺失|required|必填|\bthrow\b/;

/** Reads the text without running it, and rather finds a key too many than warn for nothing. */
function resultKeys(source: string): string[] {
  const literals = [...source.matchAll(RESULT_LITERAL)]
    .filter(({ index }) => !PARAMETER_CHECK.test(lineAt(source, index)))
    .map(match => match[1]!);
  return RESULT_KEYS.filter(key => {
    const member = new RegExp(`(^|[,\\s'"])${key}['"]?\\s*([:,]|$)`);
    const assignment = new RegExp(`(\\.${key}|\\[['"]${key}['"]\\])\\s*=(?!=)`);
    return assignment.test(source) || literals.some(literal => member.test(literal));
  });
}

function lineAt(text: string, index: number): string {
  const end = text.indexOf('\n', index);
  return text.slice(text.lastIndexOf('\n', index) + 1, end < 0 ? undefined : end);
}
