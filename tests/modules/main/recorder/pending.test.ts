import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { PendingView, StepPatch } from '../../../../app/channels/recorder';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import * as cursor from '../../../../app/modules/main/gui/cursor';
import * as recorder from '../../../../app/modules/main/recorder';
import type { RecordingSession, StepRecord } from '../../../../app/modules/main/recorder/records';
import { _insertElementStep } from '../../../../app/modules/main/recorder/session';
import { S } from '../../../../app/modules/main/recorder/state';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'recordings-'));
  setScriptsDir(folder);
  vi.spyOn(cursor, '_getCursorPos').mockReturnValue({ x: 31, y: 42 });
  S._session = S._pendingSession = null;
  S._editingAppend = false;
  // It is open already.
  S._panel = { isDestroyed: () => false, focus() {} } as never;
});

const view = () => recorder.getPendingSession() as PendingView;
const actions = () => view().steps.map(({ text, action }) => text || action);
const type = (...texts: string[]) => texts.map(text => _insertElementStep({ action: 'type', text }));
/** A running session, as `start` makes it. */
const record = (members: Partial<RecordingSession> = {}) => {
  const ps = { kill: () => true } as never;
  S._session = { name: 'a', steps: [], order: 0, startTime: 0, ps, ready: true, baseIndex: 0, ...members };
};

it('begins a script before anything is recorded', () => {
  const wait = recorder.insertAdhocStep({ action: 'wait', ms: 1000 });
  expect(wait).toMatchObject({ success: true, index: 1, step: { order: 1, ms: 1000, absX: 0 } });
  expect(view()).toMatchObject({ name: '未命名脚本', editing: false, originalName: null, description: '' });
  recorder.insertAdhocStep({ action: 'key_combo', combo: ' Ctrl+Shift+V ' });
  expect(view().steps[1]!.combo).toBe('ctrl+shift+v');
  expect(recorder.insertAdhocStep({ action: 'key_combo', combo: ' ' })).toHaveProperty('error', '组合键为空');
  expect(recorder.insertAdhocStep(null)).toHaveProperty('error', '不支持的动作: undefined');
});

it('places a step in its window, whichever way that is measured', () => {
  const place = { x: 100, y: 50, w: 800, h: 600 };
  const edges = { left: 100, top: 50, right: 900, bottom: 650 };
  const written = [place, { ...place, ...edges }, {} as never, null].map(
    windowRect => _insertElementStep({ action: 'click', absX: 400, absY: 300, windowRect }).step,
  );
  expect(written.map(({ relX, relY }) => [relX, relY])).toEqual([
    [300, 250],
    [300, 250],
    [null, null],
    [null, null],
  ]);
  expect(written.map(step => step.windowRect)).toEqual([edges, { ...place, ...edges }, null, null]);
});

it('continues a recording that waits, and takes steps while the last keys come up', async () => {
  type('一', '二', '三');
  Object.assign(S._pendingSession!, { name: '朋友圈/点赞', editing: true, description: '点赞' });
  record({ baseIndex: 3 });
  S._editingAppend = true;
  expect(type('四')[0]).toMatchObject({ index: 4, step: { order: 1 } });
  const stopped = recorder.stop();
  expect(() => recorder.start()).toThrow('已在录制中');
  expect(await recorder.editSaved('x')).toHaveProperty('error', '正在录制中，请先结束录制');
  type('五');
  expect(await stopped).toEqual({ success: true, name: '朋友圈/点赞', count: 5 });
  expect(actions()).toEqual(['一', '二', '三', '四', '五']);
  expect(view()).toMatchObject({ editing: true, description: '点赞' });
  expect(await recorder.stop()).toHaveProperty('error', '未在录制');
});

it('moves and deletes steps', () => {
  type('一', '二', '三');
  recorder.moveSessionStep(1, 0);
  expect(actions()).toEqual(['二', '一', '三']);
  recorder.moveSessionStep(3, -2);
  expect(actions()).toEqual(['二', '三', '一']);
  const edge = '已在最顶/最底，无法继续移动';
  expect([recorder.moveSessionStep(1, -1), recorder.moveSessionStep(3, 1)]).toMatchObject([
    { error: edge },
    { error: edge },
  ]);
  for (const index of [0, 4, 1.5, 'x', undefined]) {
    expect(recorder.deletePendingStep(index)).toHaveProperty('error', '步骤不存在');
    expect(recorder.editSessionStep(index, {})).toHaveProperty('error', '步骤不存在');
  }
  recorder.deletePendingStep(2);
  expect(actions()).toEqual(['二', '一']);
});

it.each([
  [{ action: 'move' }, { absX: 31, absY: 42 }],
  [
    { action: 'move', absX: 0, absY: 250 },
    { absX: 0, absY: 250, relX: null, relY: null },
  ],
  [
    { action: 'move', relX: 0, relY: '7' },
    { relX: 0, relY: 7 },
  ],
  [{ action: 'wait' }, { ms: 1000 }],
  [{ action: 'wait', ms: 0 }, { ms: 0 }],
  [
    { action: 'type', text: 5, delayBefore: 'x' },
    { text: '5', delayBefore: 0 },
  ],
])('inserts %j', (given, written) => {
  expect(recorder.insertSessionStep(given)).toHaveProperty('error', '当前无录制/预览会话');
  record({ baseIndex: 4 });
  expect(recorder.insertSessionStep(given)).toMatchObject({ success: true, index: 5, step: written });
  expect(recorder.insertSessionStep({ action: 'click' })).toHaveProperty('error', '不支持的步骤类型：click');
  S._session = null;
});

it.each([
  [
    { scrollFindStep: 0.4, scrollFindMax: -3 },
    { scrollFindStep: 5, scrollFindMax: 1 },
  ],
  [
    { scrollFindStep: 7.5, scrollFindMax: 51 },
    { scrollFindStep: 8, scrollFindMax: 50 },
  ],
  [{ scrollAmtMin: 0.2 }, { scrollAmtMin: 1 }],
  [{ scrollAmtMin: 1.25 }, { scrollAmtMin: 1.5 }],
  [
    { scrollAmtMin: 60, scrollAmtMax: -1 },
    { scrollAmtMin: 0.5, scrollAmtMax: 50 },
  ],
  [
    { scrollGapMin: 70_000, scrollGapMax: 'x' },
    { scrollGapMin: 0, scrollGapMax: 60_000 },
  ],
  [
    { absX: 5, ms: 'x', dialogSort: 1 },
    { absX: 5, relX: null, relY: 8, ms: 0, dialogSort: true },
  ],
  [
    { text: null, order: 9, action: 'wait' },
    { text: '密码', action: 'type' },
  ],
])('reads the change %j as %j', (patch, changed) => {
  const place = { left: 1, top: 2, right: 9, bottom: 9 };
  _insertElementStep({ action: 'type', text: '密码', absX: 30, absY: 10, windowRect: place });
  expect(recorder.editSessionStep(1, patch)).toEqual({ success: true, index: 1 });
  expect(view().steps[0]).toMatchObject(changed as StepPatch);
});

describe('a saved script', () => {
  const PICTURE = 'UE5H';
  const withPicture = (members: Partial<StepRecord> = {}) =>
    Object.assign(type('密码')[0]!.step, { anchorBase64: PICTURE, ...members });
  const files = () => readdirSync(folder, { recursive: true }).sort();

  it('needs a name and a description, and keeps those of the recording', async () => {
    expect(await recorder.savePending('a')).toHaveProperty('error', '没有待保存的录制');
    type('密码');
    expect(await recorder.savePending('a', '', ' ')).toHaveProperty(
      'error',
      '说明不能为空——写一句"这个脚本能干什么"，以后挑脚本全靠它',
    );
    Object.assign(S._pendingSession!, { name: '朋友圈/点赞', description: '旧' });
    const path = join(folder, '朋友圈', '点赞.json');
    expect(await recorder.savePending(' ')).toEqual({
      success: true,
      scriptName: '朋友圈/点赞.json',
      count: 1,
      path,
    });
    expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({ name: '点赞', description: '旧' });
    // What is typed may be a password.
    expect(readFileSync(join(folder, 'rpa_debug.log'), 'utf8')).not.toContain('密码');
  });

  it('comes back as it was, but for pictures that are lost or lie elsewhere', async () => {
    const act = { type: 'anchor', action: 'click', anchorBase64: PICTURE, anchorW: 8, anchorH: 9 } as const;
    withPicture({ action: 'wait_element', waitAct: act, scrollFindMax: 7, tray: true, regionOffX: 0 });
    withPicture();
    const recorded = structuredClone(S._pendingSession!.steps);
    await recorder.savePending('a b', '组', '说明');
    expect(await recorder.editSaved('组/a_b.json')).toEqual({ success: true, name: '组/a_b', count: 2 });
    expect(S._pendingSession).toMatchObject({ editing: true, originalName: '组/a_b', description: '说明' });
    expect(S._pendingSession!.steps).toMatchObject(recorded);

    const anchors = [{ imageFile: '../secret.png' }, { base64: PICTURE }];
    const script = { steps: anchors.map(anchor => ({ action: 'click', anchor })) };
    writeFileSync(join(folder, '..', 'secret.png'), 'x');
    writeFileSync(join(folder, 'b.json'), JSON.stringify(script));
    await recorder.editSaved('b');
    expect(view().steps[0]).toMatchObject({ anchorBase64: null, anchorW: 60, delayBefore: 0 });
    expect(view().steps[1]).toMatchObject({ anchorBase64: PICTURE });
  });

  it('keeps the window that a text waits for, also when the text is changed', async () => {
    const awaited = { windowTitle: '另存为', windowHwnd: '30' };
    _insertElementStep({ action: 'type', text: '旧', awaited });
    type('密码');
    await recorder.savePending('a', '', '说明');
    await recorder.editSaved('a');
    recorder.editSessionStep(1, { text: '新' });
    await recorder.savePending();
    const { steps } = JSON.parse(readFileSync(join(folder, 'a.json'), 'utf8'));
    expect(steps[0]).toMatchObject({ text: '新', awaited });
    expect(steps[1]).not.toHaveProperty('awaited');
  });

  it('is not opened while another program holds one of its pictures', async () => {
    withPicture();
    await recorder.savePending('a', '', '说明');
    const fs = createRequire(import.meta.url)('node:fs') as typeof import('node:fs');
    const { readFileSync: read } = fs;
    const hold = vi.spyOn(fs, 'readFileSync').mockImplementation(((file: string, ...rest: []) => {
      if (file.endsWith('.png')) throw new Error('EBUSY');
      return read(file, ...rest);
    }) as never);
    await expect(recorder.editSaved('a')).rejects.toThrow('EBUSY');
    hold.mockRestore();
    expect(await recorder.editSaved('a')).toMatchObject({ success: true });
  });

  it('stays whole when there is no room for the new one', async () => {
    withPicture();
    withPicture();
    await recorder.savePending('a', '', '旧');
    const before = files().filter(file => existsSync(join(folder, String(file))));
    await recorder.editSaved('a');
    recorder.deletePendingStep(1);
    const fs = createRequire(import.meta.url)('node:fs') as typeof import('node:fs');
    const { writeSync } = fs;
    const write = vi.spyOn(fs, 'writeSync').mockImplementation(((file: number, bytes: Buffer) => {
      if (bytes.length > 100) throw new Error('ENOSPC');
      return writeSync(file, bytes);
    }) as never);
    await expect(recorder.savePending('a', '', '新')).rejects.toThrow('ENOSPC');
    write.mockRestore();
    expect(files()).toEqual(before);
    expect(JSON.parse(readFileSync(join(folder, 'a.json'), 'utf8'))).toMatchObject({ description: '旧' });

    expect(await recorder.savePending('a', '', '新')).toMatchObject({ success: true, count: 1 });
    expect(files().filter(file => String(file).startsWith('a.'))).toEqual(['a.anchor1.png', 'a.json']);
  });

  it.each([
    ['', '参数缺失'],
    ['none', '脚本不存在'],
    ['broken', '脚本解析失败：'],
  ])('"%s" is not opened: %s', async (name, error) => {
    writeFileSync(join(folder, 'broken.json'), '{');
    expect(await recorder.editSaved(name)).toMatchObject({ error: expect.stringContaining(error) });
  });
});
