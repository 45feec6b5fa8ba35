// Linux only: there the desktop is simulated.
import { beforeEach, describe, expect, it, vi } from 'vitest';
import * as bridge from '../../../../app/modules/main/processes/py_bridge';
import { runSteps } from '../../../../app/modules/main/replay/engine';
import type { FinishedReplay, Step } from '../../../../app/modules/main/replay/records';
import type { Rect } from '../../../../standin/desktop/state';
import {
  begin,
  button,
  chat,
  clicks,
  done,
  movedBy,
  onWheel,
  openWindows,
  record,
  replay,
  SEND,
  show,
} from './scene';

const REGION = { x: 500, y: 350, width: 300, height: 250 };
const MORE: Rect = { x: 330, y: 700, width: 60, height: 26 };
const CENTER = [SEND.x + SEND.width / 2, SEND.y + SEND.height / 2];
const next: Step = { action: 'click', method: 'absolute', absX: 1, absY: 2, delayBefore: 0 };
const empty = () => openWindows(chat({ controls: [] }));
const showSend = () => show(button('发送', SEND));

beforeEach(begin);

it('a wait for a picture ends with it, or when its time is up, and never fails', async () => {
  const step = { ...(await record('wait_image')), ms: 300 };
  openWindows(movedBy(chat(), -60));
  const tray = {
    ...step,
    tray: true,
    anchor: { ...step.anchor!, searchRegion: { ...SEND, x: 800, width: 300 } },
  };
  const without = { ...step, anchor: { ...step.anchor!, searchRegion: undefined } };
  const closed = { ...step, windowHwnd: null, windowTitle: 'none' };
  const methodsOf = ({ steps }: FinishedReplay) => steps.map(({ method }) => method);
  expect(methodsOf(await replay(step, tray, without, closed))).toEqual([
    ...['wait_image', 'wait_image'],
    ...['wait_image_timeout', 'wait_image_timeout'],
  ]);
  empty();
  expect(await replay(step)).toMatchObject({ success: true, steps: [{ method: 'wait_image_timeout' }] });
});

describe('a wait for an element', () => {
  const wait = (members: Step = {}) => record('wait_element', SEND, { waitRegion: REGION, ...members });

  it.each([
    ['click', 'wait_element_click', [CENTER, [1, 2]]],
    ['none', 'wait_element_found', [[1, 2]]],
  ] as const)('scrolls until it shows up and then does this: %s', async (appearAct, method, clicked) => {
    const step = await wait({
      appearAct,
      waitAct: { type: 'scroll', dir: 'up', amount: 9 },
      scrollFindStep: 3,
    });
    empty();
    onWheel(turns => turns === 2 && showSend());
    expect(await replay(step, next)).toMatchObject({ success: true, steps: [{ method }, {}] });
    expect(done().filter(({ type }) => type === 'wheel')).toMatchObject([{ amount: 360 }, { amount: 360 }]);
    expect(clicks()).toEqual(clicked);
  });

  it('clicks something else meanwhile: a place in the window or what looks like a button', async () => {
    const more = button('更多', MORE);
    openWindows(chat({ controls: [more, ...chat().controls!] }));
    const { anchor } = await record('click', MORE);
    const { base64, width = 0, height = 0 } = anchor!;
    const size = { width, height, physW: width, physH: height };
    const anchorAct = {
      type: 'anchor',
      action: 'click',
      imageFile: '',
      base64,
      ...size,
      threshold: 0.8,
    } as const;
    const waits = [
      await wait({ waitAct: anchorAct, scrollFindMax: 2 }),
      await wait({ waitAct: { type: 'click', action: 'click', relX: 5, relY: 6 }, scrollFindMax: 2 }),
    ];
    openWindows(movedBy(chat({ controls: [more] }), 30));
    for (const step of waits) {
      expect(await replay(step, next)).toMatchObject({
        ...{ success: false, total: 2 },
        steps: [{ method: 'wait_element_timeout', error: '等待元素未出现：试了2次仍没出现' }],
      });
    }
    expect(clicks()).toEqual([
      [390, 713],
      [335, 206],
    ]);
  });

  it('ends the replay when there is nothing to look at', async () => {
    const step = await wait();
    const { searchRegion: _, ...anchor } = step.anchor!;
    for (const [members, reason] of [
      [{ windowHwnd: null, windowRect: null, windowTitle: 'none' }, '父窗口找不到'],
      [{ anchor: { ...anchor, base64: '' } }, '目标元素图缺失'],
      [{ anchor }, '等待区域缺失'],
    ] as const) {
      const { steps } = await replay({ ...step, ...members }, next);
      expect(steps).toMatchObject([{ status: 'failed', error: `等待元素未出现：${reason}` }]);
    }
  });
});

describe('a watch for the model', () => {
  const order = { appearAct: 'notify_llm', notifyPrompt: ' 回复他 ', notifyAttach: 'ocr' } as const;
  const watch = () =>
    record('wait_element', SEND, {
      waitRegion: REGION,
      waitAct: { type: 'none' },
      scrollFindMax: 2,
      ...order,
    });
  const batch = async (...steps: Step[]) =>
    (await runSteps({ name: 'test', steps, __watchPoll: true })) as FinishedReplay;

  it('is handed to the page, and what follows waits for it', async () => {
    const step = await watch();
    const result = await runSteps({ name: 'test', steps: [next, step, next], __fileName: 'a/test' });
    expect(result).toMatchObject({
      ...{ success: true, total: 3, ok: 2 },
      watchArm: { scriptName: 'a/test', prompt: '回复他', attach: 'ocr', stopOnNotify: true },
      hint: expect.stringMatching(/^【回放结束】共 3 步，成功 2 步，其余 1 步没有执行/),
    });
    expect(result.texts[0]!.text.split('\n')).toEqual([
      '👀 元素值守已布防：守着「聊天」的目标区域，元素出现后会自动通知你（本步到此结束，无需再操作）。',
      '通知内容：回复他',
      '附带现场：区域文字识别 · 守到一次即停（由流程最后一步重新布防形成循环）',
    ]);
  });

  it('is kept in batches, of which one sees the element', async () => {
    vi.spyOn(bridge, 'send').mockResolvedValue({ text: ' 在吗 \n' });
    const step = await watch();
    empty();
    expect(await batch(next, step, next)).toMatchObject({
      ...{ success: true, ok: 2 },
      steps: [{}, { method: 'wait_element_watching' }],
    });
    showSend();
    const told = { notifyPrompt: '回复他', notifyAttach: 'ocr', notifyStop: true };
    expect(await batch(step)).toMatchObject({
      steps: [{ method: 'wait_element_notify', absX: CENTER[0], ...told, text: '在吗', imageBase64: null }],
      texts: [{ text: '回复他\n【现场文字】\n在吗' }],
    });
    const seen = await batch({ ...step, notifyAttach: 'image', notifyPrompt: ' ' });
    expect(seen.texts).toMatchObject([
      { text: '值守的目标元素出现了，请按预设流程处理。', imageMime: 'image/jpeg' },
    ]);
    openWindows();
    expect(await batch(step)).toMatchObject({
      ...{ success: false, effect_verified: false },
      steps: [{ method: 'wait_element_watch_error', error: '父窗口找不到（窗口被关了？）' }],
    });
  });
});
