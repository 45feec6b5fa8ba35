// The stations of the programming pipeline, and the tickets of a project for those who only look at them.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../app/common/attempt';
import {
  doneKeys,
  type Station,
  stationMap,
  type Ticket,
  ticketDir,
  ticketFile,
} from '../../app/common/pipeline-ticket';
import { readRecord, writeRecord } from '../../app/modules/main/files/json-file';

/**
 * The array order is the order of the pipeline, and the numbers in the keys don't follow it:
 * `1_lock` comes fourth, after `4_preflight`. `progress` takes the first open entry from the top,
 * so moving one changes which station is reported as current. Finished stations are matched by
 * `k`, so renaming a key makes work already recorded under it count as open.
 */
export const STEPS: Station[] = [
  {
    k: '2_skill',
    n: '技能加载',
    i: '📚',
    desc: '加载编程技能，知道这条流水线怎么走',
    by: 'auto',
    fixHint: '调 `pipeline_status`，这一站自动点亮',
    phase: '准备',
  },
  {
    k: '3_memory',
    n: '读记忆',
    i: '🧠',
    desc: '读过全局规则和本项目记忆，动手时照着做',
    by: 'auto',
    fixHint: '记忆随消息自动注入；调 `pipeline_status`，这一站自动点亮',
    phase: '准备',
  },
  {
    k: '4_preflight',
    n: '侦察+预案',
    i: '🔍',
    desc: '查清这次改动会影响谁，把三问九项写进 `.3qa.md`',
    by: 'agent',
    fixHint:
      '调 `pipeline_preflight(file:"要改的文件", symbol:"要改的函数")` 查引用方 → 把调用链、修复策略、验证方案写进 `开发文档/01-变更日志/日期.任务名.3qa.md` → 调 `pipeline_step_done(step:"4_preflight", evidence:"...")`',
    phase: '准备',
  },
  {
    k: '1_lock',
    n: '开工锁',
    i: '🔒',
    desc: '声明这次要改哪些文件，免得和别的会话撞车',
    by: 'agent',
    fixHint:
      '调 `pipeline_step_done(step:"1_lock", files:["相对路径"], evidence:"...")`；新建的文件会自动加进声明',
    phase: '准备',
  },
  {
    k: '5_code',
    n: '改码',
    i: '✏️',
    desc: '照预案改代码，只动声明过的文件',
    by: 'agent',
    fixHint: '改完后在 evidence 里写清改了哪些文件、各改了什么',
    phase: '改动',
  },
  {
    k: '6_quality',
    n: '改码质量',
    i: '🧹',
    desc: '回头看一遍改动：有没有重复代码、多余改动、漏掉的调用方',
    by: 'agent',
    fixHint:
      '读一遍 diff，逐个核对 `pipeline_preflight` 列出的引用方，在 evidence 里写清核对了几处、结果如何',
    phase: '改动',
  },
  {
    k: '7_selfcheck',
    n: '自检',
    i: '🧪',
    desc: '对照全局自检清单逐条核对，并真的跑一遍',
    by: 'agent',
    fixHint:
      '跑测试或实际运行，在 evidence 里写清查了几项、结果如何，例：「按 self-check 逐条过 7 项：语法 ✓ / 引用对齐 ✓ / 边界 ✓ …，7 通过 0 失败」',
    skills: ['safe-terminal-executor'],
    phase: '验证',
  },
  {
    k: '8_changelog',
    n: '变更日志',
    i: '📝',
    desc: '把每个改动的文件写进当天的变更日志',
    by: 'agent',
    fixHint: '写进 `开发文档/01-变更日志/变更日志-日期.md`：改了什么、为什么、怎么验证的，每个改动文件一行',
    phase: '收尾',
  },
  {
    k: '9_docs',
    n: '文档联动',
    i: '📄',
    desc: '接口、架构或用法变了，对应的文档一起改',
    by: 'agent',
    fixHint: '更新受影响的文档；没有文档受影响时传 `skip:true` 并写清理由',
    phase: '收尾',
  },
  {
    k: '10_growth',
    n: '规则生长',
    i: '🌱',
    desc: '把这次踩的坑落成规则，下次不再踩',
    by: 'agent',
    fixHint: '调 `sediment` 把经验写进规则、断言或观察池；确实没有时在 evidence 里写「无新经验」和原因',
    phase: '收尾',
  },
  {
    k: '11_commit',
    n: '闸门提交',
    i: '📦',
    desc: '用 `git_commit` 提交这次改动',
    by: 'hook',
    fixHint: '调 `git_commit(message:"说明这次改了什么")`，提交成功后再标记这一站；用 `pwsh` 提交不算',
    phase: '交付',
  },
  {
    k: '12_deploy',
    n: '部署',
    i: '🚀',
    desc: '把改动送到用户用得上的地方，并确认它在跑',
    by: 'agent',
    fixHint: '部署后实际访问一次；没有可部署的东西时传 `skip:true` 并写清理由',
    phase: '交付',
  },
];

/** Its stations come as a map, whichever way the file holds them. */
export function read(root: string, sessionId: string): Ticket | null {
  // A ticket that is absent and one that fails to load both end as null here, so callers can't
  // tell the two apart.
  const ticket = attempt(() => readRecord<Ticket>(ticketFile(root, sessionId)));
  // The map goes into a copy; the file keeps its steps in the form they were stored in.
  return ticket ? { ...ticket, steps: stationMap(ticket.steps) } : null;
}

/** Marks the ticket of a task that nobody will finish. It stays, so that the user can see how far the task got. */
export function voidTicket(root: string, { task_id, reason }: { task_id: string; reason: string }) {
  const file = ticketFile(root, task_id);
  // Read without `attempt`, unlike in `read`: a failure reaches the caller before anything is
  // written, instead of passing for a missing ticket.
  const ticket = readRecord<Ticket>(file);
  if (!ticket) return { ok: false, error: '没有这个凭证' };
  // The old fields are spread first so that the new status wins. Voiding a ticket again replaces
  // its reason and time.
  writeRecord(file, {
    ...ticket,
    status: 'voided',
    void_reason: reason,
    voided_at: new Date().toISOString(),
  });
  return { ok: true };
}

/** Closed and voided tickets included; a damaged one is passed over. */
export function listAll(root: string): Ticket[] {
  const folder = ticketDir(root);
  // A folder that can't be read counts as empty. The pattern is anchored at both ends:
  // `.ticket-a.json` passes, `.ticket-a.json.tmp` doesn't.
  const names = attempt(() => readdirSync(folder), []).filter(name => /^\.ticket-.*\.json$/.test(name));
  // An empty array stands for a ticket that can't be read, and `flatMap` drops it. Steps stay as
  // stored here, without the `stationMap` step of `read`.
  return names.flatMap(name => attempt(() => readRecord<Ticket>(join(folder, name))) ?? []);
}

/** Counts what is recorded. `current` is the first station that isn't done. */
export function progress(ticket: Ticket): { done: number; total: number; current?: string } {
  const done = new Set(doneKeys(ticket));
  // Counting goes by the stations in `STEPS`, so a recorded key that isn't among them adds
  // nothing. With `2_skill`, `3_memory` and `1_lock` done, the result is 3 of 12 and the current
  // station is `4_preflight`, although a later one is finished. Once nothing is open, `current` is
  // undefined.
  const open = STEPS.filter(({ k }) => !done.has(k));
  return { done: STEPS.length - open.length, total: STEPS.length, current: open[0]?.k };
}
