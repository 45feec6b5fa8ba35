// Speaks with one tool server, over Streamable HTTP.
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import {
  type CompatibilityCallToolResult,
  ErrorCode,
  ResultSchema,
  ToolListChangedNotificationSchema,
} from '@modelcontextprotocol/sdk/types.js';
import { isRecord } from '../../../common/is-record';
import { sleep } from '../../../common/sleep';
import { description } from '../../../program';

/** Against servers whose list never ends. */
const MAX_PAGES = 100;

/** A tool may work for as long as it likes while it tells how far it is. */
const CALL_SILENCE_MS = 600_000;
const PING_MS = 5000;
const GOODBYE_MS = 2000;

/** As the server tells it: only the name is sure. */
export type ServerTool = Record<string, unknown> & { name: string };

export interface ServerConnection {
  /** As the server has them now. */
  tools: ServerTool[];
  /** Fails with the tool's own text when it is the tool that failed. */
  call(name: string, args: unknown): Promise<CompatibilityCallToolResult>;
  isThere(): Promise<boolean>;
  close(): Promise<void>;
}

/** The client never says that a server is gone, only that there was some trouble. */
export async function openServer(
  url: URL,
  headers: unknown,
  onTrouble: () => void,
): Promise<ServerConnection> {
  const client = new Client({ name: description.name, version: description.version });
  const transport = new StreamableHTTPClientTransport(url, {
    requestInit: isRecord(headers) ? { headers: headers as Record<string, string> } : {},
  });
  const connection: ServerConnection = {
    tools: [],
    call: (name, args) => call(client, name, args),
    isThere: () =>
      client.ping({ timeout: PING_MS }).then(
        () => true,
        error => error.code === ErrorCode.MethodNotFound,
      ),
    async close() {
      await Promise.race([transport.terminateSession().catch(() => {}), sleep(GOODBYE_MS)]);
      await client.close();
    },
  };
  const learnTools = async () => {
    connection.tools = await listTools(client);
  };
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => learnTools().catch(onTrouble));
  try {
    await client.connect(transport);
    await learnTools();
  } catch (error) {
    await connection.close();
    throw error;
  }
  client.onerror = onTrouble;
  return connection;
}

// The client has a method of its own for each of these two requests. They run what the server says about its answers,
// which may hold a pattern that never ends, and one odd tool costs all others.

async function listTools(client: Client): Promise<ServerTool[]> {
  const found: ServerTool[] = [];
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES; page++) {
    const { tools, nextCursor } = await client.request(
      { method: 'tools/list', params: { cursor } },
      ResultSchema,
    );
    if (Array.isArray(tools)) found.push(...tools.filter(isTool));
    cursor = nextCursor;
    if (!cursor) break;
  }
  return found;
}

const isTool = (tool: unknown): tool is ServerTool => isRecord(tool) && typeof tool['name'] === 'string';

async function call(client: Client, name: string, args: unknown): Promise<CompatibilityCallToolResult> {
  const params = { name, arguments: isRecord(args) ? args : {} };
  const result = await client.request({ method: 'tools/call', params }, ResultSchema, {
    timeout: CALL_SILENCE_MS,
    resetTimeoutOnProgress: true,
    // Who doesn't listen to progress is told of none.
    onprogress: () => {},
  });
  if (!result['isError']) return result as CompatibilityCallToolResult;
  const parts = Array.isArray(result['content']) ? result['content'] : [];
  throw new Error(parts.flatMap(part => part?.text ?? []).join('\n') || '工具执行失败');
}
