// Linux only: there the desktop is simulated.
import { beforeEach, expect, it, vi } from 'vitest';
import type { ToolResult } from '../../../../app/common/tool-types';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import * as recorder from '../../../../app/modules/main/recorder';
import { S } from '../../../../app/modules/main/recorder/state';
import { runSteps } from '../../../../app/modules/main/replay/engine';
import type { Step } from '../../../../app/modules/main/replay/records';
import { executeTool } from '../../../../app/modules/main/tools';
import { begin, clicks, done, record } from '../replay/scene';

beforeEach(() => {
  begin();
  S._session = null;
});

const at = (absX: number): Step => ({ action: 'click', method: 'absolute', absX, absY: 2, delayBefore: 0 });
const click = (x: number, ctx = {}) =>
  executeTool('workspace_click', { x, y: 2 }, ctx) as Promise<ToolResult>;

/** Holds the first click until it is let go. */
function holdClick() {
  let letGo = () => {};
  const { click } = host;
  const begun = new Promise<void>(resolve => {
    vi.spyOn(host, 'click').mockImplementationOnce(async (...args) => {
      resolve();
      await new Promise<void>(go => {
        letGo = go;
      });
      return click(...args);
    });
  });
  return { begun, letGo: () => letGo() };
}

it('replays and tools take turns with mouse and keyboard, say that they wait, and can be cancelled', async () => {
  const { begun, letGo } = holdClick();
  const first = runSteps({ name: 'a', steps: [at(1), at(2)] });
  await begun;
  const notes: unknown[] = [];
  const second = click(3, { progress: ({ note }: { note: string }) => notes.push(note) });
  const third = runSteps({ name: 'b', steps: [at(4)] });
  const cancelled = await click(5, { isCancelled: () => true });
  expect(cancelled).toMatchObject({ success: false, summary: '执行失败：已取消' });
  expect(await executeTool('window_mgmt', { action: 'list' })).toMatchObject({ success: true });
  expect(notes).toEqual([expect.stringContaining('排队等待')]);
  letGo();
  await Promise.all([first, second, third]);
  expect(clicks().map(([x]) => x)).toEqual([1, 2, 3, 4]);
});

it('a watch lets others work while it looks for its element', async () => {
  const step = await record('wait_element', undefined, { waitRegion: { x: 0, y: 0, width: 90, height: 60 } });
  let isOver = false;
  const watch = { ...step, appearAct: 'notify_llm', waitAct: { type: 'none' } } as const;
  const batch = runSteps({ name: 'a', steps: [watch], __watchPoll: true, __fileName: 'a' }, {}, [], {
    isCancelled: () => isOver,
  });
  expect(await click(3)).toMatchObject({ success: true });
  isOver = true;
  expect(await batch).toMatchObject({ steps: [{ method: 'wait_element_watching' }] });
});

it('nothing happens while a person records', async () => {
  S._session = { ps: { kill: () => true } } as never;
  expect(recorder.isRecording()).toBe(true);
  for (const [tool, params] of [
    ['workspace_click', { x: 1, y: 2 }],
    ['workspace_type', { text: 'a' }],
    ['workspace_key', { keys: ['enter'] }],
    ['window_mgmt', { action: 'focus', hwnd: '7' }],
  ] as const) {
    const { success, summary } = (await executeTool(tool, params)) as ToolResult;
    expect([tool, success, summary]).toEqual([tool, false, expect.stringContaining('用户正在录制操作')]);
  }
  await expect(runSteps({ name: 'a', steps: [at(1)] })).rejects.toThrow('用户正在录制操作');
  S._session = null;

  // One that begins meanwhile ends a replay.
  const { begun, letGo } = holdClick();
  const replay = runSteps({ name: 'a', steps: [at(1), at(2)] });
  await begun;
  S._session = { ps: { kill: () => true } } as never;
  letGo();
  expect(await replay).toMatchObject({
    steps: [{ status: 'ok' }, { error: expect.stringContaining('录制') }],
  });
  expect(done()).toHaveLength(1);
});
