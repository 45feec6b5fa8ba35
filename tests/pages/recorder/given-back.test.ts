// Whatever ends a recording gives the desktop back: the menu's keys, and the screen below the picker.
import { existsSync, writeFileSync } from 'node:fs';
import { BrowserWindow } from 'electron';
import { beforeEach, expect, it, vi } from 'vitest';
import * as recorder from '../../../app/modules/main/recorder';
import { isPicking } from '../../../app/modules/main/recorder/rpa-region-picker';
import { _MENU_FLAG, S } from '../../../app/modules/main/recorder/state';

const flags = globalThis as { __vqrRpaPanelOpen?: boolean };
let mainWindow: BrowserWindow;

beforeEach(() => {
  mainWindow = new BrowserWindow();
  recorder.init(mainWindow);
  return async () => {
    await recorder.closePanel();
    mainWindow.destroy();
  };
});

/** The recorder's open pages. */
const openPages = () =>
  BrowserWindow.getAllWindows()
    .map(window => /renderer\/recorder\/([\w-]+)/.exec(window.webContents.getURL())?.[1])
    .filter(Boolean);

/** With a menu, the sheet over the whole screen and a popup, as they may all be open at once. */
async function coverDesktop() {
  recorder.openPanel();
  // As a program that was killed would have left it.
  writeFileSync(_MENU_FLAG, '1');
  recorder.start();
  expect(existsSync(_MENU_FLAG)).toBe(false);
  recorder.beginAdhocRegion();
  recorder._openKeycapWindow();
  await vi.waitFor(() => expect(openPages()).toContain('region-picker'));
  recorder.forceHamburger(1800, 1000, 'pick');
  expect(existsSync(_MENU_FLAG)).toBe(true);
}

it.each([
  ['the hook ends', () => S._session!.ps.kill(), ['highlight', 'panel'], true],
  ['a person closes the panel', () => S._panel!.close(), [], false],
  ['the panel closes itself', () => recorder.closePanel(), [], false],
  ['the main window closes', () => mainWindow.close(), [], false],
] as const)('when %s', async (_how, end, left, isRecording) => {
  await coverDesktop();
  expect(mainWindow.isMinimized()).toBe(true);
  end();
  await vi.waitFor(() => expect(openPages().sort()).toEqual(left));
  expect(existsSync(_MENU_FLAG)).toBe(false);
  expect(isPicking()).toBe(false);
  expect([recorder.isRecording(), flags.__vqrRpaPanelOpen]).toEqual([isRecording, isRecording]);
});

it('a panel that opens or is loaded anew while a recording runs learns of it, and can end it', () => {
  recorder.start('周报');
  recorder.openPanel();
  const page = S._panel!.webContents;
  const told = vi.spyOn(page, 'send');
  const data = expect.objectContaining({ name: '周报', baseIndex: 0 });
  for (const times of [1, 2]) {
    page.emit('did-finish-load');
    expect(told).toHaveBeenCalledTimes(times);
    expect(told).toHaveBeenLastCalledWith('rpa-recording-event', { event: 'started', data });
  }
});

it('when the menu can no longer answer, or cannot be made', async () => {
  recorder.start();
  const { win } = recorder.forceHamburger(1800, 1000, 'waitact')!;
  // Above the point and left of it, where the display ends.
  expect(win.getBounds()).toEqual({ x: 1696, y: 792, width: 220, height: 204 });
  const second = recorder.forceHamburger(5, 5, 'scrollcfg')!.win;
  expect([win.isDestroyed(), existsSync(_MENU_FLAG)]).toEqual([true, true]);
  second.webContents.emit('render-process-gone');
  expect([second.isDestroyed(), existsSync(_MENU_FLAG), S._menuOpen]).toEqual([true, false, false]);

  const text = recorder.forceHamburger(5, 5, 'notifycfg')!.win;
  expect(existsSync(_MENU_FLAG)).toBe(false);
  text.blur();
  expect(existsSync(_MENU_FLAG)).toBe(true);
  text.focus();
  expect(existsSync(_MENU_FLAG)).toBe(false);

  recorder.forceHamburger(5, 5, 'pick');
  vi.spyOn(BrowserWindow.prototype, 'loadFile').mockRejectedValueOnce(new Error('no page'));
  recorder.forceHamburger(5, 5, 'pick');
  await vi.waitFor(() => expect(existsSync(_MENU_FLAG)).toBe(false));
});
