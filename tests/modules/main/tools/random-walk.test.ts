// Linux only: there the desktop is simulated.
// The agent works on a desktop where windows come, go and move all the time. It may fail, but never reach another window.
import { desktopCapturer } from 'electron';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { ToolResult } from '../../../../app/common/tool-types';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import { runSteps } from '../../../../app/modules/main/replay/engine';
import clickTool from '../../../../app/modules/main/tools/workspace_click';
import dragTool from '../../../../app/modules/main/tools/workspace_drag';
import keyTool from '../../../../app/modules/main/tools/workspace_key';
import scrollTool from '../../../../app/modules/main/tools/workspace_scroll';
import typeTool from '../../../../app/modules/main/tools/workspace_type';
import {
  changeDesktop,
  type Desktop,
  type DesktopWindow,
  type Rect,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import * as change from '../../../../standin/desktop/windows';
import { answerScripts } from '../../../quick-scripts';
import { passShortWaits } from '../../../quick-waits';

/** A longer walk, or another one: WALK_ACTIONS=500 WALK_SEED=7. */
const ACTIONS = Number(process.env['WALK_ACTIONS'] ?? 30);
const WIDTH = 800;
const HEIGHT = 600;

/** The same walk each time. */
let seed = Number(process.env['WALK_SEED'] ?? 1);
function below(limit: number): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % limit;
}
const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)]!;

const somewhere = (): Rect => ({
  x: below(2 * WIDTH) - WIDTH,
  y: below(HEIGHT - 100),
  width: 200 + below(300),
  height: 150 + below(200),
});

const open = (desktop: Desktop, title: string) => {
  const hwnd = change.takeHandle(desktop);
  const window = { hwnd, title, className: 'Window', pid: hwnd, process: title, rect: somewhere() };
  desktop.windows.unshift(window);
  return window;
};

const MOST_CLOSED = 5;
const closed: string[] = [];
const CHANGES: ((desktop: Desktop, window: DesktopWindow) => void)[] = [
  change.maximize,
  change.minimize,
  change.restore,
  change.hide,
  change.bringUp,
  (desktop, window) => change.move(desktop, window, somewhere()),
  (desktop, window) => {
    if (closed.length === MOST_CLOSED) return;
    closed.push(window.title);
    change.close(desktop, window);
  },
  desktop => {
    const title = closed.shift();
    if (title) change.bringUp(desktop, open(desktop, title));
  },
  desktop => {
    desktop.foreground = 0;
  },
];
const disturb = () => changeDesktop(desktop => pick(CHANGES)(desktop, pick(desktop.windows)));

interface Place {
  x: number;
  y: number;
}
type Target = { hwnd: string } | { windowTitle: string };

const TOOLS: ((target: Target, place: Place) => Promise<ToolResult>)[] = [
  (target, place) => clickTool.run({ ...target, ...place }),
  (target, { x, y }) => dragTool.run({ ...target, fromX: x, fromY: y, toX: x + 50, toY: y }),
  target => keyTool.run({ ...target, keys: ['enter'] }),
  target => scrollTool.run({ ...target }),
  target => typeTool.run({ ...target, text: 'abc' }),
];

/** As the agent or a recording has seen a window, which may have been long ago. */
async function act(window: DesktopWindow): Promise<(reached?: DesktopWindow) => boolean> {
  const { hwnd, title, rect } = window;
  const place = { x: rect.x + below(rect.width), y: rect.y + below(rect.height) };
  if (below(4) === 0) {
    const windowRect = {
      left: rect.x,
      top: rect.y,
      right: rect.x + rect.width,
      bottom: rect.y + rect.height,
    };
    const recorded = { windowTitle: title, windowHwnd: hwnd, windowRect, delayBefore: 0 };
    const isThere = readDesktop().windows.some(other => other.title === title && !other.isHidden);
    await runSteps({ steps: [{ action: 'click', absX: place.x, absY: place.y, ...recorded }] });
    // A window may have changed its title, but not while another one has it.
    return reached => reached?.title === title || (!isThere && reached?.hwnd === hwnd);
  }
  const isByTitle = below(2) === 0;
  const isMeant = (other?: DesktopWindow) => (isByTitle ? other?.title === title : other?.hwnd === hwnd);
  const isFound = readDesktop().windows.some(other => !other.isHidden && isMeant(other));
  await pick(TOOLS)(isByTitle ? { windowTitle: title } : { hwnd: String(hwnd) }, place);
  // A name that matches no window stops nothing.
  return reached => !isFound || isMeant(reached);
}

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  passShortWaits();
  answerScripts();
  // While a tool looks at the screen before it acts, too.
  const { getSources } = desktopCapturer;
  vi.spyOn(desktopCapturer, 'getSources').mockImplementation(options => {
    if (below(4) === 0) disturb();
    return getSources(options);
  });
  const monitor = (id: number, x: number) => ({
    ...{ id, name: `${id}`, scaleFactor: 1 },
    bounds: { x, y: 0, width: WIDTH, height: HEIGHT },
  });
  setDesktop({ monitors: [monitor(1, 0), monitor(2, -WIDTH)], windows: [], foreground: 0 });
  changeDesktop(desktop => {
    for (const title of '甲乙丙丁戊己庚辛壬癸') open(desktop, title);
  });
  host.ensure();
});
afterAll(() => host.dispose());

it(`${ACTIONS} actions of two callers reach the windows that they name, or none`, async () => {
  const astray: unknown[] = [];
  let reachedCount = 0;
  let seen = readDesktop().windows;
  for (let action = 0; action < ACTIONS; action += 2) {
    if (below(3) === 0) seen = readDesktop().windows;
    disturb();
    const { windows, events } = readDesktop();
    const [isFirst, isSecond] = await Promise.all([act(pick(seen)), act(pick(seen))]);
    const now = readDesktop();
    const inputs = now.events.slice(events.length).filter(({ type }) => type !== 'move' && type !== 'window');
    const reached = inputs.map(event =>
      [...windows, ...now.windows].find(({ hwnd }) => 'hwnd' in event && hwnd === event.hwnd),
    );
    // They take turns, so one comes wholly before the other.
    const isWell = [...reached, undefined].some(
      (_, turn) => reached.slice(0, turn).every(isFirst) && reached.slice(turn).every(isSecond),
    );
    if (!isWell) astray.push({ action, inputs, reached });
    reachedCount += reached.filter(Boolean).length;
  }
  expect(astray).toEqual([]);
  expect(reachedCount).toBeGreaterThan(ACTIONS / 4);
});
