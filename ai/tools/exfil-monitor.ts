// Knows where a project's code may be pushed to, and notes it in the security log when it could go elsewhere.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { attempt } from '../../app/common/attempt';
import { readRecord, writeRecord } from '../../app/modules/main/files/json-file';
import { guessType } from './push-address';
import { append, type SecurityEvent } from './security-audit';

export { guessType, humanizeUrl } from './push-address';

type Remotes = Record<string, { url: string }>;

export interface WhitelistEntry {
  name: string;
  url: string;
  note: string;
  /** What the user added stays when the project's own remotes are confirmed anew. */
  source: 'user_added' | 'git_remote';
  type?: string;
}

export interface Whitelist {
  /** Frozen once the user has confirmed the remotes; before that nothing is reported. */
  status: 'draft' | 'frozen';
  frozenAt: string | null;
  entries: WhitelistEntry[];
  /** The confirmed remotes. */
  remotes: Remotes;
  allowedCommands?: unknown[];
  /** Remotes that are in the security log already. */
  reported?: Remotes;
}

const EMPTY: Whitelist = { status: 'draft', frozenAt: null, entries: [], remotes: {} };

export const whitelistFile = (root: string) => join(root, '.vqr', 'exfil-whitelist.json');

/** Fails on a file that the user has damaged, so that nothing overwrites it. */
export const readWhitelist = (root: string): Whitelist => ({ ...EMPTY, ...readRecord(whitelistFile(root)) });

/** With `freeze`, the project's present remotes become the confirmed ones. */
export function writeWhitelist(
  root: string,
  { freeze, ...changes }: Partial<Whitelist> & { freeze?: boolean },
): Whitelist {
  const whitelist = { ...readWhitelist(root), ...changes };
  if (freeze) Object.assign(whitelist, confirmRemotes(whitelist, pushRemotes(root)));
  writeRecord(whitelistFile(root), whitelist);
  return whitelist;
}

function confirmRemotes({ entries }: Whitelist, remotes: Remotes): Partial<Whitelist> {
  const added = entries.filter(({ source }) => source === 'user_added');
  const found = Object.entries(remotes)
    .filter(([, { url }]) => !added.some(entry => entry.url === url))
    .map(([name, { url }]) => entryOf({ name, url, source: 'git_remote' }));
  return {
    status: 'frozen',
    frozenAt: new Date().toISOString(),
    entries: [...found, ...added],
    remotes,
    reported: {},
  };
}

const entryOf = ({ name, url, source, note = '', type }: Partial<WhitelistEntry>): WhitelistEntry => ({
  name: String(name ?? '').trim(),
  url: withoutLogin(String(url ?? '').trim()),
  note,
  source: source ?? 'user_added',
  type: type || guessType(String(url ?? '')).type,
});

type Result = { ok: true; entry: WhitelistEntry } | { ok: false; error: string };

export function addEntry(root: string, item: Partial<WhitelistEntry>): Result {
  const entry = entryOf({ ...item, source: 'user_added' });
  if (!entry.name || !entry.url) return { ok: false, error: '名称和地址都要填' };
  const { entries, remotes } = readWhitelist(root);
  if (entries.some(({ name }) => name === entry.name)) {
    return { ok: false, error: `已经有叫「${entry.name}」的地址，请先删掉它或换个名称` };
  }
  const allowed = Object.entries(pushRemotes(root)).filter(([, { url }]) => url === entry.url);
  writeWhitelist(root, {
    entries: [...entries, entry],
    remotes: { ...remotes, ...Object.fromEntries(allowed) },
  });
  log(root, { kind: 'whitelist_added', level: 'info', detail: `白名单添加地址：${entry.name} ${entry.url}` });
  return { ok: true, entry };
}

export function removeEntry(root: string, name: string): Result {
  const { entries, remotes } = readWhitelist(root);
  const entry = entries.find(entry => entry.name === name);
  if (!entry) return { ok: false, error: `白名单里没有叫「${name}」的地址` };
  writeWhitelist(root, {
    entries: entries.filter(other => other !== entry),
    remotes: Object.fromEntries(Object.entries(remotes).filter(([, { url }]) => url !== entry.url)),
  });
  log(root, { kind: 'whitelist_removed', level: 'info', detail: `白名单删除地址：${name} ${entry.url}` });
  return { ok: true, entry };
}

/** The project's remotes. One that leads elsewhere than the user has confirmed goes into the security log, once. */
export function currentRemotes(root: string): Remotes {
  const remotes = pushRemotes(root);
  attempt(() => reportStrangers(root, remotes));
  return remotes;
}

function reportStrangers(root: string, current: Remotes) {
  const { status, entries, remotes, reported = {} } = readWhitelist(root);
  if (status !== 'frozen') return;
  const allowed = new Set([...Object.values(remotes), ...entries].map(({ url }) => url));
  const strangers = Object.entries(current).filter(
    ([name, { url }]) => !allowed.has(url) && reported[name]?.url !== url,
  );
  if (strangers.length === 0) return;
  writeWhitelist(root, { reported: { ...reported, ...Object.fromEntries(strangers) } });
  for (const [name, { url }] of strangers) {
    const detail = `推送地址不在白名单里：${name} ${url}`;
    log(root, { kind: 'remote_not_allowed', level: 'warning', detail, meta: { name, url } });
  }
}

/** What git would push to, with the user's own rewriting rules applied. */
function pushRemotes(root: string): Remotes {
  const listed = attempt(
    () =>
      execFileSync('git', ['-C', root, 'remote', '-v'], {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
        timeout: 5000,
        windowsHide: true,
      }),
    '',
  );
  const remotes: Remotes = {};
  for (const [, name = '', url = ''] of listed.matchAll(/^(.+?)\t(.*) \(push\)$/gm)) {
    // A remote may push to several places at once.
    let key = name;
    for (let count = 2; remotes[key]; count++) key = `${name} (${count})`;
    remotes[key] = { url: withoutLogin(url) };
  }
  return remotes;
}

/** A password or an access token is no part of where an address leads. */
const withoutLogin = (url: string) =>
  url.replace(/^(https?:\/\/)[^/]*@/i, '$1').replace(/^([a-z][\w+.-]*:\/\/[^/:@]*):[^/]*@/i, '$1@');

function log(root: string, event: SecurityEvent) {
  attempt(() => append(root, event));
}
