// The default network profile: one listener for each stage of a request, and the program's own address schemes.
import type { Net, Protocol, WebRequest } from 'electron';

export type SchemeHandler = (request: Request) => Response | Promise<Response>;

export const schemeHandlers = new Map<string, SchemeHandler>();

export const protocol = {
  registerSchemesAsPrivileged: () => {},
  handle: (scheme, handler) => {
    if (schemeHandlers.has(scheme)) throw new Error(`The scheme ${scheme} is registered already`);
    schemeHandlers.set(scheme, handler as SchemeHandler);
  },
  unhandle: scheme => void schemeHandlers.delete(scheme),
} satisfies Partial<Protocol>;

type Stage = 'onBeforeRequest' | 'onBeforeSendHeaders' | 'onHeadersReceived';
type Listener<Name extends Stage> = Parameters<WebRequest[Name]>[0];

export const requestHooks: { [Name in Stage]?: NonNullable<Listener<Name>> } = {};

/** Like Electron's own: a later listener takes the place of an earlier one, and null removes it. */
const hook =
  <Name extends Stage>(stage: Name) =>
  (listener: Listener<Name>) => {
    if (listener) Object.assign(requestHooks, { [stage]: listener });
    else delete requestHooks[stage];
  };

interface PartitionHook {
  /** As the patterns begin. */
  starts: string[];
  listener: NonNullable<Listener<'onBeforeRequest'>>;
}

/** By the names of the profiles that embedded pages use. */
export const partitionHooks = new Map<string, PartitionHook>();

export const session = {
  fromPartition: (name: string) => ({
    // The browser itself grants nothing.
    setPermissionRequestHandler: () => {},
    setPermissionCheckHandler: () => {},
    webRequest: {
      onBeforeRequest({ urls }: { urls: string[] }, listener: PartitionHook['listener']) {
        partitionHooks.set(name, { starts: urls.map(url => url.split('*')[0]!), listener });
      },
    },
  }),
  defaultSession: {
    protocol,
    resolveProxy: async (_url: string) => 'DIRECT',
    webRequest: {
      onBeforeRequest: hook('onBeforeRequest'),
      onBeforeSendHeaders: hook('onBeforeSendHeaders'),
      onHeadersReceived: hook('onHeadersReceived'),
    },
  },
};

export const net = { fetch: (input, init) => fetch(input, init) } satisfies Partial<Net>;
