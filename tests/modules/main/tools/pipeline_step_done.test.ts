import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { claim, readLocks, writeLocks } from '../../../../ai/tools/brain-lock';
import { STEPS } from '../../../../ai/tools/brain-ticket';
import type { StationList, Ticket } from '../../../../app/common/pipeline-ticket';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import { cleanup } from '../../../../app/modules/main/pipeline/pipeline-lifecycle';
import { ensureTicket, readTicket, writeTicket } from '../../../../app/modules/main/pipeline/pipeline-store';
import { executeTool } from '../../../../app/modules/main/tools';

const SESSION = 's1';
const EVIDENCE = '改了 a.ts，跑了 npm test，12 passed';
const PLAN = '调用链：b.ts 引用了它，共 1 处\n修复策略：删掉旧分支\n验证方案：跑测试\n';

let root: string;
let brain: string;
const roots = { ...kitRoots };

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'stations-'));
  brain = mkdtempSync(join(tmpdir(), 'brain-'));
  vi.stubEnv('VQR_USER_BRAIN', brain);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  Object.assign(kitRoots, roots);
  globalThis.__vqrToolCallLog = undefined;
  globalThis.__vqrMemoryReadLog = undefined;
  globalThis.__vqrSelfcheckItems = undefined;
});

function put(name: string, text: string): void {
  const file = join(root, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

interface Reply {
  success: boolean;
  error: { code: string; message: string; hint: string; retryable: boolean };
  output: string;
  [field: string]: unknown;
}

const mark = (step: unknown, params: Record<string, unknown> = {}, ctx = {}) =>
  executeTool(
    'pipeline_step_done',
    { step, evidence: EVIDENCE, ...params },
    { workspaceDir: root, sessionId: SESSION, ...ctx },
  ) as Promise<Reply>;
const codeOf = async (reply: Promise<Reply>) => (await reply).error?.code;

/** A ticket with these stations done. */
function begin(keys: readonly string[], more: Ticket = {}): void {
  const steps: StationList = keys.map(k => ({ k, done: true, at: '', evidence: '' }));
  writeTicket(root, SESSION, { ...ensureTicket(root, SESSION), steps, ...more });
}

const scanned = (file = '', symbol = '', sessionId = SESSION) => {
  globalThis.__vqrToolCallLog ??= [];
  globalThis.__vqrToolCallLog.push({ tool: 'pipeline_preflight', sessionId, file, symbol, at: 0 });
};

describe('a call', () => {
  it('without a workspace says so, with nothing done', async () => {
    expect(await mark('3', {}, { workspaceDir: ' ' })).toEqual({
      success: false,
      step: null,
      stepName: null,
      error: {
        code: 'NO_WORKSPACE',
        message: '拿不到工作区目录，没法记录进度。',
        hint: expect.stringContaining('**不要改用相对路径继续**'),
        retryable: true,
      },
      progress: {
        done: 0,
        total: 0,
        doneKeys: [],
        missingPre: ['2_skill', '3_memory', '4_preflight', '1_lock'],
        nextKey: null,
      },
    });
  });

  it('for no known station lists them all', async () => {
    begin(['2_skill']);
    const reply = await mark(undefined);
    expect(reply).toMatchObject({
      step: null,
      error: { code: 'UNKNOWN_STEP', message: '认不出这个站点：「」。' },
      progress: { done: 1, total: 12, nextKey: '3_memory' },
    });
    expect(reply['available']).toEqual(STEPS.map(({ k, n }) => ({ key: k, name: n })));
  });

  it('that the user has cancelled meanwhile leaves the ticket void and the files free', async () => {
    begin(['4_preflight'], { files: ['a.ts'] });
    cleanup({ rootPath: root, sessionId: SESSION, reason: 'cancelled' });
    await expect(mark('6_quality', {}, { isCancelled: () => true })).rejects.toThrow('已取消');
    expect(readTicket(root, SESSION)).toMatchObject({ status: 'voided' });
    expect(readLocks(root)).toEqual([]);
  });

  it('makes no new folder in the place of a project that is renamed meanwhile', async () => {
    begin(['2_skill', '3_memory']);
    const reply = mark('6_quality');
    renameSync(root, `${root}-renamed`);
    expect(await codeOf(reply)).toBe('WORKSPACE_GONE');
    expect(existsSync(root)).toBe(false);
  });

  it('records the station, names the next one and takes new evidence later', async () => {
    begin(['2_skill', '3_memory']);
    const reply = await mark('文档联动', { skip: true });
    expect(reply).toMatchObject({
      success: true,
      step: '9_docs',
      skipped: true,
      done: false,
      progress: { done: 3, missingPre: ['4_preflight', '1_lock'] },
      nextStep: {
        key: '4_preflight',
        name: '侦察+预案',
        hint: '调 `pipeline_step_done(step:"4_preflight", evidence:"...")` 标记它（先真的做完那站的事）。',
      },
      pipeline: { total: 12, done: 3, next: 3 },
    });
    expect(reply.output).toMatch(
      /^✅ 已标记第 9 站「文档联动」完成。\n\*\*进度 3 \/ 12\*\*\n\n\*\*12 站进度/,
    );
    expect(readTicket(root, SESSION)?.steps).toMatchObject({
      '9_docs': { skipped: true, skip_reason: EVIDENCE },
    });

    expect(await mark('9_docs', { evidence: ' 更新了接口契约文档的说明 ', skip: 'true' })).not.toHaveProperty(
      'skipped',
    );
    expect(readTicket(root, SESSION)?.steps).toHaveProperty('9_docs', {
      done: true,
      at: expect.any(String),
      evidence: '更新了接口契约文档的说明',
    });
  });

  it('names what the next station is marked with', async () => {
    begin(['2_skill', '3_memory', '4_preflight']);
    expect(await mark('9_docs')).toMatchObject({
      nextStep: { hint: expect.stringContaining('step:"1_lock", files:[') },
    });
  });

  it('for the last station closes the ticket', async () => {
    begin(STEPS.slice(0, 11).map(({ k }) => k));
    expect(await mark(12)).toMatchObject({ success: true, done: true, nextStep: null });
    expect(readTicket(root, SESSION)?.status).toBe('closed');
  });

  it('fails for good where the ticket cannot be written', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    put('.vqr', '');
    const reply = await mark('9_docs');
    expect(reply).toMatchObject({
      error: { code: 'WRITE_FAILED', retryable: false },
      progress: { doneKeys: ['9_docs'] },
    });
    expect(reply.error.message).toBe(`写进度失败 —— 工作区可能不可写：${root}`);
  });
});

describe('the plan station', () => {
  it('asks for the scan, the symbol of a changed function and the plan, in this order', async () => {
    globalThis.__vqrToolCallLog = [];
    scanned('a.ts', 'run', 'another');
    expect(await codeOf(mark('4_preflight', { skip: true }))).toBe('PREFLIGHT_NOT_RUN');
    scanned('a.ts');
    expect(await codeOf(mark('4_preflight', { evidence: '查了 run() 的引用方，3 处' }))).toBe(
      'SYMBOL_REQUIRED',
    );
    for (const lifted of [
      { evidence: '新建函数 run()，没有引用方' },
      { evidence: 'run() 3 处', is_new_file: true },
    ]) {
      expect(await codeOf(mark('4_preflight', lifted))).toBe('PLAN_INCOMPLETE');
    }
    scanned('a.ts', 'run', '');
    const reply = await mark('4_preflight', { evidence: '查了 run() 的引用方，3 处' });
    expect(reply).toMatchObject({ missing: [], detail: expect.stringContaining('找不到三问九项预案文件') });
    expect(reply.error.message).toMatch(/^第 3 站「侦察\+预案」还差一步：找不到三问九项预案文件/);
    expect(readTicket(root, SESSION)).toBeNull();
  });

  it('holds the plan against what the scan finds now', async () => {
    put('a.ts', 'export const run = 1;\n');
    put('b.ts', "import { run } from './a';\nconsole.log(run);\n");
    put('2026-05-01.3qa.md', PLAN.replace('b.ts', 'x.ts'));
    begin([], { files: ['2026-05-01.3qa.md', '开发文档/x.ts'] });
    scanned('a.ts', '');
    expect(await mark('4_preflight')).toMatchObject({ success: true });

    begin([], { files: ['a.ts'] });
    expect((await mark('4_preflight'))['detail']).toContain('查到的引用方是：\n  · b.ts');
    put('2026-05-01.3qa.md', PLAN);
    expect(await mark('4_preflight')).toMatchObject({ success: true });
  });
});

describe('the lock station', () => {
  it('comes after the plan and needs files', async () => {
    expect(await codeOf(mark('1_lock', { skip: true }))).toBe('STEP_NOT_SKIPPABLE');
    expect(await codeOf(mark('1_lock', { files: [] }))).toBe('FILES_REQUIRED');
    begin(['2_skill', '3_memory']);
    expect(await codeOf(mark('1_lock', { files: ['a.ts'] }))).toBe('STEP_ORDER');
  });

  it('claims the declared files, and every later station renews the claim', async () => {
    begin(['4_preflight'], { files: ['old.ts'], title: '修登录' });
    expect(await mark('1_lock', { files: ['a.ts'] })).toMatchObject({ success: true });
    expect(readTicket(root, SESSION)?.files).toEqual(['a.ts']);
    const session = { tool: 'vqr', name: '修登录', step: '第 4 站 开工锁', progress: '2/12' };
    expect(readLocks(root)).toMatchObject([{ task_id: SESSION, files: ['a.ts'], task: '修登录', session }]);

    writeLocks(
      root,
      readLocks(root).map(lock => ({ ...lock, soft: true })),
    );
    await mark('9_docs');
    expect(readLocks(root)).toMatchObject([{ session: { step: '第 9 站 文档联动', progress: '3/12' } }]);
    expect(readLocks(root)[0]).not.toHaveProperty('soft');
  });

  it('is recorded with a warning while another conversation holds a file, and without the kit', async () => {
    begin(['4_preflight']);
    claim(root, { task_id: 'other', files: ['a.ts'], task: '', session: { name: '别的任务' } });
    const reply = await mark('1_lock', { files: ['a.ts'] });
    expect(reply.success).toBe(true);
    expect(reply.output).toMatch(
      /-->\n\n⚠️ \*\*注意\*\*（不影响本次记录）：「别的任务」正在改 a\.ts\n {3}—— 这通常意味着/,
    );

    const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
    Object.assign(kitRoots, { resources: undefined, base: root, application: root });
    expect(await mark('1_lock', { files: ['b.ts'] })).toMatchObject({ success: true });
    expect(warned).toHaveBeenCalledWith('[pipeline_step_done] 写 locks.json 失败: brain-lock 找不到');
  });
});

it('the memory station asks whether any memory was read in this run of the program', async () => {
  const read = { at: 0, chars: 20, files: 0, items: 0, labels: [], workspaceDir: '' };
  globalThis.__vqrMemoryReadLog = [];
  expect((await mark('3_memory')).error.message).toBe(
    '第 2 站不能空口标记 —— 记忆文件还没被真正读过（一条读取记录都没有）。',
  );
  globalThis.__vqrMemoryReadLog = [1, 2, 3, 4].map(at => ({ ...read, at }));
  const reply = await mark('3_memory');
  expect(reply).toMatchObject({ stepName: '读记忆', readLog: [{ at: 2 }, { at: 3 }, { at: 4 }] });
  expect(reply.error.message).toContain('（上次读取：0 个文件 / 0 条 / 20 字符）');
  globalThis.__vqrMemoryReadLog.unshift({ ...read, items: 1 });
  expect(await mark('3_memory')).toMatchObject({ success: true });
});

it('the self-check station shows how the user’s own list is recited', async () => {
  globalThis.__vqrSelfcheckItems = ['- 改了配置文件 → 检查备份', '删除前先看引用方有没有漏'];
  const { error } = await mark('7_selfcheck', { evidence: '过了 3 项：改了配置文件，已备份' });
  expect(error.code).toBe('SELFCHECK_NO_PROOF');
  expect(error.message).toMatch(/^第 7 站「自检」还要补实证：第 7 站「自检」必须\*\*对照/);
  expect(error.hint).toContain(`再写本轮怎么做的。
   【正确格式 · 直接用你清单里的规则原文开头】
     改了配置文件 → 本轮……（你怎么做的、证据是什么）
     删除前先看引用方有没有漏 → 本轮……（同上）

   【本次命中】1 条真实清单项（**至少要 2 条**，还差 1 条）
   【三个最常见的错】`);
  const list = join(brain, 'G-selfcheck.md');
  const station = () => executeTool('pipeline_status', { step: '自检' }, { workspaceDir: root });
  expect(error.hint).toContain(list);
  expect(await station()).toMatchObject({ output: expect.stringContaining(list) });

  // A fresh machine has none.
  globalThis.__vqrSelfcheckItems = [];
  const { hint } = (await mark('7_selfcheck', { evidence: '检查过了' })).error;
  expect(hint).toMatch(/^例：「.*7 通过 0 失败」$/);
  expect(await station()).toMatchObject({ output: expect.not.stringContaining(list) });
  expect(await mark('7_selfcheck', { evidence: '51 suites passed, 0 failed' })).toMatchObject({
    success: true,
  });
});

describe('the station for lessons', () => {
  const learn = () => codeOf(mark('10_growth'));

  it('wants a rule file to change after the baseline of the code station', async () => {
    writeFileSync(join(brain, 'G-rules.md'), '# 规则\n- 一\n- 二\n');
    expect(await codeOf(mark('5_code', { evidence: '改好了' }))).toBe('EVIDENCE_TOO_SHORT');
    expect(readTicket(root, SESSION)?._growth_snapshot).toEqual({
      'G-observations': 'absent',
      'G-rules': '21:2',
      'G-assertions': 'absent',
      'L4-rules': 'absent',
      项目断言: 'absent',
    });
    put('.vqr/assertions/README.md', '- 说明');
    put('.vqr/assertions/项目断言.md', '');
    expect(await learn()).toBeUndefined();
    begin([], { _growth_snapshot: { ...readTicket(root, SESSION)!._growth_snapshot, 项目断言: '0:0' } });
    expect(await learn()).toBe('GROWTH_NOT_SEDIMENTED');
    expect(await codeOf(mark('10_growth', { evidence: '这次无新经验，只是改了个错别字' }))).toBeUndefined();
    rmSync(join(root, '.vqr', 'assertions'), { recursive: true });
    expect(await learn()).toBe('GROWTH_NOT_SEDIMENTED');
    writeFileSync(join(brain, 'G-rules.md'), '# 规则\n- 一\n');
    expect(await learn()).toBeUndefined();
  });

  it('passes the first time without a baseline', async () => {
    expect(await learn()).toBeUndefined();
    expect(await learn()).toBe('GROWTH_NOT_SEDIMENTED');
  });
});

it('the commit station counts only commits of the tool', async () => {
  expect((await mark('11_commit', { skip: true })).error.message).toBe(
    '第 11 站「闸门提交」不能自报 —— 必须真的用过 `git_commit` 工具。',
  );
  begin([], { _last_git_commit: { sha: 'abcdef12' } });
  expect(await mark('11_commit')).toMatchObject({ success: true });
});

it.each([
  ['太忙', 'SKIP_REASON_VAGUE', '跳过必须写清理由 —— 现在写的是「太忙」，太敷衍。'],
  [
    '没有可以部署的东西',
    'EVIDENCE_TOO_SHORT',
    '这一站的 evidence 不合格：evidence 太短（9 字）。要写清**具体做了什么、结果是什么**。',
  ],
])('the reason "%s" is too little to skip a station', async (evidence, code, message) => {
  expect((await mark('12', { evidence, skip: true })).error).toMatchObject({ code, message });
});
