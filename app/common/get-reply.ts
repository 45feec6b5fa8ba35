// Asks a web server, and gives up when it falls silent.
import { type ClientRequest, get, type IncomingMessage, type RequestOptions } from 'node:http';
import { get as getSecurely } from 'node:https';
import { pipeline, type Readable } from 'node:stream';
import { constants, createBrotliDecompress, createUnzip } from 'node:zlib';

/**
 * Fails with the text when nothing has come for so many milliseconds; so does the reading of the reply. Redirects
 * aren't followed.
 */
export const getReply = (
  address: URL,
  options: RequestOptions & { timeout: number; rejectUnauthorized?: boolean },
  onSilence = 'timeout',
) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    const request = (address.protocol === 'https:' ? getSecurely : get)(address, options);
    let source: ClientRequest | IncomingMessage = request;
    request.on('timeout', () => source.destroy(new Error(onSilence)));
    // A host with several addresses fails with one error for all of them, which says nothing by itself.
    request.on('error', error => reject(error instanceof AggregateError ? error.errors[0] : error));
    request.on('response', reply => {
      source = reply;
      resolve(reply);
    });
  });

/** The address as the server writes it, also where it isn't plain ASCII; nothing when it sends nobody on. */
export function redirectOf({ statusCode = 0, headers }: IncomingMessage): string | undefined {
  const isRedirect = statusCode >= 300 && statusCode < 400;
  return isRedirect && headers.location ? Buffer.from(headers.location, 'latin1').toString() : undefined;
}

/** A reply without a body may be said to be packed, too. */
const unzip = () => createUnzip({ finishFlush: constants.Z_SYNC_FLUSH });
const unpackers = new Map([
  ['gzip', unzip],
  ['deflate', unzip],
  ['br', () => createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH })],
]);

/** What the server has to say. Some pack it though nobody has asked them to. */
export function bodyOf(reply: IncomingMessage): Readable {
  const unpack = unpackers.get(reply.headers['content-encoding']?.toLowerCase() ?? '');
  return unpack ? pipeline(reply, unpack(), () => {}) : reply;
}
