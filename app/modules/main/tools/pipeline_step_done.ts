// The tool that marks a station of the pipeline as done, once its evidence holds, and keeps the conversation's lock on
// its files alive.
import type { OpenTicket, Station, Ticket } from '../../../common/pipeline-ticket';
import type { ToolContext, ToolSchema } from '../../../common/tool-types';
import { workspaceFault } from '../permissions/workspace-fault';
import { PRE_STEPS } from '../pipeline/pipeline-gate';
import {
  doneSet,
  ensureTicket,
  getSteps,
  machineOf,
  placeOf,
  readTicket,
  renderProgress,
  resolveStepKey,
  ticketIdOf,
  writeTicket,
} from '../pipeline/pipeline-store';
import { findRefusal, type Refusal } from '../pipeline/station-checks';
import { keepLock } from '../pipeline/station-lock';
import { fill, REFUSALS, type RefusalCode } from '../pipeline/step-refusals';
import preflight from './pipeline_preflight';

const schema: ToolSchema = {
  name: 'pipeline_step_done',
  description:
    '标记编程流水线的某一站已完成：必须真的做完那一站再调，并在 evidence 里写清做了什么、怎么验证的。前 4 站（技能加载 / 读记忆 / 侦察+预案 / 开工锁）没做完之前，写文件的工具会被拦住。第 11 站「闸门提交」要先用 `git_commit` 真的提交过，不能自报。',
  parameters: {
    type: 'object',
    properties: {
      step: {
        type: 'string',
        description:
          '站点 key，如 `4_preflight`、`1_lock`、`5_code`、`7_selfcheck`、`8_changelog`；也认中文名或序号。不传会返回 UNKNOWN_STEP 和全部 12 个 key',
      },
      evidence: {
        type: 'string',
        description:
          '一句话写清这一站做了什么、怎么验证的，如「查了 3 个引用方，写在 2026-11-14.3qa.md」。必须含文件名、数字或工具名；只写「已完成」之类的空话会被拒（SELFCHECK_NO_PROOF / EVIDENCE_TOO_SHORT）',
      },
      files: {
        type: 'array',
        items: { type: 'string' },
        description:
          '第 4 站「开工锁」必传：这次要改的文件（相对工作区的路径）。不传会被拒（FILES_REQUIRED）',
      },
      is_new_file: {
        type: 'boolean',
        description: '可选，用于 `4_preflight`：新建文件或整文件重写时传 true，免去 symbol 要求',
      },
      symbol: {
        type: 'string',
        description:
          '用于 `4_preflight`：改函数时写函数/方法名，否则返回 SYMBOL_REQUIRED；新建文件请改用 `is_new_file`',
      },
      skip: {
        type: 'boolean',
        description:
          '可选：这一站这次用不上时传 true，理由写进 evidence。只有 改码质量 / 变更日志 / 文档联动 / 规则生长 / 部署 可以跳过',
      },
    },
    required: ['step', 'evidence'],
  },
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
};

interface Params {
  step?: unknown;
  evidence?: unknown;
  files?: unknown;
  is_new_file?: unknown;
  skip?: unknown;
}

async function run(params: Params, ctx: Partial<ToolContext> = {}) {
  const root = (ctx.workspaceDir ?? '').trim();
  if (!root) return failure({ code: 'NO_WORKSPACE' });
  const gone = goneFrom(root);
  if (gone) return failure(gone);
  const stations = getSteps();
  if (stations.length === 0) return failure({ code: 'STEPS_LOAD_FAILED' });

  const sessionId = ticketIdOf(ctx);
  const key = resolveStepKey(params.step);
  const station = stations.find(({ k }) => k === key);
  if (!station) {
    const available = stations.map(({ k, n }) => ({ key: k, name: n }));
    const refusal = {
      code: 'UNKNOWN_STEP',
      values: { step: String(params.step ?? '') },
      extra: { available },
    } as const;
    return failure(refusal, undefined, progressOf(readTicket(root, sessionId)));
  }

  const evidence = String(params.evidence ?? '').trim();
  const refusal = await findRefusal({
    root,
    sessionId,
    station,
    evidence,
    params,
    findReferrers: referrersIn(root),
  });
  // To look for callers takes a while, in which the user may rename the project.
  const goneSince = goneFrom(root);
  if (goneSince) return failure(goneSince, station);
  if (refusal) return failure(refusal, station, progressOf(readTicket(root, sessionId)));

  // The page has closed the task down meanwhile: its ticket stays void and its files free.
  if (ctx.isCancelled?.()) throw new Error('已取消');
  const ticket = ensureTicket(root, sessionId);
  record(ticket, station, evidence, params);
  const warning = keepLock(root, sessionId, ticket, station);
  if (!writeTicket(root, sessionId, ticket)) {
    return failure({ code: 'WRITE_FAILED', values: { root } }, station, progressOf(ticket));
  }
  return success(ticket, station, warning, params.skip === true);
}

export default { schema, run };

function goneFrom(root: string): Refusal | undefined {
  const why = workspaceFault(root);
  return why ? { code: 'WORKSPACE_GONE', values: { why } } : undefined;
}

const referrersIn = (workspaceDir: string) => async (file: string, symbol: string) => {
  const answer = await preflight.run({ file, symbol }, { workspaceDir });
  return answer.success && answer.refs ? answer.refs : [];
};

const NOTHING_DONE = { done: 0, total: 0, doneKeys: [], missingPre: [...PRE_STEPS], nextKey: null };

function progressOf(ticket: Ticket | null) {
  const done = doneSet(ticket);
  const keys = getSteps().map(({ k }) => k);
  const doneKeys = keys.filter(key => done.has(key));
  return {
    done: doneKeys.length,
    total: keys.length,
    doneKeys,
    missingPre: PRE_STEPS.filter(key => !done.has(key)),
    nextKey: keys.find(key => !done.has(key)) ?? null,
  };
}

/** Trying again is no use. */
const FINAL: readonly RefusalCode[] = ['STEPS_LOAD_FAILED', 'WRITE_FAILED'];

function failure(
  { code, values = {}, extra }: Refusal,
  station?: Station,
  progress: ReturnType<typeof progressOf> = NOTHING_DONE,
) {
  const { message, hint } = REFUSALS[code];
  return {
    success: false,
    step: station?.k ?? null,
    stepName: station?.n ?? null,
    error: {
      code,
      message: fill(message, values),
      hint: fill(hint, values),
      retryable: !FINAL.includes(code),
    },
    progress,
    ...extra,
  };
}

/** Marked again, a station takes the new evidence. */
function record(ticket: OpenTicket, { k }: Station, evidence: string, { skip, files }: Params): void {
  const { steps } = ticket;
  const at = new Date().toISOString();
  const place = steps.findIndex(entry => entry.k === k);
  steps[place < 0 ? steps.length : place] = {
    k,
    done: true,
    at,
    evidence,
    ...(steps[place]?.auto && { auto: true }),
    ...(skip === true && { skipped: true, skip_reason: evidence }),
  };
  if (k === '1_lock') ticket.files = (files as unknown[]).map(String);
  ticket.updated_at = at;
}

function success(ticket: Ticket, station: Station, warning: string, skipped: boolean) {
  const { k, n } = station;
  const progress = progressOf(ticket);
  const pipeline = machineOf(ticket);
  const next = getSteps().find(({ k }) => k === progress.nextKey);
  return {
    success: true,
    step: k,
    stepName: n,
    progress,
    nextStep: next
      ? {
          key: next.k,
          name: next.n,
          hint: `调 \`pipeline_step_done(step:"${next.k}", ${next.k === '1_lock' ? 'files:["相对路径"], ' : ''}evidence:"...")\` 标记它（先真的做完那站的事）。`,
        }
      : null,
    done: !next,
    output: `✅ 已标记第 ${placeOf(station)} 站「${n}」完成。\n**进度 ${pipeline.done} / ${pipeline.total}**\n\n${renderProgress(ticket)}${warning}`,
    pipeline,
    ...(skipped && { skipped }),
  };
}
