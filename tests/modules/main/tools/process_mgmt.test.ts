// Linux only: it watches processes of its shell.
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { copyFileSync, existsSync, mkdtempSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import processTool from '../../../../app/modules/main/tools/process_mgmt';
import { putPrograms } from '../../../programs';

const folder = mkdtempSync(join(tmpdir(), 'processes-'));
/** Other runs on this machine don't share it. Linux keeps no longer names. */
const NAME = `vqr ${process.pid}`;
const program = join(folder, `${NAME}.exe`);
copyFileSync(execFileSync('which', ['sleep']).toString().trim(), program);

const started: ChildProcess[] = [];
function startDemo() {
  const child = spawn(program, ['600']);
  started.push(child);
  return child;
}
const endOf = (child: ChildProcess) =>
  new Promise(resolve => child.once('exit', (_code, signal) => resolve(signal)));
afterAll(() => {
  for (const child of started) child.kill('SIGKILL');
});
afterEach(() => void vi.unstubAllEnvs());

it('lists the idle process, but does not end it', async () => {
  putPrograms({ tasklist: `echo '"System Idle Process","0","Services","0","8 K"'` });
  const { processes, count } = await processTool.run({ action: 'list' });
  expect({ processes, count }).toEqual({ processes: [{ name: 'System Idle Process', pid: 0 }], count: 1 });
  expect(await processTool.run({ action: 'kill', name: 'System Idle Process' })).toMatchObject({
    success: false,
    result: '未找到PID: System Idle Process',
  });
});

it('lists what runs', async () => {
  const { pid } = startDemo();
  const result = await processTool.run({ action: '' });
  expect(result).toMatchObject({
    success: true,
    hint: expect.stringContaining(`共 ${result['count']} 个进程`),
  });
  expect(result['processes']).toContainEqual({ name: `${NAME}.exe`, pid });
});

describe('kill', () => {
  it('ends the given id, or the first process of a name without its ending, and names the others', async () => {
    const byId = startDemo();
    const ended = endOf(byId);
    const result = await processTool.run({ action: 'kill', pid: byId.pid, name: NAME });
    expect(result).toMatchObject({ success: true, result: `已终止进程: ${NAME} (PID:${byId.pid})` });
    expect(await ended).toBe('SIGKILL');

    const pids = [startDemo(), startDemo()].map(child => String(child.pid));
    const named = await processTool.run({ action: 'kill', name: NAME.toUpperCase() });
    const [, ending] = RegExp(`^已终止进程: ${NAME.toUpperCase()} \\(PID:(\\d+)\\)$`).exec(
      String(named['result']),
    )!;
    expect(named.hint).toContain(pids.find(pid => pid !== ending));
  });

  it('spares a process that has got the number of the one that is meant', async () => {
    const { pid } = startDemo();
    const result = await processTool.run({ action: 'kill', pid, name: 'notepad' });
    expect(result).toMatchObject({
      success: false,
      result: `没有终止：PID ${pid} 现在是 ${NAME}.exe，不是 notepad`,
    });
    expect(process.kill(pid!, 0)).toBe(true);
  });

  it.each([
    ['a missing process', { name: 'no-such' }, '进程未找到: no-such', 'not_found'],
    ['a pattern', { name: 'vqr*' }, '进程未找到: vqr*', 'not_found'],
    ['a name with commands', { name: `x" & touch "${folder}/trace` }, '进程未找到: ', 'not_found'],
    ['a group of processes', { pid: -1 }, '终止失败: PID:-1 - ', 'error'],
    ['an id that nobody has', { pid: 2 ** 31 - 2 }, '终止失败: PID:2147483646 - ', 'error'],
  ])('reports %s as a failure', async (_name, params, text, outcome) => {
    const result = await processTool.run({ action: 'kill', ...params });
    expect(result).toMatchObject({ success: false, outcome, result: expect.stringContaining(text) });
    expect(result.error?.message).toBe(result['result']);
    expect(existsSync(join(folder, 'trace'))).toBe(false);
  });
});

it('tells a process that is gone from one that may not be ended', async () => {
  const kill = vi.spyOn(process, 'kill');
  for (const [code, hint] of [
    ['ESRCH', '可能已经退出'],
    ['EPERM', '请用户在任务管理器里'],
  ]) {
    kill.mockImplementationOnce(() => {
      throw Object.assign(new Error(code), { code });
    });
    expect((await processTool.run({ action: 'kill', pid: 7 })).hint).toContain(hint);
  }
  kill.mockRestore();
});

describe('wait', () => {
  const clock = createRequire(import.meta.url)('../../../../dist/app/common/sleep.js');
  const pause = vi.spyOn(clock, 'sleep').mockResolvedValue(undefined);
  beforeEach(() => pause.mockClear());

  it('sees a process that starts later', async () => {
    // One check looks for the name as given and with its ending.
    putPrograms({
      tasklist: `echo >> "$0.calls"; [ $(wc -l < "$0.calls") -le 2 ] || echo '"vqr demo.exe","7"'`,
    });
    expect(await processTool.run({ action: 'wait', name: 'VQR Demo' })).toMatchObject({
      success: true,
      result: '进程已检测到: VQR Demo',
      attempts: 2,
    });
  });

  it('gives up after 30 checks', async () => {
    putPrograms({ tasklist: `echo '"vqr demo 2.exe","7"'` });
    const result = await processTool.run({ action: 'wait', name: 'vqr demo' });
    expect(result).toMatchObject({ success: false, result: '等待超时，未检测到: vqr demo', attempts: 30 });
    expect(pause.mock.calls).toEqual(Array(29).fill([1000]));
  });
});

it.each([
  [{ action: 'kill' }, '执行失败：需要指定 pid 或 name'],
  [{ action: 'wait' }, '执行失败：需要指定进程名称'],
  [{ action: 'stop' }, '执行失败：未知操作: stop——请用 list、kill 或 wait'],
])('fails for %j', async (params, summary) => {
  expect(await processTool.run(params)).toMatchObject({ success: false, summary });
});

it('says why it can not list', async () => {
  vi.stubEnv('PATH', '/nowhere');
  const { summary } = await processTool.run({ action: 'list' });
  expect(summary).toMatch(/^执行失败：获取进程列表失败: .*ENOENT/);
});
