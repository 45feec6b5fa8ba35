import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { makeProject, makeRepository } from '../../../project';

const LOGIN = 'the-login';
let asked: IncomingMessage[] = [];
let status = 200;
const service = createServer((request, response) => {
  asked.push(request);
  response.writeHead(status).end('{"version":"3","text":"规则"}');
});

/** Loaded once the address of the service is known. */
let cloudStatus: typeof import('../../../../app/modules/main/brain/brain-user-global').cloudStatus;
beforeAll(async () => {
  await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve));
  process.env['VQR_CLOUD_RULES_URL'] = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  ({ cloudStatus } = await import('../../../../app/modules/main/brain/brain-user-global'));
});
afterAll(() => service.close());

const tokenIn = (root: string) => join(root, '.vqr', '.mcp-token');

it('tells whether the rules can be reached, and never the login', async () => {
  expect(await cloudStatus({})).toMatchObject({ state: 'needLogin', hasToken: false, configured: true });
  const hint = { loggedIn: true, token: LOGIN };
  const connected = await cloudStatus(hint);
  expect(connected).toMatchObject({ state: 'connected', fetched: { ok: true, version: '3', bytes: 2 } });
  expect(JSON.stringify(connected)).not.toContain(LOGIN);
  expect(asked.map(({ url, headers }) => [url, headers.authorization])).toEqual([
    ['/rules', `Bearer ${LOGIN}`],
  ]);

  status = 500;
  expect(await cloudStatus({ loggedIn: true })).toMatchObject({ state: 'offline', fetched: { ok: false } });
  asked = [];
  expect(await cloudStatus({ loggedIn: true }, false)).toMatchObject({
    state: 'offline',
    lastError: 'HTTP 500',
  });
  expect(await cloudStatus({ token: LOGIN })).toMatchObject({ state: 'needLogin', fetched: null });
  expect(asked).toEqual([]);
});

it('hands the login to the programs of a project, out of reach of its commits', async () => {
  // The project lies below the top of a repository that was there before it had a brain.
  const { root: top, git, write } = makeRepository('shop/a.js');
  const root = join(top, 'shop');
  await cloudStatus({ token: LOGIN }, false, root);
  expect(readFileSync(tokenIn(root), 'utf8')).toBe(LOGIN);
  expect(statSync(tokenIn(root)).mode & 0o777).toBe(0o600);
  write('shop/b.js');
  git('add', '-A');
  expect(git('diff', '--cached', '--name-only')).toBe('shop/.vqr/.gitignore\nshop/b.js\n');

  await cloudStatus({}, false, root);
  expect(existsSync(tokenIn(root))).toBe(true);
  await cloudStatus({ loggedIn: false }, false, root);
  expect(existsSync(tokenIn(root))).toBe(false);
});

it('keeps the login out of a file that is in version control, and from behind a link', async () => {
  const { root } = makeRepository('.vqr/.mcp-token');
  await cloudStatus({ token: LOGIN }, false, root);
  expect(readFileSync(tokenIn(root), 'utf8')).not.toContain(LOGIN);

  const [linked, elsewhere] = [makeProject().root, makeProject().root];
  symlinkSync(elsewhere, join(linked, '.vqr'));
  await cloudStatus({ token: LOGIN }, false, linked);
  expect(existsSync(tokenIn(linked))).toBe(false);
  mkdirSync(join(elsewhere, '.vqr'));
  writeFileSync(join(elsewhere, 'public'), '');
  symlinkSync(join(elsewhere, 'public'), tokenIn(elsewhere));
  await cloudStatus({ token: LOGIN }, false, elsewhere);
  expect(readFileSync(join(elsewhere, 'public'), 'utf8')).toBe('');
});
