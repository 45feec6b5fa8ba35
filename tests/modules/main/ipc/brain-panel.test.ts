// Linux only: it needs git.
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { claim } from '../../../../ai/tools/brain-lock';
import { STEPS } from '../../../../ai/tools/brain-ticket';
import { localDate } from '../../../../app/common/logger';
import { stop } from '../../../../app/modules/main/brain/brain-watch';
import type { cockpitStatus, PollHint } from '../../../../app/modules/main/brain/cockpit/cockpit-status';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import { register } from '../../../../app/modules/main/ipc/brain-panel';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { openedElsewhere } from '../../../../standin/electron/desktop';
import { channels, request } from '../../../channels';
import { makeProject, makeRepository } from '../../../project';

register({ channels, writeLog: () => {} } as unknown as HandlerDeps);

type Reply = Extract<Awaited<ReturnType<typeof cockpitStatus>>, { rootPath: string }>;
const poll = (root: string, hint?: PollHint) => request('brain-panel-status', root, hint) as Promise<Reply>;

afterEach(stop);

const TODAY = localDate('-');
const LOGS = '开发文档/01-变更日志';

/** Writes a text, later than whatever was there. */
function put(root: string, name: string, text: string) {
  const file = join(root, name);
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, text);
  later += 1000;
  utimesSync(file, new Date(later), new Date(later));
}
let later = Date.now();

describe('what has happened since the last poll', () => {
  let { root, git } = makeRepository();
  beforeEach(() => {
    const many = Array.from({ length: 10 }, (_, place) => `src/${place}.js`);
    ({ root, git } = makeRepository('.vqr/gate', 'a.js', 'two blanks.js', 'MEMORY', ...many));
  });

  /** Polls, and answers what was logged. */
  async function seen() {
    const file = join(root, '.vqr/telemetry.jsonl');
    rmSync(file, { force: true });
    await poll(root);
    const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
    return lines.map(line => JSON.parse(line).detail);
  }

  it('is logged once: changes, commits, the plan of the day and the memory', async () => {
    expect([await seen(), await seen()]).toEqual([[], []]);
    put(root, 'two blanks.js', '1');
    for (const name of ['dist/x.js', 'lib/_probe.js', 'README.md', '新.py']) put(root, name, '1');
    expect(await seen()).toEqual(['📝 two blanks.js', '📝 新.py']);
    put(root, 'two blanks.js', '2');
    expect(await seen()).toEqual(['📝 two blanks.js']);

    const many = Array.from({ length: 10 }, (_, place) => `src/${place}.js`);
    for (const name of many) put(root, name, '1');
    expect(await seen()).toHaveLength(10);
    for (const name of many) put(root, name, '2');
    expect(await seen()).toHaveLength(6);

    put(root, 'VQR-AGENT-MEMORY.md', '1');
    git('add', '-A');
    git('commit', '-qm', 'x'.repeat(70));
    put(root, `${LOGS}/${TODAY}.3qa.md`, '计划');
    expect(await seen()).toEqual([`🔀 提交: ${'x'.repeat(60)}`, '🚦 三问三答凭证已产出（门1通过）']);
    put(root, 'VQR-AGENT-MEMORY.md', '2');
    expect(await seen()).toEqual(['🧠 记忆已更新']);
  });

  it('is logged once by polls that overlap, and not at all after one of another project', async () => {
    await seen();
    put(root, 'a.js', '1');
    await Promise.all([poll(root), poll(root), poll(root)]);
    const log = readFileSync(join(root, '.vqr/telemetry.jsonl'), 'utf8');
    expect(log).toMatch(/^\{"ts":"[\d-]{10}T[\d:.]{12}[+-]\d\d:\d\d","tool":"sentinel",.*\}\n$/);
    put(root, 'a.js', '2');
    await poll(makeProject().root);
    expect(await seen()).toEqual([]);
  });
});

it('tells how far the day has come', async () => {
  const { root, git, write } = makeRepository('.vqr/gate', 'a.js', 'b.js', 'c.css', '店 铺/d.js');
  // Also below the top of the repository.
  expect(await poll(join(root, '店 铺'))).toMatchObject({ git: { is_repo: true }, gitHint: null });
  const clean = await poll(root);
  expect(clean).toMatchObject({
    day: TODAY,
    git: { is_repo: true, branch: 'main', changes: { all: [], total: 0 } },
    pipeline: { commit: true, last_commit_msg: 'first', quality: true, voucher: false, changelog: false },
    skipWarn: false,
    gitHint: null,
  });
  expect([clean.gate, clean.pipeline.gate, clean.pipeline.deploy]).toEqual([undefined, undefined, undefined]);

  write('a.js', 'b.js', 'c.css', '店 铺/d.js');
  const changed = await poll(root);
  expect(changed.pipeline.quality).toBe(false);
  expect(changed.git.changes?.all[0]).toEqual({ flag: 'M', file: 'a.js' });
  expect(changed).toMatchObject({ skipWarn: true, skipFiles: ['a.js', 'b.js', 'c.css', '店 铺/d.js'] });
  appendFileSync(join(root, 'a.js'), '// 🍞');
  appendFileSync(join(root, '店 铺/d.js'), '// 🍞');

  const verdict = { verdict: 'FAIL', score: 3, total: 8, reasons: ['自检未通过'], time: 't' };
  put(root, '.git/vqr-gate-last.txt', JSON.stringify(verdict));
  put(root, `${LOGS}/变更日志-${TODAY}.md`, '### 改动\n自检结果摘要\n');
  put(root, '.vqr/skills/one/SKILL.md', '');
  git('update-ref', 'refs/remotes/origin/master', 'HEAD');
  const { pipeline, gate } = await poll(root);
  expect(gate).toEqual({ pass: false, score: 3, total: 8, reasons: ['自检未通过'], time: 't' });
  expect(pipeline).toMatchObject({
    quality: true,
    gate: false,
    changelog: true,
    selfcheck: true,
    docs: false,
    skills: true,
    deploy: true,
  });
  put(root, '.git/vqr-gate-last.txt', 'PASS\n');
  expect((await poll(root)).gate).toMatchObject({ pass: true, reasons: ['PASS'] });
});

it('shows the plugs, and which of them are old', async () => {
  const { root } = makeProject();
  put(root, 'AGENTS.md', '<!-- VQR-BRAIN-BEGIN -->\nold\n<!-- VQR-BRAIN-END -->');
  const { plugs, plugStale, git, gitHint } = await poll(root);
  expect(plugs.filter(({ installed }) => installed).map(({ name }) => name)).toEqual([
    'Codex CLI',
    'ZID/通用 agents',
    'CodeBuddy',
    'WorkBuddy',
  ]);
  expect(plugs).toHaveLength(9);
  expect(plugStale).toMatchObject({ stale: true, files: [{ file: 'AGENTS.md', reason: 'legacy-v1' }] });
  expect(git).toEqual({ is_repo: false, branch: null, changes: null });
  expect(gitHint).toMatch(/^本项目不是 git 仓库/);
});

it('refuses a project that is gone', async () => {
  const gone = join(makeProject().root, 'gone');
  expect(await poll(gone)).toEqual({ ok: false, error: `目录不存在: ${gone}` });
});

describe('the lanes of the conversations', () => {
  const { root } = makeProject();
  function ticket(task_id: string, more: object) {
    const steps = { '2_skill': { done: true } };
    put(
      root,
      `.vqr/tickets/.ticket-${task_id}.json`,
      JSON.stringify({ task_id, title: task_id, steps, ...more }),
    );
  }
  const ids = (lanes: { task_id?: string }[] | undefined) => lanes?.map(({ task_id }) => task_id);

  it('show who works, who has finished and who holds files', async () => {
    for (let place = 1; place <= 6; place++) ticket(`open${place}`, { opened_at: `2026-08-0${place}` });
    ticket('undated', {});
    ticket('done', { status: 'closed', opened_at: '2026-08-09', closed_at: '2026-08-10' });
    ticket('void', { status: 'voided', opened_at: '2026-08-09' });
    for (const task_id of ['open5', 'done']) {
      claim(root, { task_id, files: [`${task_id}.js`], task: 't', session: { tool: 'vqr' } });
    }
    const { sessions } = await poll(root);
    expect(ids(sessions.tickets)).toEqual(['open6', 'open5', 'open4', 'open3']);
    expect(ids(sessions.finishedTickets)).toEqual(['done']);
    expect(sessions.tickets[0]).toMatchObject({
      session: { tool: 'vqr', name: 'open6' },
      done: 1,
      total: 12,
      current: '3_memory',
      current_name: '读记忆',
      finished: false,
    });
    expect(sessions.sessions).toMatchObject([
      { task_id: 'open5', locked: true, files: ['open5.js'], done: 1 },
      { task_id: 'done', locked: true, noTicket: true, done: 0, total: 12, current: STEPS[0]!.k },
      { task_id: 'open6', locked: false, files: [] },
      { task_id: 'open4' },
      { task_id: 'open3' },
    ]);

    const own = (await poll(root, { sessionId: ' done ' })).sessions;
    expect(own.tickets).toMatchObject([{ task_id: 'done', finished: false, closed_at: '2026-08-10' }]);
    expect(own.finishedTickets).toEqual([]);
    expect((await poll(root, { sessionId: 'new' })).sessions.tickets).toEqual([]);
  });
});

it('keeps rare events in sight of frequent ones', async () => {
  const { root } = makeProject();
  const event = (name: string, detail: number) => `{"ts":"","event": "${name}","detail":${detail}}\n`;
  const many = (name: string, count: number) =>
    Array.from({ length: count }, (_, place) => event(name, place)).join('');
  put(
    root,
    '.vqr/telemetry.jsonl',
    event('lock_denied', 0) +
      many('commit_pass', 25) +
      '{"event":"ticket_skip", broken\n' +
      many('file_change', 3000) +
      'not a record',
  );
  const { telemetry, blocked } = await poll(root);
  expect(telemetry).toHaveLength(20);
  expect(telemetry.slice(0, 2)).toEqual([
    { ts: '', tool: 'unknown', event: 'corrupt_line', detail: 'not a record' },
    { ts: '', event: 'commit_pass', detail: 24 },
  ]);
  expect(blocked).toMatchObject([{ event: 'corrupt_line' }, { event: 'lock_denied' }]);
});

it("sums up the rules that grew out of the day's work", async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-08-05T17:00:00Z') });
  const { root } = makeProject();
  const log = `### 规则生长
| 经验 | 去向 |
|---|---|
| **先查** 引用方 | ** 闸门 ** |
#### 细节
| 不加粗 | 记忆 |
| 三栏 | 也行 | **记忆** |
### 改动
| 不算 | **记忆** |
###规则生长
| 第二段 | **闸门** | x |
`;
  put(root, `${LOGS}/变更日志-2026-08-06.md`, log);
  const { growth } = await poll(root);
  vi.useRealTimers();
  expect(growth).toEqual({
    ok: true,
    date: '2026-08-06',
    total: 3,
    byTo: { 闸门: 2, 记忆: 1 },
    items: [
      { exp: '先查 引用方', to: '闸门' },
      { exp: '三栏 | 也行', to: '记忆' },
      { exp: '第二段', to: '闸门' },
    ],
  });
});

describe('memory', () => {
  it('comes from the layers, with its source apart', async () => {
    const { root } = makeProject();
    const long = '长'.repeat(100);
    put(root, '.vqr/memory/L3-project.md', `- 用 pnpm（来源:小王）\n- ${long}\n`);
    const { memory, memoriesV2 } = await poll(root);
    expect(memoriesV2).toEqual([
      { layer: '项目记忆', file: 'L3-project.md', text: '用 pnpm', source: '小王', idx: 0, key: 'L3' },
      { layer: '项目记忆', file: 'L3-project.md', text: long, source: '', idx: 1, key: 'L3' },
    ]);
    expect(memory).toEqual(['[项目记忆]用 pnpm', `[项目记忆]${'长'.repeat(78)}…`]);
  });

  it('comes from the fuller file where there are no layers', async () => {
    const { root } = makeProject();
    put(root, 'ai/MEMORY.md', '- 一二三\n- ab\n');
    put(root, 'VQR-AGENT-MEMORY.md', '- 甲乙丙\n');
    const first = await poll(root);
    expect(first.memoriesV2).toEqual([{ layer: '记忆', file: 'MEMORY.md', text: '一二三', source: '' }]);
    put(root, 'VQR-AGENT-MEMORY.md', '- 甲乙丙\n  - 丁戊己\n');
    expect((await poll(root)).memory).toEqual(['[记忆]甲乙丙', '[记忆]丁戊己']);
  });
});

describe('brain files', () => {
  const ASSERTIONS = '# 断言\n<!--\n- 改了 `x` → 必须同步 `y`\n-->\n- 改了 `a` → 必须同步 `b`\n- 随便写\n';

  it('of the user and of the project are told with what somebody wrote into them', async () => {
    const { root } = makeProject();
    const brain = join(app.getPath('userData'), 'brain');
    put(brain, 'G-assertions.md', ASSERTIONS);
    put(brain, 'G-rules.md', '# 规则\n\n<!-- - 例 -->\n');
    put(root, '.vqr/assertions/a.md', ASSERTIONS);
    put(root, '.vqr/assertions/readme.md', ASSERTIONS);
    const { userGlobal, projectFiles } = await poll(root);
    const byKey = (files: { key: string }[]) => Object.fromEntries(files.map(file => [file.key, file]));
    expect(byKey(userGlobal.files)).toMatchObject({
      rules: { filled: false, items: 0 },
      assertions: { filled: true, items: 1, total: 2, readonly: true },
    });
    expect(byKey(projectFiles.files)).toMatchObject({
      preflight: { exists: false, filled: false },
      assertions: { exists: true, items: 1, total: 3, preview: '- 改了 `a` → 必须同步 `b`\n- 随便写' },
      gate: { gate: true, summary: '断言 1 条生效（共 2 条）' },
    });
  });

  it('are opened, and made first where they are missing', async () => {
    const { root } = makeProject();
    const brain = join(app.getPath('userData'), 'brain');
    const opened = () => openedElsewhere.splice(0).map(({ target }) => target);
    const file = join(brain, 'G-preflight.md');
    expect(await request('brain-open-user-global', 'preflight')).toEqual({
      ok: true,
      path: file,
      opened: true,
    });
    expect(readFileSync(file, 'utf8')).toBe('# 我的全局预案\n\n');
    expect(await request('brain-open-user-global', 'x')).toEqual({ ok: false, error: '未知文件: x' });

    const folder = join(root, '.vqr/assertions');
    await request('brain-open-project-file', { rootPath: root, key: 'assertions' });
    expect(opened()).toEqual([file, join(folder, 'README.md'), folder]);
    writeFileSync(join(folder, 'README.md'), 'mine');
    await request('brain-open-project-file', { rootPath: root, key: 'assertions' });
    expect(readFileSync(join(folder, 'README.md'), 'utf8')).toBe('mine');
    opened();
    await request('brain-open-project-file', { rootPath: root, key: 'gate' });
    expect(opened()).toEqual([join(root, '.vqr/gate')]);
    expect(readdirSync(join(root, '.vqr/gate'))).toEqual([]);
    expect(await request('brain-open-project-file')).toEqual({ ok: false, error: '未找到项目根' });
  });
});

it('leaves the channels of others standing when the kit is missing', () => {
  const handle = vi.fn();
  const { base } = kitRoots;
  kitRoots.base = '/nowhere';
  register({ channels: { handle }, writeLog: () => {} } as unknown as HandlerDeps);
  kitRoots.base = base;
  expect(handle).not.toHaveBeenCalled();
});
