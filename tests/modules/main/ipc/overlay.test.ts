import { BrowserWindow } from 'electron';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import { overlayRef } from '../../../../app/common/shared-windows';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/overlay';
import { readDesktop, setDesktop } from '../../../../standin/desktop/state';
import type { BrowserWindow as StandinWindow } from '../../../../standin/electron/browser-window';
import { channels, request, send } from '../../../channels';
import { onLinux } from '../../../on-linux';

const PLACE = { x: 100, y: 50, width: 1600, height: 900 };
const mainWindow = new BrowserWindow();
vi.spyOn(Object.getPrototypeOf(mainWindow.webContents), 'loadURL').mockResolvedValue(undefined);
register({ channels, mainWindow } as unknown as OverlayDeps);

const overlay = () => overlayRef.window!;
const places = () => [mainWindow.getBounds(), overlay().getBounds()];

beforeEach(async () => {
  await request('desktop-mode-exit');
  mainWindow.setBounds(PLACE);
});

it('has the place of a ruler before there is one', async () => {
  expect(await request('overlay-get-bounds')).toEqual({ x: 0, y: 0, width: 600, height: 480 });
  send(undefined, 'overlay-set-bounds', { x: 1, y: 1, width: 700, height: 700 });
  expect(overlayRef.window).toBeNull();
});

it.each([
  [PLACE, undefined, 1200, 400],
  [PLACE, 800, 960, 640],
  [{ ...PLACE, width: 1100 }, 0, 960, 280],
])(
  'docks the ruler where the main window makes room: %j, %j',
  async (before, width, mainWidth, stripWidth) => {
    mainWindow.setBounds(before);
    expect(await request('desktop-mode-enter', width)).toEqual({ success: true });
    const strip = { ...before, x: before.x + mainWidth, width: stripWidth };
    expect(places()).toEqual([{ ...before, width: mainWidth }, strip]);
    expect(overlay().isVisible()).toBe(false);
    mainWindow.setPosition(130, 60);
    expect(overlay().getBounds()).toEqual({ ...strip, x: 130 + mainWidth, y: 60 });

    expect(await request('desktop-mode-enter')).toEqual({ success: false, error: '已在桌面模式中' });
    expect(await request('desktop-mode-exit')).toEqual({ success: true });
    expect(mainWindow.getBounds()).toEqual(before);
    const left = overlay().getBounds();
    mainWindow.setPosition(0, 0);
    expect(overlay().getBounds()).toEqual(left);
  },
);

it('keeps the size that was asked for, whatever size the system reports', async () => {
  await request('desktop-mode-enter');
  const moved = vi.spyOn(overlay(), 'setBounds');
  vi.spyOn(overlay(), 'getBounds').mockReturnValue({ x: 0, y: 0, width: 900, height: 900 });
  send(undefined, 'overlay-set-bounds', { x: 10.4, y: 20.6, width: 100, height: 100 });
  send(undefined, 'overlay-set-position', { x: 5, y: 6 });
  for (const request of [{ x: 5 }, { x: Number.NaN, y: 1 }, null]) {
    send(undefined, 'overlay-set-position', request);
    send(undefined, 'overlay-set-bounds', request);
  }
  mainWindow.setPosition(200, 50);
  const size = { width: 280, height: 200 };
  expect(moved.mock.calls).toEqual([
    [{ x: 10, y: 21, ...size }, false],
    [{ x: 5, y: 6, ...size }, false],
    [{ x: 1400, y: 50, ...size }, false],
  ]);
  vi.restoreAllMocks();
});

it('shows the ruler once its page is there, and leaves mouse and keyboard to the user', async () => {
  await request('desktop-mode-enter');
  const pushed = vi.spyOn(overlay().webContents, 'send');
  await request('overlay-show');
  expect(overlay().isVisible()).toBe(false);
  overlay().webContents.emit('did-finish-load');
  expect([overlay().isVisible(), overlay().isFocused()]).toEqual([true, false]);
  expect(pushed).toHaveBeenLastCalledWith('overlay-bounds-changed', overlay().getBounds());
  const { wishes } = overlay() as unknown as StandinWindow;
  expect(wishes).toEqual({ alwaysOnTop: true, level: 'screen-saver', ignoresMouse: true });
  send(undefined, 'overlay-set-ignore-mouse', 0);
  expect(wishes.ignoresMouse).toBe(false);
  expect([await request('overlay-toggle'), await request('overlay-toggle')]).toEqual([false, true]);
});

it.each([
  [2560, 1440, 1.5, 1920, 1080],
  [1280, 720, 1, 1280, 720],
])('takes a picture of a display of %d × %d pixels', async (width, height, scaleFactor, ...size) => {
  const monitor = { id: 1, name: '', bounds: { x: 0, y: 0, width, height }, scaleFactor };
  setDesktop({ monitors: [monitor] });
  const [, data] = (await request('take-screenshot'))!.split('data:image/png;base64,');
  const picture = await sharp(Buffer.from(data!, 'base64')).metadata();
  expect([picture.width, picture.height]).toEqual(size);
});

// Windows has the real library, which presses real keys.
onLinux('types and presses keys where the keyboard is', async () => {
  expect(await request('workspace-type', '好😀')).toEqual({ success: true, typed: '好😀' });
  expect(await request('workspace-key', ['control', 'shift', 's'])).toEqual({
    success: true,
    combo: 'control+shift+s',
  });
  expect(await request('workspace-key', ['enter'])).toEqual({ success: true, combo: 'enter' });
  expect(readDesktop().events).toMatchObject([
    // Windows takes the halves of such a character one by one.
    { type: 'text', text: '好', way: 'keys' },
    { text: '\uD83D' },
    { text: '\uDE00' },
    { key: 's', held: ['Control', 'Shift'] },
    { key: 'Enter' },
  ]);
  await expect(request('workspace-key', ['nokey'])).rejects.toThrow('Invalid key');
});

it('goes with the main window', async () => {
  await request('desktop-mode-enter');
  const window = overlay();
  mainWindow.destroy();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  expect(await request('desktop-mode-enter')).toEqual({ success: false, error: '主窗口不存在' });
});
