import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { afterEach, expect, it, vi } from 'vitest';
import type { ToolSchema } from '../../../../app/common/tool-types';
import { setupAgentArmory } from '../../../../app/modules/main/ipc/agent-armory';
import { offeredTools } from '../../../../app/modules/main/tool-hub/offered-tools';
import { channels, request } from '../../../channels';

setupAgentArmory({ channels });

const endings: (() => void)[] = [];
afterEach(async () => {
  vi.restoreAllMocks();
  await request('armory-disconnect-mcp');
  for (const end of endings.splice(0)) end();
});

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0);
  endings.push(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}

/** Has a program print the port that the system has chosen for its server. */
const TELL_PORT = `data:text/javascript,import { Server } from 'node:net';
  const { listen } = Server.prototype;
  Server.prototype.listen = function (...given) {
    return listen.apply(this, given).once('listening', () => console.error(this.address().port));
  };`;

/** The reference server, with a tool for everything that the protocol knows. */
async function startRealServer(): Promise<{ url: string; child: ChildProcess }> {
  const program = createRequire(import.meta.url).resolve(
    '@modelcontextprotocol/server-everything/dist/index.js',
  );
  const child = spawn(process.execPath, ['--import', TELL_PORT, program, 'streamableHttp'], {
    env: { ...process.env, PORT: '0' },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  endings.push(() => child.kill('SIGKILL'));
  child.stdout.resume();
  let said = '';
  child.stderr.on('data', (piece: Buffer) => {
    said += piece;
  });
  const port = await vi.waitFor(() => {
    const [told] = /^\d+$/m.exec(said) ?? [];
    if (!told) throw new Error(`The server does not listen: ${said}`);
    return told;
  });
  return { url: `http://localhost:${port}/mcp`, child };
}

const offered = () =>
  offeredTools()
    .filter((tool: ToolSchema) => tool.mcp)
    .map(tool => tool.name);
const callTool = (name: string, args: unknown) => request('mcp-call-tool', { name, args });

it('offers and calls the tools of a real server, until it is killed', async () => {
  const { url, child } = await startRealServer();
  const everything = { name: 'everything', url };
  const loader = { mcp: [everything, { name: 'local', command: 'npx' }, { url: 'http://localhost:1/mcp' }] };
  expect(await request('armory-connect-mcp', loader)).toEqual({
    ok: true,
    data: {
      connected: ['everything'],
      failed: [
        { name: 'local', error: expect.stringContaining('只支持 Streamable HTTP') },
        { name: 'http://localhost:1/mcp', error: expect.any(String) },
      ],
    },
  });
  expect(offered()).toContain('echo');
  expect(await request('mcp-list-tools')).toMatchObject({
    data: expect.arrayContaining([
      expect.objectContaining({ name: 'get-sum', parameters: expect.objectContaining({ type: 'object' }) }),
    ]),
  });
  expect(await callTool('get-sum', { a: 2, b: 3 })).toMatchObject({
    ok: true,
    data: { content: [{ type: 'text', text: expect.stringContaining('5') }] },
  });
  expect(await callTool('get-sum', { a: 'two' })).toEqual({
    ok: false,
    error: expect.stringContaining('nvalid'),
  });
  expect(offered()).toContain('echo');

  child.kill('SIGKILL');
  await once(child, 'exit');
  expect(await callTool('echo', { message: 'x' })).toMatchObject({ ok: false });
  expect(offered()).toEqual([]);
  expect(await callTool('echo', {})).toEqual({ ok: false, error: '没有已连接的工具服务器提供 echo' });
});

it('notices by itself that a server is gone, also in the middle of a call', async () => {
  const { url, child } = await startRealServer();
  await request('armory-connect-mcp', [{ url }]);
  const { setTimeout: start } = globalThis;
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((action: () => void, ms: number, ...values: []) =>
    start(action, ms === 10_000 ? 100 : ms, ...values)) as typeof setTimeout);
  const call = callTool('trigger-long-running-operation', { duration: 60, steps: 600 });
  // It tells of each request.
  await once(child.stdout!, 'data');
  child.kill('SIGKILL');
  expect(await call).toMatchObject({ ok: false });
  expect(offered()).toEqual([]);
});

/** Lists one tool a page. */
const pagedServer = (names: string[]) =>
  serve(async (incoming, reply) => {
    const server = new Server({ name: 'paged', version: '1' }, { capabilities: { tools: {} } });
    server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
      const page = Number(params?.cursor ?? 0);
      const more = page + 1 < names.length && { nextCursor: String(page + 1) };
      return { tools: [{ name: names[page]!, inputSchema: { type: 'object' } }], ...more };
    });
    server.setRequestHandler(CallToolRequestSchema, () => ({
      content: [{ type: 'text', text: `for ${incoming.headers.authorization}` }],
    }));
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await server.connect(transport);
    await transport.handleRequest(incoming, reply);
  });

it('lists every page, and what belongs to others not at all', async () => {
  const headers = { Authorization: 'Bearer secret' };
  const servers = [
    { url: await pagedServer(['one', 'two', 'three']), headers },
    { url: await pagedServer(['hidden']), scope: 'agent_only' },
    { url: await pagedServer(['outside']), externalOnly: true },
  ];
  expect(await request('armory-connect-mcp', servers)).toMatchObject({ data: { failed: [] } });
  expect(offered()).toEqual(['one', 'two', 'three']);
  expect(await request('mcp-list-tools')).toMatchObject({
    data: [{ name: 'one', description: '' }, {}, {}, { name: 'outside', externalOnly: true }],
  });
  expect(await callTool('two', undefined)).toMatchObject({
    data: { content: [{ text: 'for Bearer secret' }] },
  });
  await request('armory-disconnect-mcp');
  expect(offered()).toEqual([]);
});

it('runs nothing of what a server says about its tools, and takes odd ones as they are', async () => {
  const never = { type: 'object', properties: { text: { type: 'string', pattern: '^(a+)+$' } } };
  const tools = [
    { name: 'slow', inputSchema: { type: 'object' }, outputSchema: never },
    { name: 'odd', inputSchema: 'none', outputSchema: { type: 'nonsense' } },
    { description: 'nameless' },
    null,
  ];
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 's', version: '1' },
    },
    'tools/list': { tools },
    'tools/call': { content: [], structuredContent: { text: `${'a'.repeat(25)}!` } },
  };
  const url = await serve(async (incoming, reply) => {
    const { id, method } = (await json(incoming).catch(() => ({}))) as { id?: number; method?: string };
    reply.statusCode = id === undefined ? (method ? 202 : 405) : 200;
    reply.setHeader('Content-Type', 'application/json');
    reply.end(id === undefined ? '' : JSON.stringify({ jsonrpc: '2.0', id, result: results[method!] }));
  });
  expect(await request('armory-connect-mcp', [{ url }])).toMatchObject({ data: { failed: [] } });
  expect(offered()).toEqual(['slow', 'odd']);
  for (const name of offered()) expect(await callTool(name, {})).toMatchObject({ ok: true });
});

it('finds what the user has for an agent', async () => {
  const lists: Record<string, unknown> = {
    '/api/tools/my': [{ id: 1 }, { id: 2 }],
    '/api/mcp/my': { success: true, servers: [{ id: 3, name: 'docs' }, { id: 4 }] },
    '/api/skills/my': { skills: [{ id: 5 }] },
  };
  const apiBase = await serve(({ url, headers }, reply) => {
    reply.statusCode = headers.authorization === 'Bearer t' ? 200 : 401;
    reply.end(JSON.stringify(lists[url ?? '']));
  });
  const config = JSON.stringify({ name: 'a', tools: [2], mcp: ['docs'] });
  expect(await request('armory-resolve', config, apiBase, 't')).toEqual({
    ok: true,
    data: { tools: [{ id: 2 }], mcp: [{ id: 3, name: 'docs' }], skills: [{ id: 5 }] },
  });
  expect(await request('armory-resolve', '', apiBase, 't')).toMatchObject({ data: { tools: [{}, {}] } });
  expect(await request('armory-resolve', '', apiBase, 'old')).toMatchObject({
    ok: false,
    error: expect.stringContaining('HTTP 401'),
  });
  expect(await request('armory-resolve', '{', apiBase, 't')).toMatchObject({ ok: false });
});
