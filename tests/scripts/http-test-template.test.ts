import { cpSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { runChild } from '../../app/modules/main/processes/run-child';

const SCRIPT = 'app/skills/programming/safe-terminal-executor/scripts/http-test-template.cjs';

/** Answers with the status that the path names and tells what came; `/hang` and `/stall` never end. */
const server = createServer(async (request, response) => {
  if (request.url === '/hang') return;
  if (request.url === '/stall') return void response.write('half');
  let body = '';
  for await (const piece of request) body += piece;
  const status = Number(request.url?.slice(1)) || 200;
  response.writeHead(status).end(`${request.method} ${request.headers['content-length']} ${body}`);
});
let port: number;
beforeAll(async () => {
  await new Promise<void>(resolve => server.listen(0, 'localhost', resolve));
  ({ port } = server.address() as AddressInfo);
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

const run = async (args: string[], env: NodeJS.ProcessEnv = {}, script = SCRIPT) => {
  const settings = { ...process.env, TEST_HOST: '', TEST_PORT: String(port), ...env };
  const { code, stdout, stderr } = await runChild(process.execPath, [script, ...args], { env: settings });
  return { code, out: stdout.trim().split('\n').slice(1), err: stderr.trim() };
};

it.each([
  [[], {}, { code: 0, out: ['[2/2] OK HTTP 200: GET undefined'], err: '' }],
  [['get', '/302'], {}, { code: 0, out: ['[2/2] OK HTTP 302: GET undefined'], err: '' }],
  [['', '/404'], {}, { code: 1, out: ['[2/2] WARN HTTP 404: GET undefined'], err: '' }],
  [
    ['post', '/', '{ "名": 1 }'],
    {},
    { code: 0, out: ['[2/3] Body: {"名":1}', '[3/3] OK HTTP 200: POST 9 {"名":1}'], err: '' },
  ],
  [['post', '/', '{'], {}, { code: 1, err: expect.stringMatching(/^FAIL: JSON 格式错误: /) }],
  [['get', '/中文'], {}, { code: 1, err: expect.stringMatching(/^FAIL: Request path/) }],
  [[], { TEST_PORT: '1' }, { code: 1, err: expect.stringMatching(/^FAIL: .*ECONNREFUSED/) }],
  [['get', '/hang'], { TEST_TIMEOUT: '250' }, { code: 1, err: 'FAIL: 请求超时（>0.25秒未响应）' }],
  [['get', '/stall'], { TEST_TIMEOUT: '250' }, { code: 1, err: 'FAIL: 请求超时（>0.25秒未响应）' }],
])('tells how a request went: %j %j', async (args, env, expected) => {
  expect(await run(args, env)).toMatchObject(expected);
});

it("reads the project's settings, and the environment first", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'skill-'));
  const script = join(folder, 'a/b/scripts/test.cjs');
  mkdirSync(join(script, '..'), { recursive: true });
  cpSync(SCRIPT, script);
  writeFileSync(
    join(folder, 'pipeline.json'),
    JSON.stringify({ project: { host: 'localhost', port: `${port}` } }),
  );
  expect(await run([], { TEST_PORT: '' }, script)).toMatchObject({ code: 0 });
  expect(await run([], { TEST_PORT: '1' }, script)).toMatchObject({ code: 1 });
});
