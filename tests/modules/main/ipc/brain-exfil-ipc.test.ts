import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { append } from '../../../../ai/tools/security-audit';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import { register } from '../../../../app/modules/main/ipc/brain-exfil-ipc';
import { channels, request } from '../../../channels';
import { makeRepository } from '../../../project';

register(channels);
const roots = { ...kitRoots };
afterEach(() => Object.assign(kitRoots, roots));

it('keeps the list of places that a project may be pushed to', async () => {
  const { root, git } = makeRepository('.vqr/gate');
  git('remote', 'add', 'origin', 'https://user:secret@github.com/me/shop.git');
  const list = () => request('brain-exfil-whitelist-get', root);
  const origin = { name: 'origin', url: 'https://github.com/me/shop.git' };
  expect(await list()).toMatchObject({ ok: true, entries: [], allowedCommands: [], untracked: [origin] });

  const add = (name: string, url: string) => request('brain-exfil-whitelist-add', root, { name, url });
  expect(await add('box', 'https://box.example/x')).toMatchObject({
    ok: true,
    warning: expect.stringMatching(/^⚠️ 这个地址没被识别成"你自己的"/),
  });
  expect(await add('usb', '/mnt/usb')).toMatchObject({ ok: true, warning: '' });
  expect(await add('usb', '/mnt/usb')).toMatchObject({ ok: false });
  expect(await request('brain-exfil-whitelist-remove', root, 'box')).toMatchObject({ ok: true });

  expect(await request('brain-exfil-whitelist-freeze', root)).toMatchObject({ status: 'frozen', count: 1 });
  expect(await list()).toMatchObject({
    entries: [
      { ...origin, type: 'code_host', typeLabel: '代码托管平台', host: 'github.com' },
      { name: 'usb', type: 'local', human: '本机路径 /mnt/usb', useNote: '' },
    ],
    untracked: [],
  });
  const { events, verify } = (await request('brain-exfil-security-events', root, 1)) as {
    events: object[];
    verify: object;
  };
  expect(events).toMatchObject([{ kind: 'whitelist_frozen', meta: { source: 'ui', remotes: ['origin'] } }]);
  expect(verify).toMatchObject({ ok: true });
});

it('lists the latest security events, damaged ones too', async () => {
  const { root } = makeRepository('.vqr/gate');
  const file = join(root, '.vqr/security-audit.jsonl');
  const events = async (limit?: unknown) =>
    (await request('brain-exfil-security-events', root, limit)) as { events: object[]; verify: object };
  expect(await events()).toEqual({ ok: true, events: [], verify: { ok: true, total: 0, reason: '' }, file });
  for (let place = 0; place < 30; place++) append(root, { kind: `${place}`, level: 'info', detail: '' });
  appendFileSync(file, 'torn\n{"kind":"last"}\n');
  const counts = [undefined, 0, 500, -5, 7.9].map(async limit => (await events(limit)).events.length);
  expect(await Promise.all(counts)).toEqual([20, 20, 32, 1, 7]);
  expect(await events(3)).toMatchObject({
    events: [{ kind: 'last' }, { corrupt: true }, { kind: '29' }],
    verify: { ok: false },
  });
});

it('answers every request that it refuses', async () => {
  expect(await request('brain-exfil-whitelist-freeze', 'shop')).toEqual({
    ok: false,
    error: '项目路径必须是绝对路径',
  });
  expect(await request('brain-exfil-guess-type', '/mnt/usb')).toMatchObject({ guess: { type: 'local' } });
  Object.assign(kitRoots, { resources: undefined, base: '/nowhere', application: '/nowhere' });
  const error = '共享大脑工具未就绪';
  expect(await request('brain-exfil-guess-type', 'x')).toEqual({ ok: false, error });
  expect(await request('brain-exfil-whitelist-get', makeRepository('.vqr/gate').root)).toEqual({
    ok: false,
    error: `${error}（找不到 exfil-monitor）—— 请重启客户端`,
  });
});
