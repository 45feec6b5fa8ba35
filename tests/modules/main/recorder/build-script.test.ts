import { expect, it } from 'vitest';
import { _buildScript } from '../../../../app/modules/main/recorder/build-script';
import type { StepRecord } from '../../../../app/modules/main/recorder/records';

const windowRect = { left: 100, top: 50, right: 1300, bottom: 850 };
const step = (members: Partial<StepRecord>): StepRecord => ({
  order: 1,
  action: 'click',
  tray: false,
  windowTitle: '微信',
  windowRect,
  absX: 600,
  absY: 350,
  relX: 500,
  relY: 300,
  delayBefore: 0,
  text: '',
  combo: '',
  ms: 0,
  anchorBase64: 'UE5H',
  anchorW: 60,
  anchorH: 30,
  ...members,
});
const compile = (members: Partial<StepRecord>, withBase64 = false) =>
  _buildScript({ name: '朋友圈/点赞', steps: [step({}), step(members)] }, withBase64).steps[1]!;
const area = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

it.each([
  [{}, area(310, 185, 380, 230)],
  [{ relX: 1180 }, area(820, 185, 380, 230)],
  [{ relX: 20, relY: 780 }, area(0, 570, 380, 230)],
  [{ anchorW: 61 }, area(310, 185, 381, 230)],
  [{ anchorW: 200, anchorH: 100, action: 'wait_image' }, area(240, 150, 520, 300)],
  [{ windowRect: { ...windowRect, right: 300, bottom: 150 } }, area(0, 0, 380, 230)],
  [{ windowRect: null }, undefined],
  [{ action: 'scroll' }, undefined],
  [{ action: 'wait_element', waitRegion: area(1, 2, 3, 4) }, area(1, 2, 3, 4)],
  [{ action: 'ocr', tray: true, absX: 5, absY: 5 }, area(1500, 1016, 420, 64)],
] as [Partial<StepRecord>, object | undefined][])(
  'searches the anchor of %j in %j',
  (members, searchRegion) =>
    expect(compile(members).anchor).toMatchObject({ ...(searchRegion && { searchRegion }), threshold: 0.8 }),
);

it('writes the members of a step in their order, and those that it lacks as empty', () => {
  const written = compile({
    relX: 0,
    anchorOffX: 30,
    anchorOffY: null,
    anchorPhysW: 90,
    anchorPhysH: 0,
    scrollFindMax: 7,
    regionOffX: 0,
  });
  expect(JSON.stringify(written)).toBe(
    JSON.stringify({
      action: 'click',
      windowTitle: '微信',
      windowHwnd: null,
      element: null,
      absX: 600,
      absY: 350,
      relX: 0,
      relY: 300,
      windowRect,
      delayBefore: 0,
      text: '',
      combo: '',
      ms: 0,
      anchor: {
        imageFile: '朋友圈/点赞.anchor2.png',
        width: 60,
        height: 30,
        threshold: 0.8,
        offsetX: 30,
        searchRegion: area(0, 185, 380, 230),
      },
      tray: false,
      customAnchor: false,
      dialogSort: false,
      sendImage: false,
      scrollDir: 'down',
      scrollAmount: 1,
      scrollFindMax: 7,
      regionOffX: 0,
    }),
  );
  expect(compile({ action: 'ocr', anchorBase64: null }).anchor).toEqual({ width: 60, height: 30 });
  expect(compile({ anchorBase64: null }).anchor).toBeNull();
});

it.each([
  [undefined, { type: 'scroll', dir: 'down', amount: 5 }],
  [
    { type: 'scroll', dir: 'up', amount: 3, times: 9 },
    { type: 'scroll', dir: 'up', amount: 3 },
  ],
  [{ type: 'none' }, { type: 'none' }],
  [
    { type: 'click', relX: 0, absX: 4 },
    { type: 'click', action: 'click', relX: 0, absX: 4 },
  ],
  [
    { type: 'anchor', action: 'rightclick', relX: 1, relY: 2, anchorW: 8, anchorH: 9, anchorBase64: 'QQ==' },
    {
      type: 'anchor',
      action: 'rightclick',
      relX: 1,
      relY: 2,
      imageFile: '朋友圈/点赞.anchorW2.png',
      width: 8,
      height: 9,
      physW: 8,
      physH: 9,
      threshold: 0.8,
      base64: 'QQ==',
    },
  ],
] as [StepRecord['waitAct'], object][])('compiles the wait action %j', (waitAct, compiled) => {
  const { anchor, ...written } = compile({ action: 'wait_element', waitAct }, true);
  expect(written.waitAct).toEqual(compiled);
  expect(written.appearAct).toBe('click');
  expect(written).not.toHaveProperty('notifyStop');
  expect(anchor).toHaveProperty('base64', 'UE5H');
});

it('tells whom to notify only where somebody is', () => {
  const written = compile({ action: 'wait_element', appearAct: 'notify_llm', notifyStop: false });
  expect(written).toMatchObject({ notifyPrompt: '', notifyAttach: 'none', notifyStop: false });
  expect(compile({ appearAct: 'notify_llm', waitAct: { type: 'none' } })).not.toHaveProperty('appearAct');
});
