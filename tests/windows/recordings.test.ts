// Windows only: what the recorder writes is replayed on real menus, lists and a slow dialog.
import { once } from 'node:events';
import koffi from 'koffi';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type * as Input from '../../app/modules/main/gui/input-library';
import type * as Measure from '../../app/modules/main/gui/measure-window';
import type * as Mouse from '../../app/modules/main/gui/rpa_click';
import type * as ReplayHost from '../../app/modules/main/gui/rpa_replay_host';
import type * as WindowTarget from '../../app/modules/main/gui/window-target';
import type * as Recorder from '../../app/modules/main/recorder';
import type * as Build from '../../app/modules/main/recorder/build-script';
import type * as Pages from '../../app/modules/main/recorder/pages';
import type * as CustomMode from '../../app/modules/main/recorder/rpa-custom-mode';
import type * as State from '../../app/modules/main/recorder/state';
import type * as Engine from '../../app/modules/main/replay/engine';
import { closeAll, hasDesktop, load, openEditor, takeDesktop, until } from './desktop';

const { inputLibrary } = load<typeof Input>('modules/main/gui/input-library.js');
const { placeOf } = load<typeof Measure>('modules/main/gui/measure-window.js');
const { physicalClick } = load<typeof Mouse>('modules/main/gui/rpa_click.js');
const host = load<typeof ReplayHost>('modules/main/gui/rpa_replay_host.js');
const { listWindows } = load<typeof WindowTarget>('modules/main/gui/window-target.js');
const recorder = load<typeof Recorder>('modules/main/recorder/index.js');
const { _buildScript } = load<typeof Build>('modules/main/recorder/build-script.js');
const pages = load<typeof Pages>('modules/main/recorder/pages.js');
const customMode = load<typeof CustomMode>('modules/main/recorder/rpa-custom-mode.js');
const { S } = load<typeof State>('modules/main/recorder/state.js');
const { runSteps } = load<typeof Engine>('modules/main/replay/engine.js');

type Window = WindowTarget.WindowRecord;

const editor = () => listWindows().find(({ title }) => title.endsWith(' - Editor'));
const ofEditor = (wanted: string) =>
  until(() => listWindows().find(({ pid, title }) => pid === editor()?.pid && title === wanted));

function choose({ hwnd, title, rect }: Window, choice: string, x = 10, y = 10) {
  const win = { hwnd, title: title || '(无标题)', rect: placeOf(rect) };
  const point = { x: rect.x + x, y: rect.y + y };
  vi.spyOn(customMode, 'getSelection').mockReturnValue({ win, ...point });
  recorder.handleCtrlMenuAction(choice);
  return point;
}

/** Records the click and does it, as a person does to get on. */
async function click(window: Window, x?: number, y?: number, kind = 'click') {
  const point = choose(window, kind, x, y);
  await physicalClick(point.x, point.y, kind);
}

async function recordName() {
  choose(await ofEditor('Save'), 'input');
  recorder.submitInput('报告');
  recorder.submitKeycap('enter');
}

const replay = () => runSteps(_buildScript(S._pendingSession!, true));

/** The keys of the input library don't arrive in wine. */
function pressKeysDirectly(): void {
  const press = koffi
    .load('user32.dll')
    .func('void keybd_event(uint8_t key, uint8_t scan, uint flags, size_t extra)');
  const codes: Record<string, number> = { enter: 13, control: 17, s: 83 };
  vi.spyOn(inputLibrary(), 'keyToggle').mockImplementation((key, change) =>
    press(codes[key], 0, change === 'up' ? 2 : 0, 0),
  );
}

const JOBS: [string, (window: Window) => Promise<unknown>, string][] = [
  [
    'menu, name, Enter',
    async window => {
      await click(window, 19, 34);
      const menu = await ofEditor('');
      const { x, y } = choose(menu, 'click', 30, 10);
      // It is in sight a moment before it takes clicks.
      await until(async () => {
        await physicalClick(x, y, 'click');
        return !listWindows().some(({ hwnd }) => hwnd === menu.hwnd);
      });
      await recordName();
    },
    'saved [报告] []',
  ],
  [
    'Ctrl+S, name, Enter',
    async window => {
      choose(window, 'click', 60, 70);
      recorder.submitKeycap('ctrl+s');
      await replay();
      await recordName();
    },
    'saved [报告] []',
  ],
  [
    'the menu of a hidden window',
    async window => {
      await click(window, 300, 200, 'rightclick');
      choose(await ofEditor(''), 'click');
    },
    'quit [] []',
  ],
  [
    'an entry of a list',
    async window => {
      await click(window, 60, 132);
      choose(await ofEditor(''), 'click', 30, 6);
    },
    'chosen [East] []',
  ],
];

describe.skipIf(!hasDesktop)('a recording replays after a restart of its program', () => {
  let leaveDesktop: () => void;
  beforeAll(async () => {
    leaveDesktop = await takeDesktop();
    pressKeysDirectly();
    vi.spyOn(pages, 'openPage').mockReturnValue({ once() {}, isDestroyed: () => true } as never);
  });
  afterAll(() => {
    host.dispose();
    closeAll();
    leaveDesktop();
  });

  async function inNewEditor(work: (window: Window) => Promise<unknown>) {
    const child = openEditor();
    try {
      await work(await until(editor));
    } finally {
      child.kill();
      await once(child, 'exit');
      await until(() => !editor());
    }
  }

  it.each(JOBS)('%s', async (_name, record, outcome) => {
    S._pendingSession = null;
    await inNewEditor(record);
    await inNewEditor(async () => {
      const { steps } = await replay();
      expect(steps.filter(({ status }) => status !== 'ok')).toEqual([]);
      await expect.poll(() => editor()?.title).toBe(`${outcome} - Editor`);
    });
  });
});
