// Asks the cloud service for the rules that all users share.
import { messageOf } from '../../app/common/error-text';
import { CLOUD_RULES_URL } from '../../app/settings';

/**
 * Module state, shared by all callers: the login applies to every later request until it is
 * replaced.
 */
let token = '';
let lastError: string | null = null;

/** Kept in memory only. */
export function setToken(login: string) {
  token = login;
}

export const status = () => ({
  hasToken: token !== '',
  configured: CLOUD_RULES_URL !== '',
  base: CLOUD_RULES_URL || null,
  lastError,
});

export interface Fetched {
  ok: boolean;
  version?: string;
  text?: string;
}

export async function fetch(name: string, { timeoutMs = 6000 } = {}): Promise<Fetched> {
  // Cleared at the start, so `status` speaks of the latest request and not of an earlier failure.
  lastError = null;
  try {
    if (!CLOUD_RULES_URL) throw new Error('没有设置云端规则的地址');
    // `globalThis` is needed: inside this module the bare name means this very function, which
    // would call itself.
    const reply = await globalThis.fetch(`${CLOUD_RULES_URL}/${name}`, {
      headers: token ? { Authorization: `Bearer ${token}` } : {},
      signal: AbortSignal.timeout(timeoutMs),
    });
    // An HTTP error status doesn't reject by itself, so it is thrown to reach `lastError`.
    if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
    const { version, text } = (await reply.json()) as Omit<Fetched, 'ok'>;
    return { ok: true, version, text };
  } catch (error) {
    lastError = messageOf(error);
    return { ok: false };
  }
}
