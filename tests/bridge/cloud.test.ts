import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import * as reports from '../../app/bridge/cloud';
import { type Cloud, startCloud } from '../../standin/cloud/server';

let cloud: Cloud;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.close());
beforeEach(() => {
  cloud.received.length = 0;
  cloud.refusals.clear();
});

const login = () => [cloud.url, cloud.token] as const;
const OFFLINE = ['http://localhost:1', 'token'] as const;
const items = [
  { tool_call_id: 'a', tool_name: 'read', raw: { content: '文' } },
  { tool_call_id: 'b', tool_name: 'write' },
];
const normalised = [
  {
    tool_call_id: 'a',
    tool_name: 'read',
    success: true,
    output: '{"content":"文"}',
    error: '',
    raw: { content: '文' },
  },
  { tool_call_id: 'b', tool_name: 'write', success: true, output: '{}', error: '', raw: {} },
];
const refused = { tool_call_id: 'c', tool_name: 'delete', raw: { success: false, error: '被拒绝' } };
const texts = { execute_id: 'e', success: true, output: 'o', error: 'x' };

test.each([
  ['main', reports.reportResult, { execute_id: 'e', session_id: 's', tool_results: items }, normalised, true],
  ['ball', reports.reportBallResult, { execute_id: 'e', tool_results: items }, normalised, true],
  ['passed on', reports.passResultOn, { execute_id: 'e', tool_results: items }, items, false],
  ['a refusal', reports.passResultOn, { execute_id: 'e', tool_results: [refused] }, [refused], false],
] as const)('results of a run, %s', async (_name, report, run, tool_results, success) => {
  const sent = { ...run, tool_results, success };
  expect(await report(...login(), run as never)).toEqual({ ok: true, received: sent });
});

test('a run without results tells its own outcome', async () => {
  const { reportResult, reportBallResult } = reports;
  await reportResult(...login(), { ...texts, tool_results: [] });
  await reportResult(...login(), 'e', true, 'o', 'x');
  await reportBallResult(...login(), texts);
  expect(cloud.received.map(({ body }) => body)).toEqual([{ ...texts, output: '', error: '' }, texts, texts]);
});

test('what is sent where', async () => {
  await reports.heartbeat(...login(), 'e');
  await reports.jobReport(...login(), { job_id: 'j', event: 'start' } as never);
  await reports.toolChat(...login(), 'ocr', '你好');
  await reports.sendHeartbeat(...login());
  await reports.sendOffline(...login());
  expect(cloud.received.map(({ path, body }) => [path, body])).toEqual([
    ['/api/desktop/execute-heartbeat', { execute_id: 'e' }],
    ['/api/desktop/job-report', { job_id: 'j', event: 'start' }],
    ['/api/desktop/tool-run', { tool: 'ocr', message: '你好', model: 'deepseek-v4-pro' }],
    ['/api/desktop/heartbeat', { device_id: 'desktop', device_name: '' }],
    ['/api/desktop/offline', ''],
  ]);
});

test('reports without an id are not sent', async () => {
  expect(await reports.heartbeat(...login(), '')).toBeUndefined();
  expect(await reports.heartbeatWithResponse(...login(), '')).toBeUndefined();
  expect(await reports.jobReport(...login(), {})).toBeUndefined();
  expect(cloud.received).toEqual([]);
});

test('the end of a job, and only it, is repeated until the service answers', async () => {
  vi.useFakeTimers();
  const fetched = vi.spyOn(globalThis, 'fetch');
  const offline = () => fetched.mockRejectedValueOnce(new Error('offline'));
  const report = (event: string) => reports.jobReport(...login(), { job_id: 'j', event });
  offline();
  expect(await report('output')).toBeUndefined();
  for (let tries = 0; tries < 20; tries++) offline();
  cloud.refusals.set('/api/desktop/job-report', 500);
  const ending = report('end');
  await vi.advanceTimersByTimeAsync(120_000);
  vi.useRealTimers();
  expect(await ending).toMatchObject({ status: 500 });
  expect(fetched).toHaveBeenCalledTimes(22);
  expect(cloud.received).toHaveLength(1);
  fetched.mockRestore();
});

test('an HTTP refusal reaches the page as the service put it', async () => {
  cloud.refusals.set('/api/desktop/execute-result', 500);
  expect(await reports.reportResult(...login(), 'e')).toEqual({ error: '状态 500' });
  const response = await reports.toolChat(cloud.url, 'unknown', 'ocr', '你好');
  expect(response).toMatchObject({ ok: false, status: 401 });
  expect(await response?.json()).toEqual({ error: '登录已失效' });
});

test('without a connection every report still answers', async () => {
  const failure = { error: expect.any(String) };
  expect(await reports.reportResult(...OFFLINE, 'e')).toEqual(failure);
  expect(await reports.fetchTools(...OFFLINE)).toEqual({ tools: [] });
  expect(await reports.toolChat(...OFFLINE, 'ocr', '')).toBeNull();
  expect(await reports.sendHeartbeat(...OFFLINE)).toEqual({ ok: false, ...failure });
  expect(await reports.heartbeatWithResponse(...OFFLINE, 'e')).toBeUndefined();
});
