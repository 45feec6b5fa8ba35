// A desktop with a chat window, and steps as a recording of it holds them.
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import { inputLibrary } from '../../../../app/modules/main/gui/input-library';
import { runSteps } from '../../../../app/modules/main/replay/engine';
import type { FinishedReplay, Step } from '../../../../app/modules/main/replay/records';
import { drawDesktop } from '../../../../standin/desktop/picture';
import {
  type Control,
  changeDesktop,
  type DesktopWindow,
  type Rect,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { answerScripts } from '../../../quick-scripts';
import { passShortWaits } from '../../../quick-waits';

// Other test files have the usual one, and its diary.
setScriptsDir(mkdtempSync(join(tmpdir(), 'scripts-')));

/** What a person frames of the button, without its border. */
export const SEND: Rect = { x: 902, y: 642, width: 76, height: 26 };
export const WINDOW: Rect = { x: 300, y: 200, width: 800, height: 600 };

/** A button with a frame at this place. */
export const button = (name: string, { x, y, width, height }: Rect): Control => ({
  ...{ controlType: 'Button', name },
  rect: { x: x - 2, y: y - 2, width: width + 4, height: height + 4 },
});

export const chat = (members: Partial<DesktopWindow> = {}): DesktopWindow => ({
  ...{ hwnd: 7, title: '聊天', className: '', pid: 70, process: 'chat', rect: WINDOW },
  controls: [button('发送', SEND)],
  ...members,
});

export const shifted = <Place extends { x: number; y: number }>(place: Place, x: number, y = 0): Place => ({
  ...place,
  x: place.x + x,
  y: place.y + y,
});

/** The window with everything in it. */
export const movedBy = (window: DesktopWindow, x: number, y = 0): DesktopWindow => ({
  ...window,
  rect: shifted(window.rect, x, y),
  controls: window.controls?.map(control => ({ ...control, rect: shifted(control.rect, x, y) })),
});

/** The program's own window is in front, as after a click on its button that starts a replay. */
export const openWindows = (...windows: DesktopWindow[]) => setDesktop({ windows, foreground: 0 });

/** The chat window as it is recorded, and no pause longer than needed. */
export function begin(): void {
  vi.restoreAllMocks();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  passShortWaits();
  answerScripts();
  openWindows(chat());
}

const pictureOf = async (place: Rect) =>
  (await drawDesktop(readDesktop(), place).png().toBuffer()).toString('base64');

/** A step on something that is seen now, to be found again by its picture nearby. */
export async function record(action: Step['action'], place = SEND, members: Step = {}): Promise<Step> {
  const { x, y, width, height } = WINDOW;
  const [absX, absY] = [place.x + place.width / 2, place.y + place.height / 2];
  const near = shifted(place, -150, -90);
  const nearby = { ...near, width: place.width + 300, height: place.height + 180 };
  const anchor = {
    ...{ base64: await pictureOf(place), width: place.width, height: place.height, threshold: 0.8 },
    searchRegion: members.waitRegion ?? (members.tray ? nearby : shifted(nearby, -x, -y)),
  };
  return {
    ...{ action, windowTitle: '聊天', windowHwnd: '7', absX, absY, relX: absX - x, relY: absY - y },
    ...{ windowRect: { left: x, top: y, right: x + width, bottom: y + height }, delayBefore: 0, anchor },
    ...members,
  };
}

export const replay = async (...steps: Step[]) => (await runSteps({ name: 'test', steps })) as FinishedReplay;

/** What mouse and keyboard have done. */
export const done = () => readDesktop().events.filter(({ type }) => type !== 'window');
export const clicks = () => done().flatMap(event => (event.type === 'click' ? [[event.x, event.y]] : []));

/** Changes what is in the window. */
export const show = (...controls: Control[]) =>
  changeDesktop(({ windows }) => {
    windows[0]!.controls = controls;
  });

/** What happens when the wheel has turned so often. */
export function onWheel(react: (turns: number) => unknown): void {
  const library = inputLibrary();
  const { scrollMouse } = library;
  let turns = 0;
  vi.spyOn(library, 'scrollMouse').mockImplementation((x, y) => {
    scrollMouse(x, y);
    turns++;
    react(turns);
  });
}
