// What passes between a page and the network: the program's hooks, its own address schemes, synchronous messages.
import type { CDPSession } from 'playwright-core';
import { ipcMain } from './ipc-main';
import type { PageContents } from './page-contents';
import { eventFrom, MEDIA_ADDRESS, type PageMessage, SYNC_ADDRESS, SYNC_KEY } from './preload-script';
import { partitionHooks, requestHooks, schemeHandlers } from './session';
import { fromWire, toWire } from './wire';

/** A request that the browser holds: on its way out, or with the response's headers there. */
interface HeldRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  /** The request that the server answered with this address. */
  redirectedRequestId?: string;
  request: { url: string; method: string; headers: Record<string, string>; postData?: string };
  /**
   * Absent while the request is on its way out, and also when the load failed; then
   * `responseErrorReason` is there instead. The listener at the end of `routeRequests` tells the
   * two stages apart by these two fields.
   */
  responseStatusCode?: number;
  responseStatusText?: string;
  responseErrorReason?: string;
  responseHeaders?: HeaderEntry[];
}

interface HeaderEntry {
  name: string;
  value: string;
}

/** Media players fetch the rest of a shortened part themselves, so a long film never lies in memory whole. */
const LARGEST_PART = 4 * 1024 * 1024;

/**
 * Matches whole names only, in either case, so `content-security-policy-report-only` stays.
 */
const FRAME_HEADERS = /^(x-frame-options|content-security-policy)$/i;

/**
 * A header with several values becomes several entries: `{ 'set-cookie': ['a=1', 'b=2'] }` gives
 * two, both named `set-cookie`.
 */
const toEntries = (headers: Record<string, string | string[]>): HeaderEntry[] =>
  Object.entries(headers).flatMap(([name, values]) => [values].flat().map(value => ({ name, value })));

/**
 * Reverse of `toEntries`: repeated names are gathered in one list, in their order. Names keep
 * their spelling, so `Vary` and `vary` would be two keys.
 */
function toRecord(entries: HeaderEntry[] = []): Record<string, string[]> {
  const record: Record<string, string[]> = {};
  for (const { name, value } of entries) record[name] = [...(record[name] ?? []), value];
  return record;
}

/** Calls a hook the way Electron does: with the request's details and a callback for its wishes. */
function ask<Details, Wishes>(
  hook: ((details: Details, callback: (wishes: Wishes) => void) => void) | undefined,
  details: object,
): Promise<Partial<Wishes>> {
  // Without a hook the wishes are empty, and the caller goes on as if nothing had been asked for.
  // The request stays held until the hook calls back; a hook that throws rejects the promise.
  return new Promise(resolve => (hook ? hook(details as Details, resolve) : resolve({})));
}

async function readPart(response: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    // Only a partial answer (206) may be cut, because its `content-range` can say where it ends.
    // The chunk that reaches the limit is kept whole, so a part can be somewhat larger than the
    // limit. Leaving the loop also cancels the rest of the stream.
    if (response.status === 206 && size >= LARGEST_PART) break;
  }
  return Buffer.concat(chunks);
}

async function serve(address: string, { method, headers }: HeldRequest['request']) {
  const handler = schemeHandlers.get(new URL(address).protocol.slice(0, -1));
  // Undefined means that no handler has this scheme, and `send` then lets the request go on to the
  // hooks and the network.
  if (!handler) return undefined;
  const response = await handler(new Request(address, { method, headers }));
  const body = await readPart(response);
  const sent = new Headers(response.headers);
  const [, start, size] = /^bytes (\d+)-\d+\/(\d+)$/.exec(sent.get('content-range') ?? '') ?? [];
  // The range must name what is really sent, or the player would take the missing bytes as
  // received. For `bytes 0-9999999/10000000` cut to 4194304 bytes, it becomes `bytes
  // 0-4194303/10000000`. `start` is text, so `0` counts as present. An empty body would give an
  // end before the start and is left alone.
  if (start && body.length > 0) {
    sent.set('content-range', `bytes ${start}-${Number(start) + body.length - 1}/${size}`);
    sent.set('content-length', `${body.length}`);
  }
  return {
    responseCode: response.status,
    responseHeaders: [...sent].map(([name, value]) => ({ name, value })),
    body: body.toString('base64'),
  };
}

async function answerMessage(contents: PageContents, text: string) {
  const { key, url, channel, args } = fromWire(text) as PageMessage & { key?: string };
  // Checked before any listener hears of the message. The error ends in the `catch` at
  // `Fetch.requestPaused`, which fails the request.
  if (key !== SYNC_KEY) throw new Error('not from a preload script');
  const value = await ipcMain.waitForReturnValue(channel, eventFrom(contents, url), ...args);
  return {
    responseCode: 200,
    responseHeaders: toEntries({ 'access-control-allow-origin': '*', 'content-type': 'text/plain' }),
    body: Buffer.from(toWire(value)).toString('base64'),
  };
}

export async function routeRequests(session: CDPSession, contents: PageContents): Promise<void> {
  function typeOf({ resourceType, frameId }: HeldRequest): string {
    if (resourceType !== 'Document') return resourceType.toLowerCase();
    return frameId === contents.navigation.mainFrame ? 'mainFrame' : 'subFrame';
  }

  const describe = (held: HeldRequest) => ({
    id: 0,
    url: held.request.url,
    method: held.request.method,
    webContentsId: contents.id,
    webContents: contents,
    resourceType: typeOf(held),
    referrer: held.request.headers['Referer'] ?? '',
    timestamp: Date.now(),
  });

  /** Embedded pages have a profile of their own, without the program's schemes. */
  async function sendForGuest(held: HeldRequest, partition: string): Promise<unknown> {
    const { requestId, request } = held;
    const hook = partitionHooks.get(partition);
    // Undefined without a hook for this partition, and false when no start fits; in both cases
    // nobody is asked and the request continues.
    const isMeant = hook?.starts.some(start => request.url.startsWith(start));
    const { cancel } = await ask(isMeant ? hook?.listener : undefined, describe(held));
    if (cancel) return session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    return session.send('Fetch.continueRequest', { requestId });
  }

  /** Many sites refuse to be shown in a frame, and an embedded page is in none. */
  async function receiveForGuest({ requestId, responseStatusCode, responseHeaders = [] }: HeldRequest) {
    const allowed = responseHeaders.filter(({ name }) => !FRAME_HEADERS.test(name));
    // Without a status the load has failed and there is no body to fetch. With no header removed,
    // the response goes on as it is, which spares carrying its body through this process.
    if (responseStatusCode === undefined || allowed.length === responseHeaders.length) {
      return session.send('Fetch.continueRequest', { requestId });
    }
    // The browser has read the headers already: only an answer of our own is looked at anew.
    const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
    return session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: allowed,
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    });
  }

  async function send(held: HeldRequest): Promise<unknown> {
    const { requestId, request } = held;
    const partition = contents.guestFrames.get(held.frameId);
    // Comes before everything else, so that embedded pages reach neither the synchronous messages
    // nor the program's schemes.
    if (partition !== undefined) return sendForGuest(held, partition);
    const fail = (errorReason: 'Aborted' | 'BlockedByClient') =>
      session.send('Fetch.failRequest', { requestId, errorReason });

    const { pathname, search } = new URL(request.url);
    const own =
      pathname === SYNC_ADDRESS
        ? await answerMessage(contents, request.postData ?? '')
        : await serve(
            pathname === MEDIA_ADDRESS ? decodeURIComponent(search.slice(1)) : request.url,
            request,
          );
    // Answers from the program itself go out here, before the navigation checks and the hooks,
    // which therefore don't see these requests.
    if (own) return session.send('Fetch.fulfillRequest', { requestId, ...own });
    if (contents.navigation.refuses(held.frameId, request.url)) return fail('Aborted');

    // Only the main frame's redirects are put to the `will-redirect` listeners; those of frames
    // and of other resources go straight to the hooks.
    const isRedirect = held.redirectedRequestId !== undefined && typeOf(held) === 'mainFrame';
    if (isRedirect && contents.navigation.refusesRedirect(request.url)) return fail('Aborted');

    const details = describe(held);
    const first = await ask(requestHooks.onBeforeRequest, details);
    if (first.cancel) return fail('BlockedByClient');
    if (first.redirectURL) {
      // Status 307 makes the browser repeat the request with the same method and body at the new
      // address.
      const responseHeaders = toEntries({ location: first.redirectURL, 'access-control-allow-origin': '*' });
      return session.send('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders });
    }
    const second = await ask(requestHooks.onBeforeSendHeaders, {
      ...details,
      requestHeaders: { ...request.headers },
    });
    if (second.cancel) return fail('BlockedByClient');
    // Headers from the hook replace the whole set. If it calls back without any, the browser's own
    // are kept, even when the hook has changed the copy it was given.
    const headers = second.requestHeaders && toEntries(second.requestHeaders);
    return session.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) });
  }

  async function receive(held: HeldRequest): Promise<unknown> {
    if (contents.guestFrames.has(held.frameId)) return receiveForGuest(held);
    const { requestId, responseStatusCode, responseStatusText = '' } = held;
    if (held.resourceType === 'Document') {
      // Has to be noted before the response continues, since `Navigation` takes the outcome out
      // when the frame arrives. After a redirect the later status overwrites the earlier one.
      contents.navigation.noteOutcome(
        held.frameId,
        responseStatusCode ?? held.responseErrorReason ?? 'Failed',
      );
    }
    if (responseStatusCode === undefined) {
      return session.send('Fetch.continueRequest', { requestId });
    }
    const { responseHeaders } = await ask(requestHooks.onHeadersReceived, {
      ...describe(held),
      statusCode: responseStatusCode,
      statusLine: `HTTP/1.1 ${responseStatusCode} ${responseStatusText}`,
      responseHeaders: toRecord(held.responseHeaders),
    });
    // The status goes along with the changed headers, because the browser's protocol wants both
    // when either is altered. Without a wish nothing is spread in, and the response passes
    // unchanged.
    const change = responseHeaders && {
      responseCode: responseStatusCode,
      responseHeaders: toEntries(responseHeaders),
    };
    return session.send('Fetch.continueResponse', { requestId, ...change });
  }

  session.on('Fetch.requestPaused', held => {
    const arrived = held.responseStatusCode !== undefined || held.responseErrorReason !== undefined;
    // A page that goes away takes its requests along; a hook's own failure lets the request fail.
    (arrived ? receive(held) : send(held)).catch(() =>
      session.send('Fetch.failRequest', { requestId: held.requestId, errorReason: 'Failed' }).catch(() => {}),
    );
  });
  // Enabled last, when the listener is in place: a request paused with nobody listening would
  // hang. Both stages are asked for, so a request that goes to the network comes by twice, first
  // to `send` and then to `receive`.
  await session.send('Fetch.enable', {
    patterns: [
      { urlPattern: '*', requestStage: 'Request' },
      { urlPattern: '*', requestStage: 'Response' },
    ],
  });
}
