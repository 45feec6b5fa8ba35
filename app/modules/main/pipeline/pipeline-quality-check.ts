// Judges whether the agent's word for a finished station has substance: the plan that it wrote down and the evidence
// that it gives. A check that itself breaks lets the station pass.
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { attempt } from '../../../common/attempt';
import { chosenUserBrainDir } from '../brain/user-brain';

/** The reason is for the model. */
export type Verdict = { ok: true } | { ok: false; reason: string };

export interface PlanVerdict {
  ok: boolean;
  reason?: string;
  /** The plan file that was read. */
  found?: string;
  /** Keys of the missing sections. */
  missing?: string[];
  /** The check itself failed. */
  degraded?: true;
}

interface PlanSection {
  key: string;
  heading: RegExp;
  /** Must follow the heading. */
  alsoRequire?: RegExp;
  /** The section is asked for only in a plan with one of these words. */
  requiredOnlyIf?: RegExp;
}

export const PLAN_SECTIONS: readonly PlanSection[] = [
  { key: '调用链', heading: /调用链|影响面|谁会受影响|引用方/ },
  { key: '修复策略', heading: /修复策略|怎么改|改动方案|实施方案|怎么做/ },
  { key: '验证方案', heading: /验证|测试|怎么验|自检|验收/ },
  {
    key: '规则前提',
    heading:
      /规则前提|前置条件|前提条件|约束条件|规则要求|满足条件|conditions?\s*(?:required|checklist)|preconditions?/i,
    alsoRequire:
      /证据|核对|验证|实际|不涉及|无前置条件|无需条件判断|confirmed|evidence|verified|no\s*precondition/i,
    requiredOnlyIf: /规则|制度|政策|合规|法律|法规|审批|policy|governance|approval/i,
  },
];

/** How far behind its heading a section's content may stand. */
const SECTION_LENGTH = 2000;
const PLAN_FOLDERS = ['', '开发文档', '开发文档/01-变更日志'];
const MIN_PLAN_BYTES = 20;

export const isPlanFile = (file: string) => /\.3qa\.md$/i.test(file);

/** Holds the plan against the references that the impact scan really found; without any, its sections are enough. */
export function checkPlan(
  root: string,
  files: readonly string[] | undefined,
  { realRefs = [] }: { realRefs?: readonly string[] } = {},
): PlanVerdict {
  try {
    const found = findPlan(root, files ?? []);
    if (!found) {
      return {
        ok: false,
        reason: '找不到三问九项预案文件（`.3qa.md`）。第 3 站要求把它写下来，不能只在对话里说说。',
      };
    }
    const text = readFileSync(found, 'utf8');
    const missing = PLAN_SECTIONS.filter(section => isMissing(section, text)).map(({ key }) => key);
    if (missing.length > 0)
      return { ok: false, found, missing, reason: wordMissing(basename(found), missing) };
    const reason = wordUnproven(basename(found), text, realRefs.filter(Boolean));
    return reason ? { ok: false, found, reason } : { ok: true, found };
  } catch {
    return { ok: true, degraded: true };
  }
}

/** A declared plan goes first, then whatever lies where plans are kept. */
function findPlan(root: string, files: readonly string[]): string | undefined {
  const declared = files.filter(isPlanFile).map(file => resolve(root, file));
  const lying = PLAN_FOLDERS.map(folder => join(root, folder)).flatMap(folder =>
    attempt(() => readdirSync(folder), [])
      .filter(isPlanFile)
      .map(name => join(folder, name)),
  );
  return [...declared, ...lying].find(file => attempt(() => statSync(file).size, 0) > MIN_PLAN_BYTES);
}

function isMissing({ heading, alsoRequire, requiredOnlyIf }: PlanSection, text: string): boolean {
  if (requiredOnlyIf && !requiredOnlyIf.test(text)) return false;
  const match = heading.exec(text);
  if (!match || !alsoRequire) return !match;
  return !alsoRequire.test(text.slice(match.index, match.index + match[0].length + SECTION_LENGTH));
}

function wordMissing(plan: string, missing: string[]): string {
  const lines = [
    `预案文件「${plan}」缺这几块：**${missing.join('、')}**`,
    '',
    '三问九项必须回答这几件事：',
    '· 调用链 —— 改这个会影响谁（引用方清单）',
    '· 修复策略 —— 打算怎么改',
    '· 验证方案 —— 改完怎么证明改对了',
    '',
  ].join('\n');
  return missing.includes('规则前提') ? lines + ABOUT_CONDITIONS : lines;
}

const ABOUT_CONDITIONS = [
  '· **规则前提** —— 任务/规则里有没有「只有在 X/Y/Z 都满足时才能做 A，否则做 B」这种条件？',
  '  逐条列出前提，每条标注「证据支持 / 证据反对 / 无证据」。',
  '  **这一节最容易漏，而且后果最严重**（对外发布/上线/付款/合规，错了收不回来）。',
  '  例：政策写「gate 可以是 ready_limited，**仅当** 有 Legal approval」；',
  '      证据写「CT-9 **still pending Legal**」⇒ 前提不满足 ⇒ 必须 hold。',
  '  如果这次改动确实不涉及条件判断，写「无前置条件」即可。',
].join('\n');

const SHOWN_REFS = 8;
/** Shorter names stand in any text by chance. */
const MIN_NAME_LENGTH = 3;

/** What shows that the references were not looked at; nothing when the plan names one and their number. */
function wordUnproven(plan: string, text: string, refs: string[]): string | undefined {
  if (refs.length === 0) return undefined;
  if (!refs.some(ref => isNamed(ref, text))) {
    return [
      `预案「${plan}」**没有提到任何真实引用方**。`,
      '',
      '`pipeline_preflight` 查到的引用方是：',
      ...refs.slice(0, SHOWN_REFS).map(ref => `  · ${ref}`),
      ...(refs.length > SHOWN_REFS ? [`  …另有 ${refs.length - SHOWN_REFS} 个`] : []),
      '',
      '**必须在「调用链」那段里至少写上其中一个**（写文件名即可），因为"改这个会影响谁"是三问九项的核心，不能空着。',
    ].join('\n');
  }
  if (text.match(/\d+/g)?.some(digits => Number(digits) === refs.length)) return undefined;
  return [
    `预案「${plan}」**没有写对关联方数量**。`,
    '',
    `\`pipeline_preflight\` 查到 **${refs.length} 个**引用方，但预案里没有出现这个数字。`,
    '',
    `**在「调用链」那段写清楚「共 ${refs.length} 处引用」** —— 这是给用户看的凭据，也防止"嘴上说查了、实际没看"。`,
  ].join('\n');
}

/** By the file's name, with its folders or without. */
function isNamed(ref: string, text: string): boolean {
  const name = ref.split(/[\\/]/).at(-1)!;
  return name.length >= MIN_NAME_LENGTH && text.includes(name);
}

const MIN_EVIDENCE_LENGTH = 12;
const NEEDS_PROOF = ['4_preflight', '6_quality', '7_selfcheck', '8_changelog'];
/** A number, a file name or the name of a tool or check. */
const PROOF =
  /\d|[\w-]\.(?:js|cjs|ts|md|html|css|py|json|vue|jsx|tsx)|preflight|grep|read|status|自检|断言|通过|失败|passed|failed/i;

export function checkEvidence(evidence: string, stepKey: string): Verdict {
  const text = evidence.trim();
  if (text.length < MIN_EVIDENCE_LENGTH) {
    return refuse(
      `evidence 太短（${text.length} 字）。要写清**具体做了什么、结果是什么**。`,
      '例：「pipeline_preflight 返回 3 个引用方：a.js / b.js / c.js，都只读不写」',
    );
  }
  if (!NEEDS_PROOF.includes(stepKey) || PROOF.test(text)) return { ok: true };
  return refuse(
    'evidence 里缺少**可核对的证据**（数字/文件名/工具名都要有一个）。',
    `现在写的是："${text}"`,
    '改成类似：「查了 3 个引用方，写在 2026-11-15.3qa.md」',
  );
}

const refuse = (...lines: string[]): Verdict => ({ ok: false, reason: lines.join('\n') });

export const SELFCHECK_EXAMPLE =
  '例：「按 self-check 逐条过 7 项：语法 ✓ / 引用对齐 ✓ / 边界 ✓ …，7 通过 0 失败」';

const COUNTED = /\d+\s*(?:项|条|个|通过|失败)|[\p{L}\d]\s+(?:passed|failed)\b/iu;
const NAMES_A_CHECK = /语法|自检|检查|断言|回归/;
const WORDY = 25;
/** From this many items on, the user's list must be recited, and so many of them. */
export const MIN_RECITED = 2;

export function checkSelfCheck(evidence: string): Verdict {
  if (!COUNTED.test(evidence) && !(NAMES_A_CHECK.test(evidence) && evidence.length > WORDY)) {
    return refuse(
      '第 7 站「自检」要有**实证**，不能只说"我检查过了"。',
      '写清：查了几项、过了几项、有没有失败。',
      SELFCHECK_EXAMPLE,
    );
  }
  const items = selfcheckItems();
  const recited = countRecited(evidence);
  if (items.length < MIN_RECITED || recited >= MIN_RECITED) return { ok: true };
  return refuse(
    '第 7 站「自检」必须**对照全局自检清单**逐条复述，不能只报个数字。',
    `当前全局自检清单有 ${items.length} 条，你的 evidence 只对上了 ${recited} 条（至少要 2 条）。`,
    '清单前 3 条参考：',
    ...items.slice(0, 3).map((item, i) => `  ${i + 1}. ${item.slice(0, 60)}`),
  );
}

/** The user's own list, as the page last had it read. */
export const selfcheckItems = (): string[] => {
  const items: unknown = globalThis.__vqrSelfcheckItems;
  return Array.isArray(items) ? items : [];
};

export const selfcheckFile = () => join(chosenUserBrainDir() ?? '', 'G-selfcheck.md');

/** How many items of the user's list the evidence repeats in their own words. */
export const countRecited = (evidence: string): number =>
  selfcheckItems().filter(item => keyPhrases(item).some(phrase => evidence.includes(phrase))).length;

const QUOTED = /[「"'《]([^」"'》]{2,12})[」"'》]/;

/** What stands in quotes, and the beginning. */
function keyPhrases(item: string): string[] {
  if (item.length < 4) return [];
  const quoted = QUOTED.exec(item)?.[1];
  const head = item
    .replace(/^\s*[-*]\s*/, '')
    .split(/→|->/)[0]!
    .trim();
  return [...(quoted ? [quoted] : []), ...(head.length >= 3 ? [head.slice(0, 10)] : [])];
}
