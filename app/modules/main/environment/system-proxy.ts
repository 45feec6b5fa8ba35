// The proxy through which the machine reaches the internet.
import type { Agent } from 'node:http';
import { session } from 'electron';
import { attempt } from '../../../common/attempt';
import { OLLAMA_SITE } from '../../../settings';
import { runChild } from '../processes/run-child';

const VARIABLES = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy'];

/** What the user has set for programs. */
export const setProxy = () => VARIABLES.map(name => process.env[name]).find(Boolean);

/** The name and password for a proxy that asks for them: only its own, where they stand in the address that is set. */
export function loginFor(host: string, port: number): { name: string; password: string } | undefined {
  return attempt(() => {
    const set = setProxy() ?? '';
    const url = new URL(set.includes('://') ? set : `http://${set}`);
    const ownPort = Number(url.port) || (url.protocol === 'https:' ? 443 : 80);
    if (!url.username || url.hostname !== host || ownPort !== port) return undefined;
    return { name: decodeURIComponent(url.username), password: decodeURIComponent(url.password) };
  });
}

/** "PROXY host:port" and "SOCKS5 host:port", as Chromium answers; of a list, the first is tried first. */
const ANSWER = /^(PROXY|SOCKS5?) ([^\s;]+)/;

/** What the user has set for programs goes before what the system uses for this address. */
export async function getSystemProxyUrl(forUrl?: string): Promise<string | undefined> {
  const set = setProxy();
  if (set) return set;
  try {
    const address = forUrl && /^https?:\/\//i.test(forUrl) ? forUrl : OLLAMA_SITE;
    const [, kind, host] = ANSWER.exec(await session.defaultSession.resolveProxy(address)) ?? [];
    return host && `${kind === 'PROXY' ? 'http' : 'socks5'}://${host}`;
  } catch {
    return undefined;
  }
}

/** For programs that ask the system for no proxy themselves. */
export async function proxiedEnvironment(forUrl: string, env = process.env): Promise<NodeJS.ProcessEnv> {
  const proxy = await getSystemProxyUrl(forUrl);
  return proxy ? { ...env, HTTPS_PROXY: proxy, HTTP_PROXY: proxy } : env;
}

const REGISTRY_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
const REGISTRY_MS = 3000;

/** The one that Windows keeps for the user, read without Chromium. */
export async function registeredProxy(): Promise<string | undefined> {
  const ask = async (value: string) =>
    (await runChild('reg', ['query', REGISTRY_KEY, '/v', value], { timeoutMs: REGISTRY_MS })).stdout;
  if (!(await ask('ProxyEnable')).includes('0x1')) return undefined;
  const server = /REG_SZ\s+(.*)/.exec(await ask('ProxyServer'))?.[1]?.trim();
  return server && addressIn(server);
}

/** "here:1", "http://here:1", or one for each protocol: "http=here:1;https=there:2;socks=other:3". */
function addressIn(server: string): string {
  const [, kind, address = server] = /\b(https?|socks)=([^;]+)/.exec(server) ?? [];
  return address.includes('://') ? address : `${kind === 'socks' ? 'socks5' : 'http'}://${address}`;
}

/** As it may be shown and logged: without the user's name and password. */
export const withoutLogin = (proxyUrl: string) => proxyUrl.replace(/^(.*?:\/\/)?.*@/, '$1');

/** The packages are loaded by the few downloads that need them. */
export async function proxyAgent(proxyUrl: string): Promise<Agent> {
  const address = proxyUrl.includes('://') ? proxyUrl : `http://${proxyUrl}`;
  if (/^socks/i.test(address)) return new (await import('socks-proxy-agent')).SocksProxyAgent(address);
  return new (await import('https-proxy-agent')).HttpsProxyAgent(address);
}
