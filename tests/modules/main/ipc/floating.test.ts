import { BrowserWindow } from 'electron';
import { beforeEach, expect, it, vi } from 'vitest';
import type { FloatingWindows } from '../../../../app/common/shared-windows';
import { register } from '../../../../app/modules/main/ipc/floating';
import { openedElsewhere } from '../../../../standin/electron/desktop';
import { channels, request, send } from '../../../channels';

const main = new BrowserWindow();
const loadURL = vi.spyOn(Object.getPrototypeOf(main.webContents), 'loadURL').mockResolvedValue(undefined);
const floatingWindowsRef: FloatingWindows = { windows: new Map() };
register({ channels, mainWindow: main, floatingWindowsRef, writeLog: () => {} });

async function create(options: Partial<Parameters<typeof request<'create-floating-window'>>[1]> = {}) {
  const reply = await request('create-floating-window', { taskId: 't 1', ...options });
  return BrowserWindow.fromId((reply as { windowId: number }).windowId)!;
}
async function closed(window: BrowserWindow): Promise<void> {
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
}
function close(window: BrowserWindow) {
  window.close();
  return closed(window);
}
const GONE = { success: false, error: '窗口不存在' };

beforeEach(async () => {
  await Promise.all([...floatingWindowsRef.windows.values()].map(close));
});

it.each([
  [{}, '浮动窗口', 'floating=1&taskId=t%201&taskName=', [100, 100]],
  [
    { taskName: '写 & 画', x: 0, y: 20.6, urlParams: 'a=1&b=%20' },
    '写 & 画',
    'floating=1&taskId=t%201&taskName=%E5%86%99%20%26%20%E7%94%BB&a=1&b=%20',
    [100, 21],
  ],
])('opens a task by %j', async (options, title, query, position) => {
  const window = await create(options);
  expect(window.getTitle()).toBe(title);
  expect(window.getPosition()).toEqual(position);
  const [page, search] = String(loadURL.mock.lastCall![0]).split('?');
  expect(page).toMatch(/^file:.*\/renderer\/chat\/index\.html$/);
  expect(search).toBe(query);
  window.hide();
  window.emit('ready-to-show');
  expect(window.isVisible()).toBe(true);
});

it('shows no page but its own, which has the bridge', async () => {
  const { webContents } = await create();
  const own = String(loadURL.mock.lastCall![0]);
  const prevented = [own, 'https://elsewhere.example/'].map(url => {
    const event = { url, preventDefault: vi.fn() };
    webContents.emit('will-navigate', event);
    return event.preventDefault.mock.calls.length > 0;
  });
  expect(prevented).toEqual([false, true]);
  expect(openedElsewhere).toEqual([{ by: 'openExternal', target: 'https://elsewhere.example/' }]);
});

it('moves, focuses and closes the newest window of a task', async () => {
  const [first, second] = [await create(), await create()];
  await close(first);
  expect(await request('move-floating-window', { taskId: 't 1', x: 120.6, y: -0.4 })).toEqual({
    success: true,
  });
  expect(second.getPosition()).toEqual([121, 0]);
  second.showInactive();
  expect(await request('focus-floating-window', { taskId: 't 1' })).toEqual({ success: true });
  expect(second.isFocused()).toBe(true);
  expect(await request('close-floating-window', { taskId: 't 1' })).toEqual({ success: true });
  await closed(second);
  expect(await request('focus-floating-window', { taskId: 't 1' })).toEqual(GONE);
  expect(floatingWindowsRef.windows.size).toBe(0);
});

it('docks a task: the main page takes it and its window closes', async () => {
  const push = vi.spyOn(main.webContents, 'send');
  const window = await create();
  send(window.webContents, 'dock-floating-window', 't 1');
  expect(push).toHaveBeenCalledWith('dock-task', 't 1');
  await closed(window);
});

it('finds a task with a number for an id from its own window, and gives the main page its number back', async () => {
  const push = vi.spyOn(main.webContents, 'send');
  const window = await create({ taskId: 7, taskName: null } as never);
  expect(String(loadURL.mock.lastCall![0])).toMatch(/taskId=7&taskName=$/);
  expect(await request('focus-floating-window', { taskId: '7' })).toEqual({ success: true });
  expect(await request('focus-floating-window', { taskId: 7 as never })).toEqual({ success: true });
  send(window.webContents, 'dock-floating-window', '7');
  expect(push).toHaveBeenLastCalledWith('dock-task', 7);
  await closed(window);
});

it('minimises and maximises the window that asks', async () => {
  const window = await create();
  send(window.webContents, 'floating-maximize');
  expect(window.isMaximized()).toBe(true);
  send(window.webContents, 'floating-maximize');
  expect(window.isMaximized()).toBe(false);
  send(main.webContents, 'floating-minimize');
  expect([main.isMinimized(), window.isMinimized()]).toEqual([true, false]);
});
