// Linux only: there the desktop is simulated.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserWindow } from 'electron';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ProgressEvent, ToolInstruction, ToolResult } from '../../../../app/common/tool-types';
import { getScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import { runSteps } from '../../../../app/modules/main/replay/engine';
import type { Step } from '../../../../app/modules/main/replay/records';
import { executeInstruction } from '../../../../app/modules/main/tool-hub/execute-tool';
import { executeTool } from '../../../../app/modules/main/tools';
import { begin, chat, clicks, done, onWheel, openWindows, record, replay } from './scene';

const at = (absX: number): Step => ({ action: 'click', method: 'absolute', absX, absY: 2, delayBefore: 0 });
const message = { name: '消息', windowTitle: '聊天' } as Step['element'];

beforeEach(() => {
  begin();
  const rect = { x: 320, y: 700, width: 600, height: 60 };
  openWindows(chat({ controls: [{ controlType: 'Edit', name: '消息', value: 'old', rect }] }));
});
afterEach(() => void vi.useRealTimers());

it('text, keys, wheel and pauses follow each other, changed where the caller says so', async () => {
  const steps: Step[] = [
    { action: 'type', element: message, text: 'new' },
    { action: 'get_text', element: message, label: 'read' },
    { action: 'get_text', element: null },
    { action: 'key_combo', combo: 'ctrl + Enter' },
    { action: 'key_combo', combo: 'ctrl+;+f13' },
    { action: 'scroll', windowTitle: '聊天', relX: 10, relY: 20, scrollFindMax: 2, scrollAmtMin: 1.5 },
    { action: 'wait', ms: 0 },
    { action: 'drag' as 'move' },
  ];
  const script = { name: 'test', steps: steps.map(step => ({ ...step, delayBefore: 0 })) };
  const overrides = { step1: { text: 'other' }, step9: { text: 'none' }, step2: null };
  expect(await runSteps(script, overrides)).toMatchObject({
    ...{ success: false, script: 'test', total: 8, ok: 5, failed: 2, effect_verified: false },
    steps: [
      { step: 1, status: 'ok', method: 'type' },
      { step: 2, label: 'read', method: 'get_text', error: null },
      { status: 'failed', text: null, error: '未读到文字' },
      { method: 'key_combo', keys: 'control+enter' },
      { status: 'failed', reason: '组合键键名非法: ;,f13' },
      { method: 'scroll', absX: 310, absY: 220 },
      { method: 'wait' },
      { status: 'skipped', reason: 'Unknown action: drag' },
    ],
    texts: [{ step: 2, label: 'read', text: 'oldother' }],
    hint: expect.stringMatching(/失败的是：第3步「」\(未读到文字\)；第5步「」\(组合键键名非法: ;,f13\)。/),
  });
  expect(done()).toMatchObject([
    { type: 'click', x: 620, y: 730 },
    { type: 'text', text: 'other', way: 'paste' },
    { key: 'Control', change: 'down' },
    { key: 'Enter', change: 'down' },
    { key: 'Enter', change: 'up' },
    { key: 'Control', change: 'up' },
    { type: 'move', x: 310, y: 220 },
    ...[-120, -60, -120, -60].map(amount => ({ type: 'wheel', amount, hwnd: 7 })),
  ]);
  expect(host.isRunning()).toBe(false);
});

it('what a caller gets wrong is named, and so is a picture that never came', async () => {
  const script = { name: 'test', steps: [at(1), { ...at(2), action: 'wait_image', ms: 1 } as Step] };
  const overrides = { step3: { text: 'a' }, '2': { text: 'a' }, step1: { txet: 'a' }, step2: 'a' };
  expect(await runSteps(script, overrides)).toMatchObject({
    success: true,
    hint: expect.stringMatching(
      /等待的图片没有出现：第2步.*overrides 里的 2、step3、step1\.txet、step2 对不上/,
    ),
  });
});

it('a step that breaks ends the replay, and one that was passed over is no success', async () => {
  vi.spyOn(host, 'click').mockRejectedValueOnce(new Error('no mouse'));
  expect(await replay(at(1), at(2))).toMatchObject({
    ...{ success: false, total: 2, steps: [{ status: 'failed', error: 'no mouse' }] },
    hint: expect.stringMatching(/^【回放失败】共 2 步，成功 0 步，失败 1 步。.*再重新回放。$/),
  });
  expect(await replay(at(1), { action: 'drag' as 'move', delayBefore: 0 })).toMatchObject({
    ...{ success: false, effect_verified: true },
    hint: expect.stringMatching(/^【回放结束】共 2 步，成功 1 步.*第2步「」\(Unknown action: drag\)/),
  });
  expect(await replay()).toMatchObject({ success: true, total: 0 });
});

describe('a saved script', () => {
  const save = (name: string, content: unknown) => {
    mkdirSync(join(getScriptsDir(), 'folder'), { recursive: true });
    writeFileSync(
      join(getScriptsDir(), name),
      typeof content === 'string' ? content : JSON.stringify(content),
    );
  };
  const start = async (scriptName: string, more = {}) =>
    (await executeTool('workspace_replay', { scriptName, ...more }, {})) as ToolResult;

  it('is found by its name, with the pictures beside it', async () => {
    openWindows(chat());
    const { anchor, ...step } = await record('click');
    const { base64 = '', ...saved } = anchor!;
    save('folder/测试.json', {
      name: '测试',
      steps: [{ ...step, anchor: { ...saved, imageFile: 'folder/a.png' } }],
    });
    writeFileSync(join(getScriptsDir(), 'folder', 'a.png'), Buffer.from(base64, 'base64'));
    for (const name of ['folder/测试', 'folder\\测试.JSON']) {
      expect(await start(name)).toMatchObject({ success: true, steps: [{ method: 'anchor_match' }] });
    }
    const lost = { step1: { anchor: { ...saved, imageFile: 'folder/b.png' } } };
    expect(await start('folder/测试', { overrides: lost })).toMatchObject({
      hint: expect.stringContaining('锚点图文件不见了'),
    });
    const elsewhere = {
      step1: { anchor: { ...saved, imageFile: 'folder/../../a.png' }, scrollFindMax: 1 },
    };
    writeFileSync(join(getScriptsDir(), '..', 'a.png'), Buffer.from(base64, 'base64'));
    expect((await start('folder/测试', { overrides: elsewhere }))['steps']).toMatchObject([
      { reason: 'anchor_not_found', scrolled: 0 },
    ]);
  });

  it('that is none says so and stays as it is', async () => {
    save('broken.json', '{"steps": [');
    save('other.json', { steps: 'abc' });
    save('null.json', 'null');
    writeFileSync(
      join(getScriptsDir(), 'gbk.json'),
      Buffer.from('7b2273746570733a5b5d2c226e223a22c4e322207d', 'hex'),
    );
    save('../outside.json', { name: '', steps: [] });
    for (const [name, message] of [
      ['none', 'Script not found: none'],
      ['../outside', 'Script not found: ../outside'],
      ['', 'Script not found: '],
      ['broken', '脚本文件读不出来（broken）：'],
      ['other', '脚本里没有步骤列表（steps）'],
      ['gbk', '脚本文件读不出来（gbk）：它不是 UTF-8 编码'],
      ['null', '脚本里没有步骤列表（steps）'],
    ] as const) {
      const { success, summary } = await start(name);
      expect([success, summary]).toEqual([false, expect.stringContaining(`执行失败：${message}`)]);
    }
    expect(readFileSync(join(getScriptsDir(), 'broken.json'), 'utf8')).toBe('{"steps": [');
  });
});

describe('after a cancel', () => {
  let isCancelled = false;
  const cancel = () => {
    isCancelled = true;
  };
  const run = (...steps: Step[]) =>
    runSteps({ name: 'test', steps }, {}, [], { isCancelled: () => isCancelled });
  beforeEach(() => {
    isCancelled = false;
  });
  const cancelled = { success: false, cancelled: true, error: '已取消', ok: 0, failed: 0 };

  it('nothing begins, and pauses end', async () => {
    vi.restoreAllMocks();
    vi.spyOn(console, 'log').mockImplementation(() => {});
    setTimeout(cancel, 50);
    const forever = 1e9;
    expect(await run(at(1), { ...at(2), delayBefore: forever })).toMatchObject({
      ...{ ...cancelled, total: 2, steps: [{ step: 1, status: 'ok' }] },
    });
    isCancelled = false;
    setTimeout(cancel, 50);
    expect(await run({ action: 'wait', ms: forever, delayBefore: 0 }, at(2))).toMatchObject(cancelled);
    expect(await run(at(3))).toMatchObject({ ...cancelled, steps: [] });
    expect(clicks()).toEqual([[1, 2]]);
  });

  it('the wheel turns no more, and what is found then is not clicked', async () => {
    openWindows(chat());
    const lost = await record('click');
    openWindows(chat({ controls: [] }));
    onWheel(turns => {
      if (turns % 3 === 0) cancel();
      if (turns === 6) openWindows(chat());
    });
    const scroll: Step = { action: 'scroll', scrollAmount: 1e6, scrollAmtMin: 1.5, delayBefore: 0 };
    expect(await run(scroll, at(1))).toMatchObject({ ...cancelled, steps: [{ method: 'scroll' }] });
    expect(done()).toMatchObject([{ amount: -120 }, { amount: -60 }, { amount: -120 }]);
    isCancelled = false;
    expect(await run(lost)).toMatchObject({ steps: [{ reason: 'anchor_not_found', scrolled: 3 }] });
    expect(clicks()).toEqual([]);
  });

  it('a step that acts already keeps its result', async () => {
    vi.spyOn(host, 'click').mockImplementationOnce(async () => {
      cancel();
      return true;
    });
    expect(await run(at(1))).toMatchObject({ success: true, ok: 1 });
  });
});

it('a replay of twenty minutes is never taken for a stuck one', async () => {
  vi.restoreAllMocks();
  const minutes = 60_000;
  const steps: Step[] = [
    { action: 'wait', ms: 9 * minutes },
    { action: 'wait', ms: 1000, delayBefore: 11 * minutes },
  ];
  writeFileSync(join(getScriptsDir(), 'long.json'), JSON.stringify({ name: 'long', steps }));
  const sent: ProgressEvent[] = [];
  const log: string[] = [];
  const webContents = { send: (_channel: string, event: ProgressEvent) => sent.push(event) };
  const mainWindow = { isDestroyed: () => false, webContents } as unknown as BrowserWindow;
  const params = { scriptName: 'long', overrides: { step1: { text: 'secret' } } };
  const instruction = { instructions: { steps: [{ id: '1', type: 'workspace_replay', params }] } };
  vi.useFakeTimers();
  const reply = executeInstruction(instruction as ToolInstruction, {
    mainWindow,
    writeLog: (_level, _tag, line) => void log.push(line),
  });
  while (!sent.some(({ phase }) => phase === 'heartbeat')) await sleep(5);
  let isOver = false;
  reply.then(() => {
    isOver = true;
  });
  while (!isOver) await vi.advanceTimersByTimeAsync(minutes);
  expect(await reply).toMatchObject({ results: [{ success: true, total: 2 }] });
  expect(sent.filter(({ phase }) => phase === 'heartbeat').at(-1)).toMatchObject({
    progressNote: '正在回放第 2/2 步',
  });
  expect(log.join()).toContain('"step1":{"text":"（6 字）"}');
  expect(log.join()).not.toContain('secret');
});
