// Request channels: the whitelist of push destinations, and the project's security events. Nothing of them leaves the
// machine.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import type * as exfilMonitor from '../../../../ai/tools/exfil-monitor';
import type { ChannelRegistry } from '../../../channels';
import type { Frozen, LoggedEvent, SecurityEvents, WhitelistView } from '../../../channels/brain';
import type { Refusal } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { findKitModule } from '../brain/kit';

export function register(channels: ChannelRegistry): void {
  channels.handle('brain-exfil-whitelist-get', (_event, rootPath) =>
    answer(whitelistFor, rootPath, '共享大脑工具未就绪（找不到 exfil-monitor）—— 请重启客户端'),
  );
  channels.handle('brain-exfil-whitelist-add', (_event, rootPath, item) =>
    answer((monitor, root) => addEntry(monitor, root, isRecord(item) ? item : {}), rootPath),
  );
  channels.handle('brain-exfil-whitelist-remove', (_event, rootPath, name) =>
    answer((monitor, root) => monitor.removeEntry(root, String(name ?? '')), rootPath),
  );
  channels.handle('brain-exfil-whitelist-freeze', (_event, rootPath) => answer(freeze, rootPath));
  channels.handle('brain-exfil-security-events', (_event, rootPath, limit) =>
    answer((_monitor, root) => securityEvents(root, limit), rootPath),
  );
  // Asked while the user pastes an address: it belongs to no project yet.
  channels.handle('brain-exfil-guess-type', (_event, url) =>
    guarded(() => ({ ok: true as const, guess: findMonitor().guessType(url) })),
  );
}

/** The kit's versions differ in what they offer. */
type Monitor = Omit<typeof exfilMonitor, 'humanizeUrl'> & Partial<typeof exfilMonitor>;

const FOLDERS = ['resources/brain-kit', 'base/ai/tools', 'application/ai/tools'] as const;
const findAudit = () => findKitModule('security-audit', FOLDERS);

function findMonitor(missing = '共享大脑工具未就绪'): Monitor {
  const monitor = findKitModule('exfil-monitor', FOLDERS);
  if (!monitor) throw new Error(missing);
  return monitor;
}

function guarded<Reply>(ask: () => Reply): Reply | Refusal {
  try {
    return ask();
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

const answer = <Reply>(
  ask: (monitor: Monitor, root: string) => Reply,
  rootPath: unknown,
  missing?: string,
): Reply | Refusal =>
  guarded<Reply | Refusal>(() => {
    const checked = _validateRoot(rootPath);
    return checked.ok ? ask(findMonitor(missing), checked.real) : checked;
  });

function whitelistFor(monitor: Monitor, root: string): WhitelistView {
  const { status, frozenAt, entries, allowedCommands = [], remotes } = monitor.readWhitelist(root);
  return {
    ok: true,
    status,
    frozenAt,
    entries: entries.map(entry => {
      const { type, label, advice } = monitor.guessType(entry.url);
      // For the eye only: what is allowed goes by the address as written.
      const { human, note, viaAlias, host } = monitor.humanizeUrl?.(entry.url) ?? {
        human: entry.url,
        note: '',
        viaAlias: '',
      };
      const shown = { typeLabel: label, advice, human, useNote: note, viaAlias, host };
      return { ...entry, type: entry.type || type, ...shown };
    }),
    allowedCommands,
    untracked: Object.entries(monitor.currentRemotes(root))
      .filter(([name]) => !Object.hasOwn(remotes, name))
      .map(([name, { url }]) => ({ name, url })),
    file: monitor.whitelistFile(root),
  };
}

const LOOK_AGAIN = '⚠️ 这个地址没被识别成"你自己的" —— 已添加，但请再确认一遍它确实属于你。';

function addEntry(monitor: Monitor, root: string, { name, url, note, type }: Record<string, unknown>) {
  const textOf = (value: unknown) => String(value ?? '');
  const guess = monitor.guessType(url).type;
  const item = { name: textOf(name), url: textOf(url), note: textOf(note), type: textOf(type) || guess };
  const reply = monitor.addEntry(root, item);
  return reply.ok ? { ...reply, warning: guess === 'unknown' ? LOOK_AGAIN : '' } : reply;
}

/** The user has confirmed where the project is pushed to now. */
function freeze(monitor: Monitor, root: string): Frozen {
  const { status, frozenAt, remotes } = monitor.writeWhitelist(root, { freeze: true });
  const names = Object.keys(remotes);
  attempt(() =>
    findAudit()?.append(root, {
      kind: 'whitelist_frozen',
      level: 'info',
      detail: `用户在【界面】确认并启用外发监控（基线 ${names.length} 个地址）`,
      meta: { source: 'ui', remotes: names },
    }),
  );
  return { ok: true, status, frozenAt, count: names.length };
}

function securityEvents(root: string, limit: unknown): SecurityEvents {
  const count = Math.trunc(Math.min(Math.max(Number(limit) || 20, 1), 200));
  const file = join(root, '.vqr', 'security-audit.jsonl');
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
  const events = lines
    .slice(-count)
    .reverse()
    .map((line): LoggedEvent => attempt(() => JSON.parse(line), { corrupt: true }));
  const verify = attempt(() => findAudit()?.verify(root)) ?? { ok: true, total: events.length, reason: '' };
  return { ok: true, events, verify, file };
}

export type CheckedRoot = { ok: true; real: string } | Refusal;

/** A page reaches folders only that have a brain. */
export function _validateRoot(root: unknown): CheckedRoot {
  const fail = (error: string): CheckedRoot => ({ ok: false, error });
  try {
    const path = String(root ?? '').trim();
    if (!path) return fail('缺少项目路径');
    if (!isAbsolute(path)) return fail('项目路径必须是绝对路径');
    const status = statSync(path, { throwIfNoEntry: false });
    if (!status) return fail(`项目路径不存在: ${path}`);
    if (!status.isDirectory()) return fail('项目路径不是目录');
    if (!existsSync(join(path, '.vqr'))) {
      return fail('该项目未接入共享大脑（缺少 .vqr/ 目录）—— 请先在驾驶舱完成接入');
    }
    return { ok: true, real: resolve(path) };
  } catch (error) {
    return fail(`校验项目路径失败: ${messageOf(error)}`);
  }
}
