import type { EventEmitter } from 'node:events';
import { app } from 'electron';
import { expect, it, vi } from 'vitest';
import { answerProxies } from '../../app/start-up/proxy-login';

answerProxies();

const proxy = { isProxy: true, host: 'proxy.example', port: 8080 };
const OURS = ['me', 'p@ss'];

it.each([
  ['http://me:p%40ss@proxy.example:8080', proxy, true, OURS],
  ['me:p%40ss@Proxy.Example:8080', proxy, true, OURS],
  ['http://me:p%40ss@proxy.example', { ...proxy, port: 80 }, true, OURS],
  // They were wrong.
  ['http://me:p%40ss@proxy.example:8080', proxy, false, undefined],
  ['http://me:p%40ss@proxy.example:8080', { ...proxy, isProxy: false }, true, undefined],
  ['http://me:p%40ss@proxy.example:8080', { ...proxy, host: 'other.example' }, true, undefined],
  ['http://me:p%40ss@proxy.example:8080', { ...proxy, port: 8081 }, true, undefined],
  ['http://proxy.example:8080', proxy, true, undefined],
  ['http://me:%@proxy.example:8080', proxy, true, undefined],
  ['', proxy, true, undefined],
])('with %j set, answers %j (first time: %j) with %j', (set, asking, firstAuthAttempt, login) => {
  for (const name of ['https_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(name, '');
  vi.stubEnv('HTTPS_PROXY', set);
  const preventDefault = vi.fn();
  const answer = vi.fn();
  (app as unknown as EventEmitter).emit(
    'login',
    { preventDefault },
    null,
    { firstAuthAttempt },
    asking,
    answer,
  );
  expect(answer.mock.lastCall).toEqual(login);
  expect(preventDefault).toHaveBeenCalledTimes(login ? 1 : 0);
});
