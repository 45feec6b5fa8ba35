// What a preload script finds in its own world: the `electron` module with its end of the channels.
import type { ContextBridge, IpcRenderer, WebUtils } from 'electron';
import { fromWire, toWire } from './wire';
import { linkWorlds } from './world-link';

/** Set around this script when it is installed. */
declare const linkName: string;
declare const postToMain: (message: string) => void;
declare const syncAddress: string;
declare const syncKey: string;
declare const fileMark: string;

type Listener = (event: object, ...args: unknown[]) => void;
type Settle = { resolve(value: unknown): void; reject(reason: unknown): void };

/** What the main process sends: a push, or the outcome of a request. */
type Delivery =
  | { channel: string; args: unknown[] }
  | { request: number; value: unknown }
  | { request: number; error: string };

const { expose, run } = linkWorlds(window, `${linkName}-preload`, `${linkName}-page`);
const requests: Settle[] = [];
const listeners = new Map<string, Set<Listener>>();

const post = (message: object) => postToMain(toWire({ url: location.href, ...message }));

/** The page waits for a request to an address that only the main process answers. */
function sendSync(channel: string, ...args: unknown[]): unknown {
  const request = new XMLHttpRequest();
  const base = location.protocol.startsWith('http') ? location.origin : 'http://electron.invalid';
  request.open('POST', base + syncAddress, false);
  request.send(toWire({ url: location.href, key: syncKey, channel, args }));
  return fromWire(request.responseText);
}

const ipcRenderer = {
  invoke: (channel, ...args) =>
    new Promise((resolve, reject) => {
      const request = requests.push({ resolve, reject }) - 1;
      post({ kind: 'request', request, channel, args });
    }),
  send: (channel, ...args) => post({ kind: 'message', channel, args }),
  sendSync,
  on(channel, listener) {
    listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener as Listener));
    return this as IpcRenderer;
  },
  removeListener(channel, listener) {
    listeners.get(channel)?.delete(listener as Listener);
    return this as IpcRenderer;
  },
} satisfies Partial<IpcRenderer>;

const contextBridge = {
  exposeInMainWorld: expose,
  executeInMainWorld: ({ func, args }) => run(func, args),
} satisfies Partial<ContextBridge>;

const files: File[] = [];

/** The browser tells a file's path to the main process alone, which puts it where it finds the mark. */
const webUtils = {
  getPathForFile: file => `${fileMark}${files.push(file) - 1}`,
} satisfies Partial<WebUtils>;

function deliver(text: string): void {
  const delivery = fromWire(text) as Delivery;
  if ('channel' in delivery) {
    for (const listener of [...(listeners.get(delivery.channel) ?? [])]) listener({}, ...delivery.args);
    return;
  }
  const { resolve, reject } = requests[delivery.request]!;
  delete requests[delivery.request];
  if ('error' in delivery) reject(new Error(delivery.error));
  else resolve(delivery.value);
}

// Keyboard focus is always pretended for the page, so a person's change of window shows in where they press.
addEventListener('pointerdown', () => post({ kind: 'touched' }), true);

// What a script pretends is no input.
for (const [name, type] of Object.entries({ mousedown: 'mouseDown', keydown: 'rawKeyDown' })) {
  addEventListener(name, ({ isTrusted }) => isTrusted && post({ kind: 'input', type }), true);
}

// Whatever the page leaves of them goes to the menu, as in Electron, and never to the browser.
addEventListener('keydown', event => {
  if (event.defaultPrevented || !event.ctrlKey || !['w', 'r'].includes(event.key)) return;
  event.preventDefault();
  post({ kind: 'shortcut', key: event.key });
});

Object.assign(globalThis, {
  deliver,
  droppedFile: (id: number) => files[id],
  require: (name: string) => {
    if (name === 'electron') return { contextBridge, ipcRenderer, webUtils };
    throw new Error(`module not found: ${name}`);
  },
});
