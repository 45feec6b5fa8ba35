// Linux only: there the desktop is simulated.
import { beforeEach, expect, it, vi } from 'vitest';
import { runSteps } from '../../../../app/modules/main/replay/engine';
import type { ReplayScript, Step } from '../../../../app/modules/main/replay/records';
import { type DesktopWindow, readDesktop, setDesktop } from '../../../../standin/desktop/state';
import { passShortWaits } from '../../../quick-waits';

const chat: DesktopWindow = {
  ...{ hwnd: 7, title: 'Chat', className: '', pid: 70, process: 'chat' },
  rect: { x: 300, y: 200, width: 800, height: 600 },
  controls: [
    { controlType: 'Edit', name: 'Message', value: 'old', rect: { x: 320, y: 700, width: 600, height: 60 } },
  ],
};
const message = { name: 'Message', windowTitle: 'Chat' } as Step['element'];
const scriptOf = (...steps: Step[]): ReplayScript => ({
  name: 'test',
  steps: steps.map(step => ({ delayBefore: 0, ...step })),
});
const done = () => readDesktop().events.filter(({ type }) => type !== 'window');

beforeEach(() => {
  vi.restoreAllMocks();
  passShortWaits();
  setDesktop({ windows: [chat] });
});

it('steps of all kinds act on the desktop, one after the other', async () => {
  const script = scriptOf(
    { action: 'type', element: message, text: 'new' },
    { action: 'get_text', element: message, label: 'read' },
    { action: 'key_combo', combo: 'ctrl + Enter' },
    { action: 'scroll', windowTitle: 'Chat', relX: 10, relY: 20, scrollFindMax: 2, scrollAmtMin: 1.5 },
    { action: 'wait', ms: 0 },
  );
  const overrides = { step1: { text: 'other' }, step9: { text: 'none' } };
  expect(await runSteps(script, overrides)).toMatchObject({
    ...{ success: true, script: 'test', total: 5, ok: 5, failed: 0, effect_verified: true },
    steps: [
      { step: 1, status: 'ok', method: 'type' },
      { step: 2, label: 'read', method: 'get_text', error: null },
      { method: 'key_combo', keys: 'control+enter' },
      { method: 'scroll', absX: 310, absY: 220 },
      { method: 'wait' },
    ],
    texts: [{ step: 2, label: 'read', text: 'oldother' }],
    hint: expect.stringMatching(/^【回放完成】5 步全部执行成功（脚本 test）/),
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
});
