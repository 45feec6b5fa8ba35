// Turns tables of members into the object that a page sees: most of them pass a call on to one channel.
import type { ChannelClient, OneWayChannels, PushChannels, RequestChannels, SyncChannels } from '../channels';

type Signature = (...args: never[]) => unknown;

/**
 * How the page's arguments travel: that many of them unchanged, or as a function packs them. What a page passes is
 * unchecked; what the function makes of it must fit the channel.
 */
type Packing<F extends Signature> =
  Required<Parameters<F>>['length'] | ((...fromPage: never[]) => Parameters<F>);

type Args<F extends Signature> = Parameters<F> extends [] ? { args?: undefined } : { args: Packing<F> };

type Request = {
  [C in keyof RequestChannels]: { request: C } & Args<RequestChannels[C]>;
}[keyof RequestChannels];
type OneWay = { [C in keyof OneWayChannels]: { oneWay: C } & Args<OneWayChannels[C]> }[keyof OneWayChannels];
type Sync = { sync: keyof SyncChannels };
type Subscription = { subscribe: keyof PushChannels };
/** Constants, and members that do more than relay. */
type Own = { value: unknown } | { make: (ipc: ChannelClient) => unknown };

type Relay = Request | OneWay | Sync | Subscription;
export type MemberTable = Record<string, Relay | Own>;

type PageArgs<F extends Signature, M> = M extends { args: Signature } ? unknown[] : Parameters<F>;

/** What a page can call of a table. */
export type Members<Table extends MemberTable> = {
  readonly [Name in keyof Table]: Table[Name] extends { request: infer C extends keyof RequestChannels }
    ? (...args: PageArgs<RequestChannels[C], Table[Name]>) => Promise<Awaited<ReturnType<RequestChannels[C]>>>
    : Table[Name] extends { oneWay: infer C extends keyof OneWayChannels }
      ? (...args: PageArgs<OneWayChannels[C], Table[Name]>) => void
      : Table[Name] extends { sync: infer C extends keyof SyncChannels }
        ? () => ReturnType<SyncChannels[C]>
        : Table[Name] extends { subscribe: infer C extends keyof PushChannels }
          ? (callback: PushChannels[C]) => () => void
          : Table[Name] extends { value: infer V } | { make: (ipc: ChannelClient) => infer V }
            ? V
            : never;
};

/** For packing functions: an empty value of any kind, 0 included, gives way to the default. */
export const orDefault = <T>(fromPage: unknown, fallback: T) => (fromPage || fallback) as T;

/** For what must never disturb the page: its own callbacks, and messages that expect no answer. */
export function quietly(action: () => unknown): void {
  try {
    action();
  } catch {}
}

/** Calls back with each message of a channel; answers the function that ends this very subscription. */
export function subscribe<C extends keyof PushChannels>(
  ipc: ChannelClient,
  channel: C,
  callback: (...args: Parameters<PushChannels[C]>) => unknown,
): () => void {
  const listener = (_event: unknown, ...args: Parameters<PushChannels[C]>) =>
    quietly(() => callback(...args));
  ipc.on(channel, listener);
  return () => quietly(() => ipc.removeListener(channel, listener));
}

/** The channel client without its signatures: the compiler has checked the tables against them. */
interface UncheckedClient {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
}

function pack(args: number | ((...fromPage: never[]) => unknown[]) | undefined, fromPage: never[]) {
  return typeof args === 'function' ? args(...fromPage) : fromPage.slice(0, args ?? 0);
}

function buildMember(ipc: ChannelClient, member: Relay | Own): unknown {
  const client = ipc as UncheckedClient;
  if ('value' in member) return member.value;
  if ('make' in member) return member.make(ipc);
  if ('subscribe' in member) return (callback: () => void) => subscribe(ipc, member.subscribe, callback);
  if ('sync' in member) return () => ipc.sendSync(member.sync);
  if ('oneWay' in member) {
    return (...fromPage: never[]) =>
      quietly(() => client.send(member.oneWay, ...pack(member.args, fromPage)));
  }
  return (...fromPage: never[]) => client.invoke(member.request, ...pack(member.args, fromPage));
}

/** Builds the functions and values of a table, in its order. */
export function buildMembers<Table extends MemberTable>(ipc: ChannelClient, table: Table): Members<Table> {
  const members = Object.entries(table).map(([name, member]) => [name, buildMember(ipc, member)]);
  return Object.fromEntries(members) as Members<Table>;
}
