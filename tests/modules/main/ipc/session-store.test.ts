import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { app } from 'electron';
import { beforeEach, expect, it, vi } from 'vitest';
import type { SessionEntry } from '../../../../app/channels/agents';
import type { DataReply } from '../../../../app/channels/replies';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/session-store-ipc';
import { channels, request } from '../../../channels';

register({ channels } as HandlerDeps);

const store = join(app.getPath('userData'), 'sessions');
const logOf = (id: string) => join(store, `${id}.jsonl`);
beforeEach(() => rmSync(store, { recursive: true, force: true }));

vi.useFakeTimers({ toFake: ['Date'] });
const passTime = () => vi.setSystemTime(Date.now() + 1);

type Verb =
  | 'list'
  | 'load'
  | 'create'
  | 'append'
  | 'delete'
  | 'usage'
  | 'rebuild'
  | 'purge-trash'
  | 'patch'
  | 'migrate-one'
  | 'migrate-progress';

async function ask<Data = unknown>(verb: Verb, ...args: unknown[]): Promise<Data> {
  const reply = (await request(`vqr-session-${verb}`, ...(args as []))) as DataReply<Data>;
  if (!reply.ok) throw new Error(reply.error);
  return reply.data;
}

const list = async () =>
  (await ask<SessionEntry[]>('list')).map(({ id, meta, events }) => ({ id, meta, events }));

it('keeps what happens in a conversation, and lists the newest first', async () => {
  expect(await list()).toEqual([]);
  const entry = await ask('create', 5, { title: '一' });
  expect(entry).toMatchObject({ id: '5', meta: { title: '一' }, events: 0 });
  expect(await ask('create', '5', { title: '二' })).toEqual(entry);
  passTime();
  await ask('create', '__proto__', {});
  const events = [{ text: 'a\u2028\nb' }, null, 'c'];
  expect(await ask('append', '__proto__', events)).toBe(3);
  expect(await ask('patch', '__proto__', { title: '三' })).toMatchObject({
    meta: { title: '三' },
    events: 3,
  });
  expect(await ask('load', '__proto__')).toEqual({ meta: { title: '三' }, events });
  const listed = [
    { id: '__proto__', meta: { title: '三' }, events: 3 },
    { id: '5', meta: { title: '一' }, events: 0 },
  ];
  expect(await list()).toEqual(listed);

  writeFileSync(join(store, 'index.json'), '{"5":');
  expect(await list()).toEqual(listed);
  expect(await ask('rebuild')).toEqual({ count: 2 });
});

it('moves what is deleted to the trash until that is emptied', async () => {
  for (const _time of [1, 2]) {
    await ask('create', 'a', { title: '密' });
    await list();
    await ask('delete', 'a');
    await ask('delete', 'a');
    passTime();
  }
  expect(readFileSync(join(store, 'index.json'), 'utf8')).toBe('{}');
  await expect(ask('append', 'a', ['late'])).rejects.toThrow('对话不存在: a');
  await ask('create', 'b');
  const size = readFileSync(logOf('b')).length;
  expect(await ask('usage')).toEqual({ count: 1, bytes: size, trashBytes: expect.any(Number) });
  expect(await ask('purge-trash')).toEqual({ count: 2 });
  expect(await ask('usage')).toEqual({ count: 1, bytes: size, trashBytes: 0 });
});

it('lists a conversation also while its log cannot be read', async () => {
  await ask('create', 'a', { title: '一' });
  await ask('create', 'b');
  const before = await list();
  rmSync(logOf('a'));
  mkdirSync(logOf('a'));
  mkdirSync(logOf('never'));
  expect(await list()).toEqual(before);
});

it('lists and deletes conversations also where there is no room for the index', async () => {
  await ask('create', 'a');
  await ask('create', 'b');
  const noRoom = () => mkdirSync(join(store, 'index.json', 'in the way'), { recursive: true });
  noRoom();
  expect(await list()).toHaveLength(2);
  noRoom();
  await ask('delete', 'a');
  expect(await list()).toMatchObject([{ id: 'b' }]);
});

it('forgets a conversation before its log goes', async () => {
  await ask('create', 'a', { title: '旧' });
  await list();
  writeFileSync(join(store, 'trash'), 'in the way');
  await expect(ask('delete', 'a')).rejects.toThrow();
  expect(readFileSync(join(store, 'index.json'), 'utf8')).toBe('{}');
  expect(await list()).toHaveLength(1);
});

it('takes over a conversation of the server once, and never over one that goes on here', async () => {
  await ask('create', 'local');
  await ask('append', 'local', ['here']);
  const detail = { id: 7, messages: ['there'] };
  expect(await ask('migrate-one', 'local', detail)).toEqual({ id: 'local', migrated: false });
  expect(await ask('migrate-one', 7, detail)).toEqual({ id: '7', migrated: true });
  await ask('delete', 7);
  expect(await ask('migrate-one', 7, detail)).toEqual({ id: '7', migrated: false });
  expect(await ask('load', 'local')).toMatchObject({ events: ['here'] });
  expect(await ask('migrate-progress')).toEqual({ done: ['local', '7'] });
});

it('does not bring back what was deleted before the server’s history came', async () => {
  await ask('create', 'a', { title: '一' });
  for (const id of ['a', 'only-there']) {
    await ask('delete', id);
    expect(await ask('migrate-one', id, { messages: [] })).toEqual({ id, migrated: false });
  }
  expect(await list()).toEqual([]);
});

it('loses only the line in which the program was killed', async () => {
  await ask('create', 'a', { title: '一' });
  await ask('append', 'a', ['first']);
  await list();
  const whole = readFileSync(logOf('a')).length;
  const index = readFileSync(join(store, 'index.json'));
  await ask('append', 'a', ['第二']);
  const log = readFileSync(logOf('a'));
  for (let length = whole; length < log.length; length++) {
    writeFileSync(logOf('a'), log.subarray(0, length));
    writeFileSync(join(store, 'index.json'), index);
    await ask('append', 'a', ['third']);
    const { events } = await ask<{ events: unknown[] }>('load', 'a');
    // Where only the line feed is missing, nothing is.
    expect(events).toEqual(['first', ...(length === log.length - 1 ? ['第二'] : []), 'third']);
    expect(await list()).toEqual([{ id: 'a', meta: { title: '一' }, events: events.length }]);
  }
  truncateSync(logOf('a'), 20);
  expect(await list()).toEqual([]);
  expect(await ask('create', 'a', { title: '新' })).toMatchObject({ meta: { title: '新' } });
  expect(await list()).toHaveLength(1);
});

it('has everything that was confirmed when the program is killed', async () => {
  mkdirSync(store, { recursive: true });
  const require = createRequire(import.meta.url);
  const builtPath = (name: string) => JSON.stringify(require.resolve(`../../../../dist/${name}`));
  const script = `
    require(${builtPath('standin/register.js')});
    require('electron').app.setPath('userData', ${JSON.stringify(app.getPath('userData'))});
    const { appendEvents, createSession, listSessions } = require(${builtPath('app/modules/main/data/session-store.js')});
    (async () => {
      await createSession('a');
      for (let event = 0; ; event++) {
        await appendEvents('a', [{ event, text: 'x'.repeat(100_000) }]);
        process.stdout.write(event + '\\n');
        listSessions();
      }
    })();`;
  const child = execFile(process.execPath, ['-e', script], { maxBuffer: 1e9 });
  let printed = '';
  child.stdout?.on('data', text => {
    printed += text;
    if (printed.split('\n').length > 20) child.kill('SIGKILL');
  });
  await once(child, 'close');
  const confirmed = printed.trim().split('\n').length;
  expect(confirmed).toBeGreaterThan(19);
  const { events } = await ask<{ events: { event: number }[] }>('load', 'a');
  expect(events.map(({ event }) => event)).toEqual([...events.keys()]);
  expect(events.length).toBeGreaterThanOrEqual(confirmed);
  expect(await list()).toMatchObject([{ id: 'a', events: events.length }]);
});

it.each([undefined, '', '.', '..', 'a/b', 'a\\b', 'a:b', '对话', 'con', 'LPT1.x', 'a\n', {}])(
  'refuses %j as an id',
  async id => {
    for (const verb of ['create', 'load', 'delete', 'migrate-one'] as const) {
      await expect(ask(verb, id)).rejects.toThrow('id 不合规');
    }
  },
);

it('refuses what is no list of events and no patch', async () => {
  await ask('create', 'a');
  await expect(ask('append', 'a')).rejects.toThrow('events 必须是列表');
  await expect(ask('patch', 'a', [])).rejects.toThrow('patch 必须是对象');
});
