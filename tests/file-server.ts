// A download server whose files come whole, in parts, cut off, wrongly or never.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

export interface ServedFile {
  body: Buffer;
  /** Sends the whole file whatever was asked for. */
  ignoresRange?: boolean;
  /** Breaks the connection when this much of the file has been sent. */
  cutAt?: number;
  /** Of the rest of the file, sends no more than this at a time. */
  sendsAtMost?: number;
  /** Sends nothing more after this much of the file. */
  stallsAt?: number;
  /** What the server says that it is. */
  type?: string;
}

/** What stands at a path: a file, a status, another address, or nothing that ever answers. */
type Answer = ServedFile | Buffer | number | string | 'silence';

/** A list holds what comes one after the other, the last for good. */
export type Served = Answer | Answer[];

export type FileServer = Awaited<ReturnType<typeof serveFiles>>;

/** A certificate for this machine that only a program that is told about it trusts. */
export function makeCertificate() {
  const folder = mkdtempSync(join(tmpdir(), 'certificate-'));
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const request =
    'req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -days 2 -subj /CN=localhost';
  execFileSync(
    'openssl',
    [...request.split(' '), '-addext', 'subjectAltName=DNS:localhost', '-keyout', key, '-out', cert],
    { stdio: 'ignore' },
  );
  return { key: readFileSync(key), cert: readFileSync(cert), certFile: cert };
}

/**
 * Files stand under their path, under their name alone, or under the path's first folder and their name. They may be
 * exchanged while the server runs.
 */
export async function serveFiles(
  files: Record<string, Served | undefined>,
  certificate?: { key: Buffer; cert: Buffer },
) {
  /** Path and first byte of each request. */
  const requests: string[] = [];
  const answer = (request: IncomingMessage, reply: ServerResponse) => {
    const path = decodeURI(request.url ?? '').replace(/\?.*/, '');
    const from = Number(/bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    requests.push(from ? `${path} from ${from}` : path);
    const [, folder] = path.split('/');
    const name = basename(path);
    const found = files[path] ?? files[`${folder}/${name}`] ?? files[name] ?? 404;
    const served = Array.isArray(found) ? (found.length > 1 ? found.shift()! : found[0]!) : found;
    if (served === 'silence') return;
    if (typeof served === 'number') reply.writeHead(served).end();
    else if (typeof served === 'string') reply.writeHead(302, { Location: served }).end();
    else sendFile(reply, Buffer.isBuffer(served) ? { body: served } : served, from);
  };
  const server = certificate ? createSecureServer(certificate, answer) : createServer(answer);
  server.listen(0);
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  return {
    files,
    requests,
    url: `${certificate ? 'https' : 'http'}://localhost:${port}`,
    close: () => {
      server.closeAllConnections();
      server.close();
    },
  };
}

function sendFile(reply: ServerResponse, file: ServedFile, asked: number): void {
  const { body, cutAt, stallsAt } = file;
  const from = file.ignoresRange ? 0 : asked;
  if (from > 0 && from >= body.length) {
    reply.writeHead(416, { 'Content-Range': `bytes */${body.length}` }).end();
    return;
  }
  const until = from > 0 ? Math.min(body.length, from + (file.sendsAtMost ?? body.length)) : body.length;
  reply.writeHead(from > 0 ? 206 : 200, {
    'Content-Length': until - from,
    ...(file.type && { 'Content-Type': file.type }),
    ...(from > 0 && { 'Content-Range': `bytes ${from}-${until - 1}/${body.length}` }),
  });
  const end = Math.max(from, cutAt ?? stallsAt ?? until);
  reply.write(body.subarray(from, end), () => {
    if (cutAt !== undefined) reply.destroy();
    else if (stallsAt === undefined) reply.end();
  });
}
