import { spawn } from 'node:child_process';
import { createHash, randomBytes, randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { registeredProxy } from '../../../../app/modules/main/environment/system-proxy';
import { CHECKSUMS } from '../../../../app/settings';
import { type FileServer, type Served, serveFiles } from '../../../file-server';
import { putPrograms } from '../../../programs';

const dist = join(import.meta.dirname, '..', '..', '..', '..', 'dist');
const MEGABYTE = 1024 * 1024;
const model = randomBytes(3 * MEGABYTE);

let server: FileServer;
let destPath: string;
let shared: ReturnType<typeof createModelShared>;

async function serve(files: Record<string, Served>): Promise<void> {
  server = await serveFiles(files);
}

beforeEach(() => {
  destPath = join(mkdtempSync(join(tmpdir(), 'model-')), 'model.bin');
  shared = createModelShared({} as never);
  for (const name of ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(name, '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  server?.close();
});

const download = (options: Partial<Parameters<typeof shared.downloadWithResume>[0]> = {}) =>
  shared.downloadWithResume({ key: 'k', url: `${server.url}/model.bin`, destPath, ...options });

it('goes on where the line broke, and asks for nothing when the file is whole', async () => {
  await serve({ '/model.bin': { body: model, cutAt: 2 * MEGABYTE } });
  const onProgress = vi.fn(() => {
    server.files['/model.bin'] = model;
  });
  expect(await download({ onProgress })).toEqual({ success: true, path: destPath });
  expect(readFileSync(destPath).equals(model)).toBe(true);
  expect(server.requests).toEqual(['/model.bin', expect.stringMatching(/^\/model.bin from \d+$/)]);
  expect(onProgress).toHaveBeenLastCalledWith(model.length, model.length, 100, expect.any(Number));

  expect(await download()).toEqual({ success: true, path: destPath, skipped: true });
  expect(server.requests).toHaveLength(2);
});

it('takes no part for the whole when a server sends the rest piece by piece', async () => {
  await serve({ '/model.bin': { body: model, sendsAtMost: MEGABYTE / 2 } });
  writeFileSync(destPath, model.subarray(0, 2 * MEGABYTE));
  expect(await download()).toEqual({ success: true, path: destPath });
  expect(readFileSync(destPath).equals(model)).toBe(true);
});

it('arrives whole after a kill at any byte', async () => {
  const large = randomBytes(24 * MEGABYTE);
  await serve({ '/model.bin': large });
  const program = `require(${JSON.stringify(join(dist, 'app', 'modules', 'main', 'engines', 'model-shared'))})
    .createModelShared({}).downloadWithResume(${JSON.stringify({ url: `${server.url}/model.bin`, destPath })})`;
  const size = () => statSync(destPath, { throwIfNoEntry: false })?.size ?? 0;
  for (let kills = 0; kills < 2; kills++) {
    const until = size() + randomInt(MEGABYTE, 4 * MEGABYTE);
    const args = ['--require', join(dist, 'standin', 'register.js'), '-e', program];
    const child = spawn(process.execPath, args, { stdio: 'ignore' });
    while (size() < until) await sleep(1);
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
  expect(await download()).toMatchObject({ success: true });
  expect(readFileSync(destPath).equals(large)).toBe(true);
  expect(server.requests.slice(1)).toEqual(
    server.requests.slice(1).map(() => expect.stringContaining('from')),
  );
});

it.each<[string, Buffer, Served, string[]]>([
  [
    'a source that sends all again',
    model.subarray(0, 2 * MEGABYTE),
    { body: model, ignoresRange: true },
    ['from', ''],
  ],
  ['a file that is longer than the source has it', Buffer.alloc(4 * MEGABYTE), model, ['from', '']],
  ['a small leftover', Buffer.alloc(MEGABYTE), model, ['']],
])('never joins what does not belong together: %s', async (_name, leftover, served, asked) => {
  await serve({ '/model.bin': served });
  writeFileSync(destPath, leftover);
  expect(await download()).toEqual({ success: true, path: destPath });
  expect(readFileSync(destPath).equals(model)).toBe(true);
  expect(server.requests.map(request => request.split(' ')[1] ?? '')).toEqual(asked);
});

it('does not go on from the last bytes before a restart, which a power cut may have spoilt', async () => {
  await serve({ '/model.bin': model });
  writeFileSync(destPath, Buffer.alloc(2 * MEGABYTE));
  utimesSync(destPath, 1, 1);
  expect(await download()).toMatchObject({ success: true });
  expect(readFileSync(destPath).equals(model)).toBe(true);
});

it('takes a complete file without a record as it is', async () => {
  await serve({ '/model.bin': model });
  writeFileSync(destPath, model);
  expect(await download()).toEqual({ success: true, path: destPath, skipped: true });
});

it('starts afresh when another build lies under the same name', async () => {
  const other = randomBytes(2 * MEGABYTE);
  await serve({ '/v1/setup.exe': { body: model, cutAt: 1.5 * MEGABYTE }, '/setup.exe': other });
  CHECKSUMS['v1/setup.exe'] = 'a'.repeat(64);
  expect(await download({ url: `${server.url}/v1/setup.exe`, maxRetries: 0 })).toMatchObject({
    success: false,
  });
  expect(await download({ url: `${server.url}/setup.exe` })).toMatchObject({ success: true });
  expect(readFileSync(destPath).equals(other)).toBe(true);
});

it('keeps what has come of one build until another is whole', async () => {
  const [one, other] = ['/v3/setup.exe', '/setup.exe'];
  await serve({
    [one]: { body: model, cutAt: 2 * MEGABYTE },
    [other]: { body: model, cutAt: 1.5 * MEGABYTE },
  });
  CHECKSUMS['v3/setup.exe'] = createHash('sha256').update(model).digest('hex');
  const fetch = (path: string) => download({ url: server.url + path, maxRetries: 0 });
  for (const path of [one, other, one, other]) expect(await fetch(path)).toMatchObject({ success: false });
  const rest = (path: string) => expect.stringMatching(`^${path} from `);
  expect(server.requests).toEqual([one, other, rest(one), rest(other)]);
  server.files[one] = model;
  expect(await fetch(one)).toMatchObject({ success: true });
  expect(readFileSync(destPath).equals(model)).toBe(true);
});

it('takes no finished file for another of the same name', async () => {
  const other = randomBytes(model.length);
  await serve({ '/one/model.bin': model, '/other/model.bin': other });
  for (const [maker, content] of Object.entries({ one: model, other })) {
    expect(await download({ url: `${server.url}/${maker}/model.bin` })).toEqual({
      success: true,
      path: destPath,
    });
    expect(readFileSync(destPath).equals(content)).toBe(true);
  }
});

it('keeps no file whose checksum is wrong', async () => {
  await serve({ '/v2/setup.exe': model });
  CHECKSUMS['v2/setup.exe'] = 'b'.repeat(64);
  expect(await download({ url: `${server.url}/v2/setup.exe` })).toEqual({
    success: false,
    error: '文件校验未通过',
  });
  expect(existsSync(destPath)).toBe(false);
});

it('ends at the next piece after a cancellation and keeps what has come', async () => {
  await serve({ '/model.bin': { body: model, stallsAt: 2 * MEGABYTE } });
  const onFinalFail = vi.fn();
  const result = download({
    onFinalFail,
    onProgress() {
      const slot = shared._modelDownloads.get('k')!;
      slot.canceled = true;
      slot.req?.destroy();
    },
  });
  expect(await result).toEqual({ success: false, error: '用户取消' });
  expect(onFinalFail).toHaveBeenCalledExactlyOnceWith(expect.any(Number), model.length, '用户取消');
  expect(shared._modelDownloads.size).toBe(0);
  expect(existsSync(destPath)).toBe(true);
});

it('waits for no answer when it was cancelled just before it asked', async () => {
  await serve({ '/model.bin': 'silence' });
  const onLog = () => {
    shared._modelDownloads.get('k')!.canceled = true;
  };
  expect(await download({ onLog })).toEqual({ success: false, error: '用户取消' });
});

it('tries the other addresses when the network fails, but takes a refusal for an answer', async () => {
  await serve({ '/model.bin': { body: model, cutAt: 0 }, '/mirror/model.bin': model });
  const mirrors = [`${server.url}/mirror/model.bin`];
  expect(await download({ mirrors })).toMatchObject({ success: true });
  const onFinalFail = vi.fn();
  server.files['/other.bin'] = 404;
  expect(
    await download({ url: `${server.url}/other.bin`, destPath: `${destPath}2`, mirrors, onFinalFail }),
  ).toEqual({
    success: false,
    error: 'HTTP 404',
  });
  expect(onFinalFail).not.toHaveBeenCalled();
});

it('goes through the proxy without telling its password, and past one that is dead', async () => {
  await serve({ '/model.bin': model });
  const tunnels: string[] = [];
  const proxy = createServer().listen(0);
  proxy.on('connect', ({ url }, client) => {
    tunnels.push(String(url));
    const target = connect(Number(new URL(server.url).port), 'localhost', () => {
      client.write('HTTP/1.1 200 OK\r\n\r\n');
      client.pipe(target).pipe(client);
    });
    for (const side of [client, target]) side.on('error', () => {});
  });
  await vi.waitFor(() => expect(proxy.listening).toBe(true));
  const { port } = proxy.address() as { port: number };
  const log: string[] = [];
  const onLog = (text: string) => log.push(text);

  vi.stubEnv('HTTPS_PROXY', `me:secret@localhost:${port}`);
  expect(await download({ onLog })).toMatchObject({ success: true });
  expect(tunnels).toEqual([new URL(server.url).host]);
  proxy.close();
  expect(await download({ onLog, destPath: `${destPath}2` })).toMatchObject({ success: true });
  expect(log.join()).toContain('代理连接失败');
  expect(log.join()).not.toContain('secret');
});

it.each([
  ['here:1', 'http://here:1'],
  ['http://here:1', 'http://here:1'],
  ['ftp=here:1;https=there:2', 'http://there:2'],
  ['socks=here:1', 'socks5://here:1'],
])('reads the proxy that Windows keeps as %j', async (kept, expected) => {
  putPrograms({ reg: `case "$*" in *Enable) echo 0x1 ;; *) echo ' ProxyServer  REG_SZ  ${kept}' ;; esac` });
  expect(await registeredProxy()).toBe(expected);
});
