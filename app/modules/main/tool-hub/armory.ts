// What the user has in the cloud for an agent: its tools, tool servers and skills.
import { net } from 'electron';
import type { Armory } from '../../../channels/agents';
import { isRecord } from '../../../common/is-record';

const KINDS = ['tools', 'mcp', 'skills'] as const;
const LIMIT_MS = 15_000;

/** An agent that names what it uses gets only that, by id or name; of what it doesn't speak of it gets all. */
export async function resolveArmory(agentConfig: unknown, apiBase: unknown, token: unknown): Promise<Armory> {
  const config = typeof agentConfig === 'string' && agentConfig ? JSON.parse(agentConfig) : agentConfig;
  const resolved = KINDS.map(async kind => {
    const items = await listMine(new URL(`/api/${kind}/my`, String(apiBase)), String(token ?? ''));
    const wanted = isRecord(config) ? config[kind] : undefined;
    if (!Array.isArray(wanted)) return [kind, items];
    return [
      kind,
      items.filter(item => isRecord(item) && [item['id'], item['name']].some(it => wanted.includes(it))),
    ];
  });
  return Object.fromEntries(await Promise.all(resolved));
}

/** The service sends a list, or a record with one. */
async function listMine(address: URL, token: string): Promise<unknown[]> {
  const reply = await net.fetch(address.href, {
    headers: { Authorization: `Bearer ${token}` },
    signal: AbortSignal.timeout(LIMIT_MS),
  });
  if (!reply.ok) throw new Error(`${address.pathname} 返回 HTTP ${reply.status}`);
  const body: unknown = await reply.json();
  const list = isRecord(body) ? Object.values(body).find(Array.isArray) : body;
  if (!Array.isArray(list)) throw new Error(`${address.pathname} 没有返回列表`);
  return list;
}
