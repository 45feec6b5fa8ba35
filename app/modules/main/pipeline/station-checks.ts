// Decides whether a station may be marked done. The agent writes its own evidence, so wherever the program can see the
// work itself it looks at that. A check whose own source is missing lets the agent pass.
import type { Station } from '../../../common/pipeline-ticket';
import {
  checkEvidence,
  checkPlan,
  checkSelfCheck,
  countRecited,
  isPlanFile,
  MIN_RECITED,
  SELFCHECK_EXAMPLE,
  selfcheckFile,
  selfcheckItems,
} from './pipeline-quality-check';
import { ensureTicket, placeOf, readTicket, writeTicket } from './pipeline-store';
import { _growthChanged, _growthSnapshot, WATCHED_TARGETS } from './rule-growth';
import { DETAILS, fill, type RefusalCode } from './step-refusals';

export interface Claim {
  root: string;
  sessionId: string;
  station: Station;
  /** Trimmed. */
  evidence: string;
  params: { files?: unknown; is_new_file?: unknown; skip?: unknown };
  /** Files that depend on the one given, or on the symbol in it. */
  findReferrers(file: string, symbol: string): Promise<string[]>;
}

export interface Refusal {
  code: RefusalCode;
  /** For the placeholders of its texts. */
  values?: Record<string, string | number>;
  /** For the agent, beside the texts. */
  extra?: Record<string, unknown>;
}

type Check = (claim: Claim) => Refusal | undefined | Promise<Refusal | undefined>;

/** In this order; those with a station concern it alone. */
const CHECKS: readonly { station?: string; check: Check }[] = [
  { check: commitWasMade },
  { station: '3_memory', check: memoryWasRead },
  { station: '4_preflight', check: impactWasScanned },
  { station: '4_preflight', check: planIsWritten },
  { station: '7_selfcheck', check: selfCheckIsProven },
  { station: '5_code', check: takeGrowthBaseline },
  { station: '10_growth', check: lessonIsWritten },
  { check: mayBeSkipped },
  { check: evidenceIsGiven },
  { station: '1_lock', check: filesAreDeclared },
  { station: '1_lock', check: planCameFirst },
];

export async function findRefusal(claim: Claim): Promise<Refusal | undefined> {
  for (const { station, check } of CHECKS) {
    if (station && station !== claim.station.k) continue;
    const refusal = await check(claim);
    if (refusal) return refusal;
  }
  return undefined;
}

function commitWasMade({ root, sessionId, station }: Claim): Refusal | undefined {
  if (station.by !== 'hook' || readTicket(root, sessionId)?._last_git_commit?.sha) return undefined;
  return { code: 'COMMIT_NOT_CALLED', values: { N: placeOf(station), name: station.n } };
}

function memoryWasRead(): Refusal | undefined {
  const reads = globalThis.__vqrMemoryReadLog;
  if (!reads || reads.some(({ items }) => items > 0)) return undefined;
  const last = reads.at(-1);
  const detail = last
    ? fill(DETAILS.LAST_READ, { files: last.files, items: last.items, chars: last.chars })
    : DETAILS.NEVER_READ;
  return { code: 'MEMORY_NOT_READ', values: { detail }, extra: { readLog: reads.slice(-3) } };
}

/** The conversation's calls of the impact scan, and those that name no conversation; nothing without a journal. */
const scanCalls = (sessionId: string) =>
  globalThis.__vqrToolCallLog?.filter(
    call => call.tool === 'pipeline_preflight' && (!call.sessionId || call.sessionId === sessionId),
  );

const NEW_FILE =
  /新建|全新文件|新增文件|从零|创建新文件|重写整个|整个文件重写|全量重写|rewrite (the )?(whole|entire) file|new file/i;
const CHANGED_FUNCTION = /函数|方法|function|#L\d|\w\(\)/;

function impactWasScanned({ sessionId, evidence, params }: Claim): Refusal | undefined {
  const calls = scanCalls(sessionId);
  if (!calls) return undefined;
  if (calls.length === 0) return { code: 'PREFLIGHT_NOT_RUN' };
  const changesFunction =
    params.is_new_file !== true && !NEW_FILE.test(evidence) && CHANGED_FUNCTION.test(evidence);
  const namedSymbol = calls.some(({ symbol }) => symbol.trim());
  return changesFunction && !namedSymbol ? { code: 'SYMBOL_REQUIRED' } : undefined;
}

/** Nothing depends on these. */
const isDocument = (file: string) =>
  isPlanFile(file) || /变更日志|项目结构/.test(file) || file.startsWith('开发文档/');

async function planIsWritten(claim: Claim): Promise<Refusal | undefined> {
  const { root, sessionId } = claim;
  const files = ensureTicket(root, sessionId).files ?? [];
  const verdict = checkPlan(root, files, { realRefs: await referrersOfChange(claim, files) });
  if (verdict.ok) return undefined;
  const { reason = '', missing = [] } = verdict;
  return {
    code: 'PLAN_INCOMPLETE',
    values: { why: firstLine(reason) },
    extra: { missing, detail: reason },
  };
}

/** Of the file that was last asked about, else of the first declared one. */
async function referrersOfChange(
  { sessionId, findReferrers }: Claim,
  files: readonly string[],
): Promise<string[]> {
  const declared = files.filter(file => file && !isDocument(file));
  if (declared.length === 0) return [];
  const asked = scanCalls(sessionId)?.findLast(({ file }) => file);
  try {
    return await findReferrers(asked?.file ?? declared[0]!, asked?.symbol ?? '');
  } catch {
    return [];
  }
}

const firstLine = (reason: string) => reason.split('\n', 1)[0]!;

function selfCheckIsProven({ evidence }: Claim): Refusal | undefined {
  const verdict = checkSelfCheck(evidence);
  if (verdict.ok) return undefined;
  return {
    code: 'SELFCHECK_NO_PROOF',
    values: { why: firstLine(verdict.reason), advice: wordRecital(evidence) },
    extra: { detail: verdict.reason },
  };
}

/** Shows the agent how its evidence could look, and how much of the user's list it holds. */
function wordRecital(evidence: string): string {
  const items = selfcheckItems();
  if (items.length < MIN_RECITED) return SELFCHECK_EXAMPLE;
  const [head1, head2] = items.map(headOf);
  const n = countRecited(evidence);
  const rest =
    n >= MIN_RECITED ? DETAILS.ENOUGH_HITS : fill(DETAILS.MISSING_HITS, { shortfall: MIN_RECITED - n });
  return fill(DETAILS.RECITAL, {
    sample: head1 && head2 ? fill(DETAILS.SAMPLE, { head1, head2 }) : '',
    hits: fill(DETAILS.HITS, { n }) + rest,
    file: selfcheckFile(),
  });
}

/** Enough of an item to be recognised. */
function headOf(item: string): string {
  const text = item.replace(/^\s*[-*]\s*/, '').trim();
  const head = text.split('→', 1)[0]!.trim();
  return (head.length > 4 ? head : text).slice(0, 40);
}

/** Refuses nothing: what the rule files hold before the change is compared at the station for lessons. */
function takeGrowthBaseline({ root, sessionId }: Claim): undefined {
  const ticket = ensureTicket(root, sessionId);
  if (ticket._growth_snapshot) return;
  ticket._growth_snapshot = _growthSnapshot(root);
  ticket._growth_snapshot_at = new Date().toISOString();
  writeTicket(root, sessionId, ticket);
}

const NOTHING_LEARNED = /无新经验|没有新经验|无新增规则|次没有可沉淀/;

function lessonIsWritten({ root, sessionId, evidence }: Claim): Refusal | undefined {
  if (NOTHING_LEARNED.test(evidence)) return undefined;
  const ticket = ensureTicket(root, sessionId);
  const before = ticket._growth_snapshot;
  const now = _growthSnapshot(root);
  if (!_growthChanged(before, now)) {
    return { code: 'GROWTH_NOT_SEDIMENTED', extra: { watchedTargets: WATCHED_TARGETS } };
  }
  if (!before) writeTicket(root, sessionId, Object.assign(ticket, { _growth_snapshot: now }));
  return undefined;
}

const HARD_STEPS = ['2_skill', '3_memory', '4_preflight', '1_lock', '5_code', '7_selfcheck', '11_commit'];
const MIN_SKIP_REASON = 8;

function mayBeSkipped({ station, evidence, params }: Claim): Refusal | undefined {
  if (params.skip !== true) return undefined;
  if (HARD_STEPS.includes(station.k)) return { code: 'STEP_NOT_SKIPPABLE', extra: { hardSteps: HARD_STEPS } };
  return evidence.length < MIN_SKIP_REASON
    ? { code: 'SKIP_REASON_VAGUE', values: { reason: evidence } }
    : undefined;
}

function evidenceIsGiven({ station, evidence }: Claim): Refusal | undefined {
  const verdict = checkEvidence(evidence, station.k);
  if (verdict.ok) return undefined;
  const { reason } = verdict;
  return { code: 'EVIDENCE_TOO_SHORT', values: { why: firstLine(reason) }, extra: { detail: reason } };
}

function filesAreDeclared({ params: { files } }: Claim): Refusal | undefined {
  return Array.isArray(files) && files.length > 0 ? undefined : { code: 'FILES_REQUIRED' };
}

function planCameFirst({ root, sessionId }: Claim): Refusal | undefined {
  const { steps } = ensureTicket(root, sessionId);
  return steps.some(({ k, done }) => k === '4_preflight' && done) ? undefined : { code: 'STEP_ORDER' };
}
