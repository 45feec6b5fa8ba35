// Windows only: a script is replayed on a real window.
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type * as ReplayHost from '../../app/modules/main/gui/rpa_replay_host';
import type * as WindowActions from '../../app/modules/main/gui/window-actions';
import type * as WindowTarget from '../../app/modules/main/gui/window-target';
import type * as Anchor from '../../app/modules/main/replay/anchor';
import type * as Engine from '../../app/modules/main/replay/engine';
import type * as WindowLookup from '../../app/modules/main/replay/window';
import { closeAll, hasDesktop, load, openWindow, takeDesktop, until } from './desktop';

const host = load<typeof ReplayHost>('modules/main/gui/rpa_replay_host.js');
const { moveWindow } = load<typeof WindowActions>('modules/main/gui/window-actions.js');
const { listWindows } = load<typeof WindowTarget>('modules/main/gui/window-target.js');
const { _anchorTooFlat } = load<typeof Anchor>('modules/main/replay/anchor.js');
const { runSteps } = load<typeof Engine>('modules/main/replay/engine.js');
const { findWindow } = load<typeof WindowLookup>('modules/main/replay/window.js');

const TITLE = '回放 “a”';

describe.skipIf(!hasDesktop)('a recorded window', () => {
  let leaveDesktop: () => void;
  beforeAll(async () => {
    leaveDesktop = await takeDesktop();
  });
  afterAll(() => {
    host.dispose();
    closeAll();
    leaveDesktop();
  });

  it('is found again where it is now, and used', async () => {
    openWindow(TITLE, 100, 100);
    const { hwnd } = await until(() => listWindows().find(({ title }) => title === TITLE));
    const seen = () => listWindows().find(window => window.hwnd === hwnd)!;
    await host.findWindowByHwnd(hwnd);
    // The first of its buttons, without the border.
    const size = { width: 100, height: 20 };
    const base64 = await until(async () => {
      const picture = (await host.capture(124, 208, size.width, size.height)) ?? '';
      const isDrawn = !(await _anchorTooFlat(Buffer.from(picture, 'base64')));
      return isDrawn ? picture : '';
    });
    const anchor = {
      base64,
      ...size,
      threshold: 0.8,
      searchRegion: { x: 0, y: 50, width: 300, height: 120 },
    };

    await moveWindow(hwnd, { x: 500, y: 300, width: 400, height: 300 });
    await until(() => seen().rect.x === 500);
    const window = { windowHwnd: hwnd, windowTitle: TITLE, delayBefore: 0 };
    const box = { windowTitle: TITLE, automationId: '101' } as never;
    const { steps, texts } = await runSteps({
      name: 'test',
      steps: [
        { ...window, action: 'click', anchor },
        { action: 'get_text', element: box, delayBefore: 0 },
        { ...window, action: 'rightclick', relX: 350, relY: 250 },
      ],
    });
    expect(steps).toMatchObject([{ status: 'ok', method: 'anchor_match', absX: 574, absY: 418 }, {}, {}]);
    expect(texts).toEqual([{ step: 2, text: '' }]);
    await until(() => seen().title.startsWith(`${TITLE}: right click 346,227`));
  });

  it('is found without the helper, too', async () => {
    const title = `${TITLE} | c`;
    openWindow(title, 30, 40);
    const edges = { left: 30, top: 40, right: 430, bottom: 340 };
    await until(() => listWindows().some(window => window.title === title));
    // As if Windows had given the handle of the recorded window to this one.
    const { hwnd } = listWindows().find(window => window.title.startsWith(`${TITLE}:`))!;
    expect(await findWindow({ windowTitle: title, windowHwnd: hwnd })).toMatchObject(edges);
  });
});
