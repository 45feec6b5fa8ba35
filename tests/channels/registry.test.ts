// Who may call the main process. Channels with harmless work of their own stand for all.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, it, vi } from 'vitest';
import { admitCloud, channels } from '../../app/channels/registry';
import { _setActiveWriteLog } from '../../app/common/logger';
import { programDir } from '../../app/program';
import { ipcMain } from '../../standin/electron/ipc-main';

const CLOUD = 'https://cloud.example/app';
const log = vi.fn();
_setActiveWriteLog(log);
afterAll(() => _setActiveWriteLog(undefined));
const reached = vi.fn();
channels.handle('get-cloud-url', (_event, ...args) => {
  reached('request', ...args);
  return 'answer';
});
channels.on('open-external', (_event, address) => reached('message', address));
channels.answerSync('force-refocus-sync', () => {
  reached('sync');
  return true;
});

/** What a page at this address gets of a request, a message and a synchronous request. */
async function call(url: string | undefined, parent: object | null = null) {
  reached.mockClear();
  log.mockClear();
  const event = { senderFrame: url === undefined ? null : { url, parent }, returnValue: undefined };
  const answer = await ipcMain.request('get-cloud-url', event as never).catch(error => error.message);
  ipcMain.emit('open-external', event, 'https://a.example');
  ipcMain.emit('force-refocus-sync', event);
  return [answer, event.returnValue, reached.mock.calls.length, log.mock.calls.length];
}

const own = (...names: string[]) => pathToFileURL(join(programDir, ...names)).href;
const SERVED = ['answer', true, 3, 0];
const REFUSED = ['这个页面不能使用桌面程序', null, 0, 3];

it('answers nobody but itself before it knows the cloud', async () => {
  expect(await call('')).toEqual(REFUSED);
  expect(await call(`${CLOUD}/chat`)).toEqual(REFUSED);
  admitCloud(CLOUD);
  expect(await call(`${CLOUD}/chat`)).toEqual(SERVED);
});

it.each([
  'https://cloud.example/login?next=1',
  own('splash', 'splash.html'),
  `${own('renderer', 'chat', 'index.html')}?floating=1&taskId=a%2Fb`,
  `${own('renderer', 'overlay', 'index.html')}?overlay=1`,
])('answers %s', async url => expect(await call(url)).toEqual(SERVED));

it.each([
  'https://cloud.example.evil.example/app',
  'http://cloud.example/app',
  'https://cloud.example:444/app',
  'https://elsewhere.example/?https://cloud.example/app',
  own('..', 'report.html'),
  own('renderer', '..', '..', 'report.html'),
  // Made with the program, and perhaps by somebody else's page.
  own('聊天产物', 'report.html'),
  own().replace('file://', 'http://elsewhere.example'),
  own('renderer', 'x.html').replace('file://', 'file://elsewhere.example'),
  'data:text/html,x',
  'about:blank',
  undefined,
])('refuses %s, and logs it', async url => expect(await call(url)).toEqual(REFUSED));

it('refuses a frame inside a page of its own, and keeps secrets of addresses out of the log', async () => {
  expect(await call(`${CLOUD}/chat`, {})).toEqual(REFUSED);
  await call('https://login.example/back?code=secret#token');
  expect(log).toHaveBeenCalledWith(
    '警告',
    'IPC',
    '已拒绝 get-cloud-url，来自不属于本程序的页面: https://login.example/back',
  );
});

it('gives a window of the recorder its own channels and no others', async () => {
  const answer = (channel: 'rpa-keycap-cancel' | 'rpa-cancel-session') => {
    channels.handle(channel, () => ({ success: true as const }));
    const senderFrame = { url: own('renderer', 'recorder', 'keycap', 'index.html'), parent: null };
    return ipcMain.request(channel, { senderFrame } as never).catch(error => error.message);
  };
  expect(await answer('rpa-keycap-cancel')).toEqual({ success: true });
  expect(await answer('rpa-cancel-session')).toBe(REFUSED[0]);
  for (const page of ['keycap', 'Keycap', 'unknown']) {
    expect(await call(own('renderer', 'recorder', page, 'index.html'))).toEqual(REFUSED);
  }
});
