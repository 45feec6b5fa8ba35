// The tool that shows how far a coding task has come. Its first call begins the task: a ticket, the first two stations
// and the project's scaffold.
import { attempt } from '../../../common/attempt';
import type { Station, StationRecord, Ticket } from '../../../common/pipeline-ticket';
import { stationMap } from '../../../common/pipeline-ticket';
import type { ToolContext, ToolSchema } from '../../../common/tool-types';
import { workspaceFault } from '../permissions/workspace-fault';
import { MIN_RECITED, selfcheckFile, selfcheckItems } from '../pipeline/pipeline-quality-check';
import { type Scaffolded, scaffold } from '../pipeline/pipeline-scaffold';
import {
  ensureTicket,
  getSteps,
  machineOf,
  markStatusChecked,
  placeOf,
  readTicket,
  renderProgress,
  resolveStepKey,
  ticketIdOf,
  writeTicket,
} from '../pipeline/pipeline-store';

const schema: ToolSchema = {
  name: 'pipeline_status',
  description:
    '查看 12 站编程流水线的当前进度：哪些站已完成、下一站是什么、那一站要做什么。每次开始新任务、或不确定做到哪一步时，都先调它。',
  parameters: {
    type: 'object',
    properties: {
      step: {
        type: 'string',
        description: '想看详情的站点：key（如 `4_preflight`）或中文名。不传只看总进度',
      },
    },
  },
};

/** Callers other than the hub may know how the conversation is called. */
type Context = Partial<ToolContext> & { sessionName?: string; taskTitle?: string };

async function run({ step }: { step?: unknown }, ctx: Context = {}) {
  const rootPath = (ctx.workspaceDir ?? '').trim();
  if (!rootPath) {
    return { success: false, error: '拿不到工作区目录。请先在左下角「产物目录」选一个文件夹。' };
  }
  const fault = workspaceFault(rootPath);
  if (fault) return { success: false, error: fault };
  if (getSteps().length === 0) {
    return { success: false, error: '12 站定义加载失败（ai/tools/brain-ticket 不可用）' };
  }
  const sessionId = ticketIdOf(ctx);
  const station = getSteps().find(({ k }) => k === resolveStepKey(step));

  markStatusChecked(rootPath, sessionId);
  const note = scaffoldOnce(rootPath, sessionId);
  nameTicket(rootPath, sessionId, ctx);

  const ticket = readTicket(rootPath, sessionId);
  const progress = renderProgress(ticket, station?.k);
  const detail = station ? describe(station, ticket) : HINT;
  return {
    success: true,
    output: [progress, ...note, ...detail].join('\n'),
    pipeline: machineOf(ticket),
    rootPath,
    sessionId,
  };
}

export default { schema, run };

/** Once for a ticket, whatever came of it; a scaffold that breaks off is tried again at the next call. */
function scaffoldOnce(root: string, sessionId: string): string[] {
  const ticket = ensureTicket(root, sessionId);
  if (ticket._scaffolded) return [];
  const result = attempt(() => scaffold(root));
  if (!result) return [];
  const _scaffolded_at = new Date().toISOString();
  writeTicket(root, sessionId, Object.assign(ticket, { _scaffolded: true, _scaffolded_at }));
  return wordScaffold(result);
}

function wordScaffold({ created, errors, hook }: Scaffolded): string[] {
  if (created.length > 0) {
    const installed = '🔒 **Git 提交闸门已装上** —— 以后每次提交都会自动检查。';
    const hookLine = hook?.status === 'installed' ? installed : hook?.note && `⚠️ ${hook.note}`;
    return [
      '',
      `📦 **已为这个项目建好骨架**（${created.length} 个文件）：`,
      ...created.map(entry => `  · ${entry}`),
      ...(hookLine ? [hookLine] : []),
    ];
  }
  if (errors.length === 0) return [];
  return ['', `⚠️ 骨架创建有问题（不影响你干活）：${errors.slice(0, 2).join('；')}`];
}

const TITLE_LENGTH = 40;

function nameTicket(root: string, sessionId: string, { sessionName, taskTitle }: Context): void {
  const ticket = ensureTicket(root, sessionId);
  if (ticket.title) return;
  const title = (sessionName || taskTitle || `VQR 编程 · ${sessionId}`).slice(0, TITLE_LENGTH);
  writeTicket(root, sessionId, Object.assign(ticket, { title }));
}

const HINT = [
  '',
  '💡 **想回看某一站的证据原文？** 调 `pipeline_status(step:"7_selfcheck")`（换站名即可），只输出那一站的详情。',
  '   ⚠️ **别直接 `read` 凭证文件 `.vqr/tickets/*.json`** —— 一份凭证有十几 KB 以上，整份读会被截掉中间，第 7～10 站的证据正好在那里，你会误以为自己没写过。',
  '   （真要看整份凭证，就分段读：`read(offset: 1, limit: 100)`）',
];

const MARKED_BY = {
  auto: '系统自动（调对应工具时点亮）',
  hook: 'Git 钩子（你无权自报）',
  agent: '你调 pipeline_step_done',
};

function describe(station: Station, ticket: Ticket | null): string[] {
  const { k, i, n, desc, by, fixHint, skills } = station;
  const record = stationMap(ticket?.steps)[k];
  return [
    '',
    '---',
    `### 第 ${placeOf(station)} 站 [${i} ${n}] 详细要求`,
    `**要做什么**：${desc}`,
    `**谁标记**：${MARKED_BY[by]}`,
    `**怎么做**：${fixHint}${k === '7_selfcheck' ? recitalRule() : ''}`,
    ...(skills ? [`**关联技能**：${skills.join(' / ')}（用 \`skill\` 工具读全文）`] : []),
    ...(record?.done ? [wordRecord(record)] : []),
  ];
}

/** Short lists of the user's own need no recital. */
const recitalRule = () =>
  selfcheckItems().length < MIN_RECITED
    ? ''
    : `；每行以全局自检清单（\`${selfcheckFile()}\`）里某条的原文开头`;

const wordRecord = ({ at, evidence, skipped }: StationRecord) =>
  `**${skipped ? '已跳过' : '已完成'}**（${at}）：${evidence}`;
