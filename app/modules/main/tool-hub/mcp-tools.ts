// What cloud agents bring along: their tool servers and the tools that these offer.
import type { CompatibilityCallToolResult } from '@modelcontextprotocol/sdk/types.js';
import type { ConnectReply, McpTool } from '../../../channels/agents';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { sleep } from '../../../common/sleep';
import { takeTurn } from '../../../common/take-turn';
import type { ServerConnection } from './mcp-client';

/** What the page tells of a server. */
type Server = Record<string, unknown>;

/** By address. */
const connected = new Map<string, { server: Server; connection: ServerConnection }>();

/** After a break the client tries to get its connection back. */
const RECOVERY_MS = 10_000;

/** The tools of all connected servers but those that only want to be connected. */
export const getMcpTools = (): McpTool[] =>
  [...connected.values()]
    .filter(({ server }) => server['scope'] !== 'agent_only')
    .flatMap(({ server, connection }) =>
      connection.tools.map(({ name, description, inputSchema }) => ({
        name,
        description: typeof description === 'string' ? description : '',
        parameters: isRecord(inputSchema) ? inputSchema : { type: 'object', properties: {} },
        ...(server['externalOnly'] === true && { externalOnly: true }),
      })),
    );

/**
 * Takes a list of servers, or the record in which an agent's servers came. One that fails costs no other. One that is
 * connected already is connected anew: the user's login there may have changed.
 */
export const connectServers = (loader: unknown): Promise<ConnectReply> =>
  takeTurn('mcp', async () => {
    const servers = isRecord(loader) ? loader['mcp'] : loader;
    if (!Array.isArray(servers)) throw new Error('缺少工具服务器列表');
    const given = servers.filter(isRecord);
    const results = await Promise.allSettled(given.map(connect));
    const reply: ConnectReply = { connected: [], failed: [] };
    // In the order given: of two tools with one name, the first is called.
    for (const [position, result] of results.entries()) {
      const server = given[position]!;
      const name = String(server['name'] || server['url'] || '未命名');
      if (result.status === 'fulfilled') {
        const url = String(server['url']);
        await disconnect(url);
        connected.set(url, { server, connection: result.value });
        reply.connected.push(name);
      } else reply.failed.push({ name, error: messageOf(result.reason) });
    }
    return reply;
  });

export const disconnectServers = () =>
  takeTurn('mcp', async () => {
    await Promise.all([...connected.keys()].map(disconnect));
  });

export async function callTool(name: string, args: unknown): Promise<CompatibilityCallToolResult> {
  const found = [...connected].find(([, { connection }]) =>
    connection.tools.some(tool => tool.name === name),
  );
  if (!found) throw new Error(`没有已连接的工具服务器提供 ${name}`);
  const [url, { connection }] = found;
  try {
    return await connection.call(name, args);
  } catch (error) {
    await dropIfGone(url, connection);
    throw error;
  }
}

async function connect({ url, headers }: Server): Promise<ServerConnection> {
  if (typeof url !== 'string' || !/^https?:/i.test(url)) {
    throw new Error('只支持 Streamable HTTP 服务器，需要以 http:// 或 https:// 开头的 url');
  }
  // Few agents bring a server along, and the client takes long to load.
  const { openServer } = await import('./mcp-client.js');
  let isWaiting = false;
  const connection = await openServer(new URL(url), headers, async () => {
    if (isWaiting) return;
    isWaiting = true;
    await sleep(RECOVERY_MS);
    await dropIfGone(url, connection);
    isWaiting = false;
  });
  return connection;
}

async function dropIfGone(url: string, connection: ServerConnection): Promise<void> {
  const isCurrent = () => connected.get(url)?.connection === connection;
  if (isCurrent() && !(await connection.isThere()) && isCurrent()) await disconnect(url);
}

async function disconnect(url: string): Promise<void> {
  const { connection } = connected.get(url) ?? {};
  connected.delete(url);
  await connection?.close();
}
