import fs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { STEPS } from '../../../../ai/tools/brain-ticket';
import type { StationList } from '../../../../app/common/pipeline-ticket';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import * as store from '../../../../app/modules/main/pipeline/pipeline-store';

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'store-'));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const fileOf = (id: string) => join(root, '.vqr', 'tickets', `.ticket-${id}.json`);
const stored = (id: string) => JSON.parse(readFileSync(fileOf(id), 'utf8'));
const record = (k: string, more = {}) => ({
  k,
  done: true,
  at: '2026-05-01T08:00:00.000Z',
  evidence: '改了 a.ts',
  ...more,
});

function write(id: string, steps: StationList, more = {}) {
  return store.writeTicket(root, id, { ...store.ensureTicket(root, id), steps, ...more });
}

describe('tickets', () => {
  it('lie in files of their own, whatever the id, and only from the first write on', () => {
    expect(store.ensureTicket(root, '任务 a/b:c')).toMatchObject({
      task_id: '任务 a/b:c',
      steps: [],
      files: [],
    });
    expect([store.readTicket(root, 'a'), store.readTicket('', 'a')]).toEqual([null, null]);
    expect(readdirSync(root)).toEqual([]);
    write('任务 a/b:c😀', []);
    write('', []);
    expect(readdirSync(join(root, '.vqr', 'tickets')).sort()).toEqual([
      '.ticket-___a_b_c__.json',
      '.ticket-default.json',
    ]);
    expect(stored('default').task_id).toBe('default');
  });

  it('hold the stations as a map and hand them out as a list', () => {
    const long = 'x'.repeat(500);
    const steps = [
      record('5_code', { evidence: '旧' }),
      record('5_code', { note: 'mine' }),
      record('9_docs', { skipped: true, evidence: long }),
      record('8_changelog', { skipped: true, skip_reason: long }),
    ];
    const ticket = { ...store.ensureTicket(root, 'a'), steps, files: ['a.ts'] };
    store.writeTicket(root, 'a', ticket);
    const map = {
      '5_code': { done: true, at: '2026-05-01T08:00:00.000Z', evidence: '改了 a.ts' },
      '9_docs': expect.objectContaining({ skipped: true, skip_reason: long.slice(0, 300), evidence: long }),
      '8_changelog': expect.objectContaining({ skip_reason: long.slice(0, 300) }),
    };
    expect(stored('a')).toMatchObject({
      steps: map,
      steps_map: map,
      _stepsArr: steps,
      status: 'open',
      locked_files: ['a.ts'],
    });

    // Written again as it is in memory now, it changes no more.
    const first = readFileSync(fileOf('a'), 'utf8');
    store.writeTicket(root, 'a', ticket);
    expect(readFileSync(fileOf('a'), 'utf8')).toBe(first);
    expect(store.ensureTicket(root, 'a').steps.map(({ k }) => k)).toEqual([
      '5_code',
      '9_docs',
      '8_changelog',
    ]);
  });

  it('close with the last station, keep their first time, and come back from being voided', () => {
    vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z'), toFake: ['Date'] });
    write('a', [record('5_code')]);
    writeFileSync(fileOf('a'), JSON.stringify({ ...stored('a'), status: 'voided', void_reason: '任务中断' }));
    vi.setSystemTime(new Date('2026-05-02T08:00:00Z'));
    write('a', [record('5_code')]);
    expect(stored('a')).toMatchObject({
      status: 'open',
      void_reason: '任务中断',
      opened_at: '2026-05-01T08:00:00.000Z',
    });
    write(
      'a',
      STEPS.map(({ k }) => record(k)),
    );
    expect(stored('a').status).toBe('closed');
  });

  it('that are damaged count as none, and one that cannot be written is told', () => {
    const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
    mkdirSync(join(root, '.vqr', 'tickets'), { recursive: true });
    writeFileSync(fileOf('a'), '{"task_id": "a", "st');
    writeFileSync(fileOf('b'), '[1]');
    expect([store.readTicket(root, 'a'), store.readTicket(root, 'b')]).toEqual([null, null]);
    writeFileSync(join(root, 'file'), '');
    expect(store.writeTicket(join(root, 'file'), 'a', {})).toBe(false);
    expect(warned.mock.calls.map(([line]) => String(line).slice(0, 24))).toEqual([
      '[pipeline-store] 读凭证失败: ',
      '[pipeline-store] 写凭证失败: ',
    ]);
  });

  it('that another program holds for a moment keep their stations', () => {
    write('a', [record('5_code')]);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    vi.spyOn(fs, 'readFileSync').mockImplementationOnce(() => {
      throw new Error('EBUSY');
    });
    expect(store.writeTicket(root, 'a', store.ensureTicket(root, 'a'))).toBe(false);
    expect(stored('a').steps).toHaveProperty('5_code');
  });
});

it('lights the first two stations once, and leaves a record of the agent alone', () => {
  write('a', [record('3_memory')]);
  store.markStatusChecked(root, 'a');
  const first = readFileSync(fileOf('a'), 'utf8');
  expect(JSON.parse(first).steps).toMatchObject({
    '2_skill': { done: true, auto: true, evidence: '调 pipeline_status 时自动点亮（技能加载）' },
    '3_memory': { evidence: '改了 a.ts' },
  });
  store.markStatusChecked(root, 'a');
  expect(readFileSync(fileOf('a'), 'utf8')).toBe(first);
  expect([...store.doneSet({ _status_checked: true })]).toEqual(['2_skill', '3_memory']);
});

it.each([
  ['4_preflight', '4_preflight'],
  [' 12 ', '12_deploy'],
  [3, '4_preflight'],
  ['侦察', '4_preflight'],
  ['4_prefligt', '1_lock'],
  ['改码质量', '6_quality'],
  ['0', ''],
  ['13', ''],
  ['喝茶', ''],
  ['  ', ''],
  [undefined, ''],
])('takes %j for the station "%s"', (given, key) => {
  expect(store.resolveStepKey(given)).toBe(key);
});

describe('the progress text', () => {
  it('names the next station, marks the asked one, and ends with the page’s copy', () => {
    const ticket = { _status_checked: true, steps: { '5_code': record('5_code', { skipped: true }) } };
    const lines = store.renderProgress(ticket, '7_selfcheck').split('\n');
    expect(lines.slice(0, 2)).toEqual([
      '**12 站进度：已完成 3 / 12**',
      `👉 **下一步：第 3 站 [🔍 侦察+预案]** —— ${STEPS[2]!.desc}`,
    ]);
    expect(lines.slice(3, -2)).toEqual([
      '1. ✅ [📚 技能加载] 技能加载（自动）',
      '2. ✅ [🧠 读记忆] 读记忆（自动）',
      '3. ○ [🔍 侦察+预案] 侦察+预案',
      '4. ○ [🔒 开工锁] 开工锁',
      '5. ✅ [✏️ 改码] 改码',
      '6. ○ [🧹 改码质量] 改码质量',
      '7. 👉 [🧪 自检] 自检',
      '8. ○ [📝 变更日志] 变更日志',
      '9. ○ [📄 文档联动] 文档联动',
      '10. ○ [🌱 规则生长] 规则生长',
      '11. ○ [📦 闸门提交] 闸门提交（Git钩子）',
      '12. ○ [🚀 部署] 部署',
    ]);
    const machine = JSON.parse(/^<!--VQR_PIPELINE:(.*)-->$/.exec(lines.at(-1)!)![1]!);
    expect(machine).toEqual(store.machineOf(ticket));
    expect(machine).toMatchObject({ total: 12, done: 3, next: 3 });
  });

  it('says when all is done', () => {
    const ticket = { steps: STEPS.map(({ k }) => record(k)) };
    expect(store.renderProgress(ticket)).toContain('\n🎉 **12 站全部完成**\n');
    expect(store.machineOf(ticket).next).toBe(0);
  });
});

it('tells a damaged installation once, and works on without the stations', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const roots = { ...kitRoots };
  const require = createRequire(import.meta.url);
  const path = require.resolve('../../../../dist/app/modules/main/pipeline/pipeline-store');
  const loaded = require.cache[path];
  delete require.cache[path];
  Object.assign(kitRoots, { resources: undefined, base: root, application: root });
  try {
    const fresh = require(path) as typeof store;
    expect([fresh.getSteps(), fresh.getSteps(), fresh.renderProgress(null)]).toEqual([
      [],
      [],
      '（12 站定义加载失败）',
    ]);
    expect(fresh.machineOf({ _status_checked: true })).toEqual({ total: 0, done: 2, next: 0, items: [] });
    fresh.markStatusChecked(root, 'a');
    expect(stored('a').status).toBe('open');
    expect(warned).toHaveBeenCalledExactlyOnceWith(
      '[pipeline-store] 12 站定义加载失败（ai/tools/brain-ticket 找不到）',
    );
  } finally {
    require.cache[path] = loaded;
    Object.assign(kitRoots, roots);
  }
});
