// Links the preload script's world with the page's. They share the document and nothing else, so calls travel as
// events: values arrive as copies, functions stay callable from the other side.
import { type Codec, fromWire, toWire } from './wire';

type Callable = (...args: unknown[]) => unknown;
type Settle = { resolve(value: unknown): void; reject(reason: unknown): void };
type Outcome = { value: unknown } | { error: unknown };
type Message =
  | ({ kind: 'answer' } & Outcome)
  | ({ kind: 'settled'; id: number } & Outcome)
  | { kind: 'call'; id: number; args: unknown[] }
  | { kind: 'expose'; name: string; api: unknown };

const isPromise = (value: unknown): value is Promise<unknown> =>
  typeof (value as Promise<unknown> | null)?.then === 'function';

/** The first function that each world offers the other: runs a function that was written down there. */
const runScript: Callable = (script, args) => new Function(`return (${script})`)()(...(args as unknown[]));

/** `incoming` and `outgoing` name the events of the two directions; the other world has them the other way round. */
export function linkWorlds(
  shared: EventTarget,
  incoming: string,
  outgoing: string,
  onExposed: (name: string, api: unknown) => void = () => {},
) {
  const functions = [runScript];
  /** The other world's functions: sent back, each arrives there as itself. */
  const borrowed = new Map<unknown, number>();
  const pending = new Map<number, Settle>();
  /** Of the other world. */
  const files: File[] = [];
  let sentFiles = 0;
  let promises = 0;
  let answer = { value: undefined } as Outcome;

  const post = (message: Message) =>
    shared.dispatchEvent(new CustomEvent(outgoing, { detail: toWire(message, codec) }));

  function announce(promise: Promise<unknown>): number {
    const id = ++promises;
    promise.then(
      value => post({ kind: 'settled', id, value }),
      error => post({ kind: 'settled', id, error }),
    );
    return id;
  }

  function callThere(id: number, args: unknown[]): unknown {
    answer = { error: new Error('An object could not be cloned.') } as Outcome;
    post({ kind: 'call', id, args });
    if ('error' in answer) throw answer.error;
    return answer.value;
  }

  /** Files have no copy in text, but an event carries them as they are. */
  function handOver(file: File): number {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(file);
    shared.dispatchEvent(new DragEvent(`${outgoing}-file`, { dataTransfer }));
    return sentFiles++;
  }

  const codec: Codec = {
    pack: value => {
      if (value instanceof File) return { $: 'file', value: handOver(value) };
      if (borrowed.has(value)) return { $: 'own function', value: borrowed.get(value) };
      if (typeof value === 'function') return { $: 'function', value: functions.push(value as Callable) - 1 };
      return isPromise(value) ? { $: 'promise', value: announce(value) } : undefined;
    },
    unpack: (kind, value) => {
      const id = value as number;
      if (kind === 'own function') return functions[id];
      if (kind === 'file') return files[id];
      if (kind === 'function') {
        const call = (...args: unknown[]) => callThere(id, args);
        borrowed.set(call, id);
        return call;
      }
      return new Promise((resolve, reject) => pending.set(id, { resolve, reject }));
    },
  };

  function callHere({ id, args }: { id: number; args: unknown[] }): Outcome {
    try {
      return { value: functions[id]!(...args) };
    } catch (error) {
      return { error };
    }
  }

  function settle(id: number, outcome: Outcome): void {
    const promise = pending.get(id);
    pending.delete(id);
    if ('error' in outcome) promise?.reject(outcome.error);
    else promise?.resolve(outcome.value);
  }

  shared.addEventListener(`${incoming}-file`, event => {
    files.push((event as DragEvent).dataTransfer!.files[0]!);
  });
  shared.addEventListener(incoming, event => {
    const message = fromWire((event as CustomEvent<string>).detail, codec) as Message;
    if (message.kind === 'call') post({ kind: 'answer', ...callHere(message) });
    else if (message.kind === 'answer') answer = message;
    else if (message.kind === 'settled') settle(message.id, message);
    else onExposed(message.name, message.api);
  });

  return {
    expose: (name: string, api: unknown) => post({ kind: 'expose', name, api }),
    run: (script: Callable, args: unknown[] = []) => callThere(0, [String(script), args]),
  };
}
