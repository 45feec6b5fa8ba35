/*
 * Drives the tool that watches the system tray, with the scans of the Python bridge replaced by
 * scripted answers. `answer` queues what successive scans see, and `run` starts the tool and
 * pushes the fake clock on until it has finished. Waiting times in the expectations therefore
 * count simulated milliseconds, and half a minute of watching takes no real time.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import * as bridge from '../../../../app/modules/main/processes/py_bridge';
import trayTool from '../../../../app/modules/main/tools/tray_watcher';

type Icon = [name: string, bitmap?: unknown];

/**
 * The tool reaches the scanner through this same module, so the spy stands in for the real
 * process. It stays for the whole file; only its answers are reset between cases.
 */
const scan = vi.spyOn(bridge, 'send');

beforeEach(() => {
  vi.useFakeTimers();
  scan.mockReset();
});
afterEach(() => vi.useRealTimers());

/** The answer to each scan; the last one repeats. A text is a failure. */
function answer(...scans: (Icon[] | string)[]): void {
  scan.mockImplementation(async () => {
    // Takes scans off the queue until one is left, which then serves all later calls. The rest
    // parameter is a new array, so shifting does not alter the tables of the cases.
    const icons = scans.length > 1 ? scans.shift()! : scans[0]!;
    if (typeof icons === 'string') throw new Error(icons);
    return { apps: icons.map(([name, bitmap]) => ({ name, bitmap })), count: icons.length };
  });
}

/**
 * The promise must not be awaited before the timers run: the tool sleeps between scans, and under
 * the fake clock those sleeps would not end.
 */
async function run(params: { action: string } & Record<string, unknown>) {
  const result = trayTool.run(params);
  await vi.runAllTimersAsync();
  return result;
}

it('lists the icons, or says why it can not', async () => {
  answer([['QQ', 1]], '未启动');
  expect(await run({ action: 'scan' })).toMatchObject({
    success: true,
    apps: [{ name: 'QQ', bitmap: 1 }],
    count: 1,
    overflow_count: 0,
  });
  expect(await run({ action: 'scan' })).toMatchObject({
    success: false,
    apps: [],
    error: { message: '托盘扫描失败: 未启动' },
  });
  // The bridge can also report a failure as a normal answer with an `error` field, which has to
  // end as a failed result too.
  scan.mockResolvedValue({ error: '没有托盘' });
  expect(await run({ action: 'watch', app: 'QQ' })).toMatchObject({ error: { message: '没有托盘' } });
});

it('waits for a program', async () => {
  // The match is case-sensitive and looks for a part of the name: `qq` does not count, `腾讯QQ`
  // does. The failed second scan is survived. Four scans have three pauses between them, so 6000
  // ms means 2 s each and the negative interval was not used.
  answer([['qq']], 'x', [['qq']], [['腾讯QQ']]);
  expect(await run({ action: 'watch', app: 'QQ', interval: -1 })).toMatchObject({
    active: true,
    waitedMs: 6000,
    allApps: ['腾讯QQ'],
  });
  answer([['qq']], '没有');
  expect(await run({ action: 'watch', app: 'QQ', singleShot: true })).toMatchObject({
    active: false,
    allApps: ['qq'],
  });
  // Now every scan fails, since the last answer repeats. That must be a failure, not the statement
  // that the program is absent.
  expect(await run({ action: 'watch', app: 'QQ' })).toMatchObject({ success: false });
  answer([]);
  expect(await run({ action: 'watch', app: 'QQ' })).toMatchObject({
    active: false,
    waitedMs: 30_000,
    summary: '超时未检测到目标应用',
  });
});

it('does not know of icons that the user has folded away', async () => {
  // A null count means the number of folded icons is unknown. Not finding the program then proves
  // nothing, so the cases expect null in place of false.
  scan.mockResolvedValue({ apps: [{ name: 'qq' }], overflow_count: null });
  const [watch, once] = [{ action: 'watch', app: 'QQ' }, { singleShot: true }];
  const summary = expect.stringContaining('可能在折叠的隐藏图标里');
  expect(await run(watch)).toMatchObject({ success: true, active: null, waitedMs: 30_000, summary });
  expect(await run({ ...watch, ...once })).toMatchObject({ active: null, allApps: ['qq'], summary });
  expect(await run({ action: 'watch_bitmap', app: 'QQ' })).toMatchObject({ flicker: null, summary });
});

// The first row reads 4, 4, 7, 4, 7: three changes, seen after four pauses of 500 ms, and the
// watch ends early. In the second row the absent icon, the failed scan and the missing picture are
// skipped, so 7 is compared with the earlier 4. That is one change, too little for a flicker, and
// the watch runs its full 25 s.
it.each<[string, (Icon[] | string)[], object]>([
  [
    'an icon that goes to and fro',
    [[['QQ', 4]], [['QQ', 4]], [['QQ', 7]], [['QQ', 4]], [['QQ', 7]]],
    { flicker: true, from_bitmap: 4, to_bitmap: 7, changes: 3, waitedMs: 2000 },
  ],
  [
    'an icon that was away, had no picture, and comes back with another',
    [[['QQ', 4]], [], 'x', [['QQ', null]], [['QQ', 7]]],
    { flicker: false, changes: 1, waitedMs: 25_000, summary: expect.stringContaining('位图变化 1 次') },
  ],
  ['no icon', [[['qq', 4]]], { flicker: false, summary: '目标应用 "QQ" 未在托盘中' }],
])('judges %s', async (_name, scans, result) => {
  answer(...scans);
  expect(await run({ action: 'watch_bitmap', app: 'QQ' })).toMatchObject({ success: true, ...result });
});

// A wrong call comes back as a failed result with the reason in its summary; the promise is not
// rejected.
it.each([
  [{ action: 'click' }, '未知操作: click，支持 scan/watch/watch_bitmap'],
  [{ action: 'watch' }, 'watch 需要 app 参数'],
  [{ action: 'watch_bitmap', app: '' }, 'watch_bitmap 需要 app 参数'],
])('%o fails: %s', async (params, message) => {
  expect(await run(params)).toMatchObject({ success: false, summary: `执行失败：${message}` });
});
