// Windows only: a script is replayed on a real window.
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type * as ReplayHost from '../../app/modules/main/gui/rpa_replay_host';
import type * as WindowActions from '../../app/modules/main/gui/window-actions';
import type * as WindowTarget from '../../app/modules/main/gui/window-target';
import type { WindowRecord } from '../../app/modules/main/gui/window-target';
import type * as Anchor from '../../app/modules/main/replay/anchor';
import type * as Engine from '../../app/modules/main/replay/engine';
import type { Step } from '../../app/modules/main/replay/records';
import type * as WindowLookup from '../../app/modules/main/replay/window';
import { closeAll, hasDesktop, load, openProgram, openWindow, takeDesktop, until } from './desktop';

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

  it('opens its menu and its dialog again, which are new windows each time', async () => {
    openProgram('notepad');
    const isNotepad = ({ className }: WindowRecord) => className === 'Notepad';
    const { hwnd, pid, title } = await until(() => listWindows().find(isNotepad));
    const placeAt = (x: number, y: number) => moveWindow(hwnd, { x, y, width: 600, height: 400 });
    await placeAt(40, 40);
    const within = { windowTitle: title, windowHwnd: hwnd, delayBefore: 0, action: 'click' } as const;
    const openMenu = { ...within, relX: 19, relY: 34 };
    const elsewhere = { ...within, relX: 300, relY: 200 };
    await runSteps({ steps: [openMenu] });
    const menu = await until(() => listWindows().find(window => !window.title && window.pid === pid));
    await runSteps({ steps: [elsewhere] });

    const { x, y, width, height } = menu.rect;
    // The fourth of its eight.
    const saveAs = Math.round(0.4 * height);
    const entry: Step = {
      ...{ action: 'click', windowTitle: '(无标题)', windowHwnd: menu.hwnd, delayBefore: 0 },
      ...{ absX: x + 30, absY: y + saveAs, relX: 30, relY: saveAs },
      windowRect: { left: x, top: y, right: x + width, bottom: y + height },
    };
    const file = join(mkdtempSync(join(tmpdir(), '另存 为-')), '会议记录.txt');
    const dialog = { windowTitle: 'Save As', delayBefore: 0 };
    await placeAt(300, 200);
    const { steps } = await runSteps({
      steps: [
        elsewhere,
        { action: 'type', text: 'one\ntwo', delayBefore: 0 },
        openMenu,
        entry,
        { action: 'type', text: file, awaited: { windowTitle: 'Save As', windowHwnd: null }, delayBefore: 0 },
        { ...dialog, action: 'click', element: { name: '&Save', ...dialog } as never },
      ],
    });
    expect(steps.map(({ status, error }) => error ?? status)).toEqual(Array(6).fill('ok'));
    await until(() => existsSync(file) && readFileSync(file, 'utf8') === 'one\r\ntwo');

    // An untitled window of another program lies where the menu was.
    const { length } = listWindows();
    openWindow('', x - 60, y - 60);
    await until(() => listWindows().length > length);
    expect((await runSteps({ steps: [entry] })).success).toBe(false);
    expect(listWindows().every(window => !window.title.startsWith(': click'))).toBe(true);
  });

  it('is used by one replay after the other', async () => {
    const titles = ['甲', '乙'];
    for (const [index, name] of titles.entries()) openWindow(name, 60 + 30 * index, 60 + 30 * index);
    await until(() => titles.every(name => listWindows().some(({ title }) => title === name)));
    const window = (name: string) => listWindows().find(({ title }) => title.startsWith(name))!;
    const job = (name: string): Step[] => {
      const step = { windowTitle: name, windowHwnd: window(name).hwnd, delayBefore: 0 };
      return [
        { ...step, action: 'click', relX: 60, relY: 60 },
        { action: 'type', text: name, delayBefore: 0 },
        { ...step, action: 'get_text', element: { ...step, automationId: '101' } as never },
      ];
    };
    const done = await Promise.all(titles.map(name => runSteps({ steps: job(name) })));
    expect(done.map(({ texts }) => texts.map(({ text }) => text))).toEqual([['甲'], ['乙']]);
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
