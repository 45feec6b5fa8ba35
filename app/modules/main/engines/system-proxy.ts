// The proxy through which the machine reaches the internet.
import type { Agent } from 'node:http';
import { session } from 'electron';
import { OLLAMA_SITE } from '../../../settings';

const VARIABLES = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy'];

/** "PROXY host:port" and "SOCKS5 host:port", as Chromium answers; of a list, the first is tried first. */
const ANSWER = /^(PROXY|SOCKS5?) ([^\s;]+)/;

/** What the user has set for programs goes before what the system uses for this address. */
export async function getSystemProxyUrl(forUrl?: string): Promise<string | undefined> {
  const set = VARIABLES.map(name => process.env[name]).find(Boolean);
  if (set) return set;
  try {
    const address = forUrl && /^https?:\/\//i.test(forUrl) ? forUrl : OLLAMA_SITE;
    const [, kind, host] = ANSWER.exec(await session.defaultSession.resolveProxy(address)) ?? [];
    return host && `${kind === 'PROXY' ? 'http' : 'socks5'}://${host}`;
  } catch {
    return undefined;
  }
}

/** The packages are loaded by the few downloads that need them. */
export async function proxyAgent(proxyUrl: string): Promise<Agent> {
  const address = proxyUrl.includes('://') ? proxyUrl : `http://${proxyUrl}`;
  if (/^socks/i.test(address)) return new (await import('socks-proxy-agent')).SocksProxyAgent(address);
  return new (await import('https-proxy-agent')).HttpsProxyAgent(address);
}
