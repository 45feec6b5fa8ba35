import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, it, vi } from 'vitest';

const asked: unknown[] = [];
let answer = { status: 200, body: '{"version":"7","text":"规则"}' };
const server = createServer((request, response) => {
  asked.push([request.url, request.headers.authorization]);
  response.writeHead(answer.status).end(answer.body);
}).listen(0, '127.0.0.1');
await new Promise(resolve => server.once('listening', resolve));
const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
vi.stubEnv('VQR_CLOUD_RULES_URL', base);
const cloud = await import('../../../ai/tools/cloud-brain');

afterAll(() => {
  server.close();
});

it("asks the configured service with the user's login, and tells what went wrong", async () => {
  cloud.setToken('login');
  expect(cloud.status()).toEqual({ hasToken: true, configured: true, base, lastError: null });
  expect(await cloud.fetch('rules', { timeoutMs: 6000 })).toEqual({ ok: true, version: '7', text: '规则' });
  expect(asked).toEqual([['/rules', 'Bearer login']]);
  answer = { status: 503, body: '' };
  expect(await cloud.fetch('rules')).toEqual({ ok: false });
  expect(cloud.status().lastError).toBe('HTTP 503');
});
